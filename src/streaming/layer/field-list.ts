/*
 * Joins the field names a layer needs into one comma-separated string, gathered in a set so that a
 * repeated name appears once.
 */
import type { SFLResourceReference } from '../reference/sfl-resource-reference.ts';

/** The fields that a layer asks its buckets for. */
export const DEFAULT_FIELDS = '_QEL_ID,_CFTID,GEOMETRY,_X_COORD,_Y_COORD,LABEL,_GEO_TYPE,_SYMBOLOGY';

const namesIn = (list: unknown): string[] =>
  typeof list === 'string' ? list.split(',').filter(Boolean) : [];

/** The usual fields, and those that tooltips, keys and the style read. */
export function fieldListOf(reference: SFLResourceReference): string {
  const { defaultFields, overrideFields, tooltipFields } = reference;
  const fields = new Set(namesIn(typeof defaultFields === 'string' ? defaultFields : DEFAULT_FIELDS));
  const shown = tooltipFields ? tooltipFields : reference.defaultTooltipFields;
  const calculated = tooltipFields ? reference.tooltipCalcFields : reference.defaultTooltipCalcFields;
  for (const name of namesIn(shown)) {
    // A calculated name gives way to its sources: if C lists "A,B", then A and B are added and C
    // is not.
    const sources = namesIn(calculated?.[name]?.fields);
    for (const field of sources.length ? sources : [name]) fields.add(field);
  }
  for (const field of reference.getKeyFields()) fields.add(field);
  // An override, even an empty string, discards all names gathered above, key fields included;
  // only the `_ldr` fields still join it.
  const wanted = overrideFields == null ? fields : new Set(namesIn(overrideFields));
  for (const field of reference._ldr?.Fields ?? []) wanted.add(field);
  return [...wanted].join(',');
}
