import { faultsOfNames } from '../../edits/layer-fields.ts';
import { tellSlip } from '../../foundation/util/author-slip.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import type { StyleRules } from '../style-rules.ts';

const checked = new WeakSet<StyleRules>();

/** Tells the author of a style file of fields that the layer doesn't have, once the layer and its rules are known. */
export function checkStyleFields(reference: ResourceReference): void {
  const rules: StyleRules | null = reference._ldr;
  const style = reference.attr('style');
  if (!rules || checked.has(rules) || style?.getType?.() === 'body') return;
  checked.add(rules);
  const metadata = reference.getResource()?.getMetadata();
  for (const wrong of faultsOfNames(rules.Fields ?? [], reference.resourceName ?? '', metadata))
    tellSlip(style?.getStyleValue?.() ?? 'A style', wrong, 'Its records are drawn as if that were empty.');
}
