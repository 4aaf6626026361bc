import { faultsOfNames } from '../../edits/layer-fields.ts';
import { findResource } from '../../edits/request-draft.ts';
import { listOf } from '../../foundation/connection/types.ts';
import { tellSlip } from '../../foundation/util/author-slip.ts';
import { warn } from '../../foundation/util/log.ts';
import { isXmlName } from '../../foundation/util/xml.ts';
import type { ElementMembers } from './element-members.ts';
import { formConnectionId } from './form-connection.ts';
import type { DefinitionParameters, FormDefinitionResult, WidgetProps } from './types.ts';

/** Leads an author to the form. */
export function formNameOf({ transformerPath, record }: DefinitionParameters): string {
  if (transformerPath && !transformerPath.trimStart().startsWith('<')) return transformerPath;
  return `A form for ${record?.getResourceName() || 'no layer'}`;
}

/** A listener waits until all its fields have a value. One that the form doesn't have never gets any. */
export function tellOfDeafListeners(
  content: readonly ElementMembers[],
  fields: readonly WidgetProps[],
  params: DefinitionParameters,
): void {
  // Whoever shows only a part of a form leaves fields out on purpose.
  const items = content.flatMap((element) => listOf<ElementMembers>(element.Field ?? element));
  const own = items.flatMap(({ Name, Key }) => [Name, Key]);
  const inSections = items.flatMap(({ Name, Key, ChildField }) =>
    listOf<ElementMembers>(ChildField).flatMap((child) => [`${Name}.${child.Name}`, `${Key}.${child.Name}`]),
  );
  const tell = ({ name: field, listeners = [] }: WidgetProps, known: readonly string[]) => {
    for (const { name } of listeners.flatMap((listener) => listener.fields)) {
      if (known.includes(name)) continue;
      tellSlip(
        formNameOf(params),
        `It has no field "${name}".`,
        `The listener of "${field}" never does anything.`,
      );
    }
  };
  for (const field of fields) {
    tell(field, own);
    for (const child of field.childfield ?? []) tell(child, [...own, ...inSections]);
  }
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
  for (const wrong of faultsOfNames(names, layer, metadata))
    tellSlip(formNameOf(params), wrong, 'What is entered there is not stored, or not shown again.', warn);
  for (const name of names.filter((each) => !isXmlName(each)))
    tellSlip(
      formNameOf(params),
      `XML has no names like "${name}".`,
      'What is entered there is not sent.',
      warn,
    );
}
