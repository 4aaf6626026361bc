import { foreignFields } from '../../edits/layer-fields.ts';
import { findResource } from '../../edits/request-draft.ts';
import { tellSlip } from '../../foundation/util/author-slip.ts';
import { warn } from '../../foundation/util/log.ts';
import { formConnectionId } from './form-connection.ts';
import type { DefinitionParameters, FormDefinitionResult } from './types.ts';

/** Leads an author to the form. */
export function formNameOf({ transformerPath, record }: DefinitionParameters): string {
  if (transformerPath && !transformerPath.trimStart().startsWith('<')) return transformerPath;
  return `A form for ${record?.getResourceName() || 'no layer'}`;
}

/** They take no answer that could be stored. */
const SHOWING = new Set(['readonly', 'displayonly', 'media', 'button']);

/**
 * The data service would refuse a record for a field that its layer doesn't have, so that what is entered there is left out. That is
 * as it should be for a field that only steers its form, and no word to the user tells the one from the other.
 */
export function tellOfForeignFields(
  { fieldPropertyArray = [] }: FormDefinitionResult,
  params: DefinitionParameters,
): void {
  const layer = params.record?.getResourceName();
  if (!layer) return;
  const ids = [formConnectionId(params.ConnectionId || params.connectionId || 'MX'), 'MX'];
  const metadata = ids.map((id) => findResource(layer, id)?.getMetadata()).find(Boolean);
  const asking = fieldPropertyArray.flat().filter(({ type }) => !SHOWING.has(String(type).toLowerCase()));
  const names = asking.map(({ key }) => key.replace(/\[\]$/, ''));
  for (const name of foreignFields(names, metadata)) {
    const wrong = `The layer "${layer}" has no field "${name}".`;
    tellSlip(formNameOf(params), wrong, 'What is entered there is not stored.', warn);
  }
}
