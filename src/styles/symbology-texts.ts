import { ValueMap } from '../records/field-table.ts';

const ESCAPES: { [delimiter: string]: string } = { '+': '%2B', ';': '%3B', ':': '%3A', '&': '%26' };
const DELIMITERS = Object.fromEntries(
  Object.entries(ESCAPES).map(([delimiter, escape]) => [escape, delimiter]),
);

/** How the texts that describe symbology are put together. */
export const Constants = {
  /** The record field that holds the symbology of a drawn record. */
  SYMBOLOGY_FIELD: '_SYMBOLOGY',
  SYMBOLIZER_DELIMETER: '+',
  ATTRIBUTE_VALUE_PAIR_DELIMETER: ';',
  ATTRIBUTE_VALUE_DELIMETER: ':',
  /** Between the members of a value such as a point. */
  COLLECTION_DELIMETER: ',',
  /** Between the parts of a value such as a border's width and colour. */
  MULTIPART_DELIMETER: ' ',
  OVERRIDE_DELIMETER: '&',
  OVERRIDE_ID_DELIMETER: '=',
  DELIMETER_MAPPING: ESCAPES,
  REVERSE_DELIMETER_MAPPING: DELIMITERS,
};

/** Escapes the delimiters in a value. */
export function encodeRenderingProperty(value: string): string {
  return value.replace(/[+;:&]/g, (delimiter) => ESCAPES[delimiter]);
}

export function decodeRenderingProperty(text: string): string {
  return text.replace(/%(?:2B|3B|3A|26)/g, (escape) => DELIMITERS[escape]);
}

/** Property values by name, by the id of what they apply to. */
export type StyleOverrides = ValueMap<ValueMap<string>>;

/** The two parts of a text around its only delimiter; nothing when there is none or more than one. */
function splitInTwo(text: string, delimiter: string): [string, string] | undefined {
  const parts = text.split(delimiter);
  return parts.length === 2 && parts[0] !== '__proto__' ? (parts as [string, string]) : undefined;
}

/** Reads overrides such as `roof=FILL_COLOR:#ff0000;SIZE:4;&wall=SIZE:2;`. What has another form is skipped. */
export function parseStyleOverrides(text: string): StyleOverrides {
  const overrides: StyleOverrides = new ValueMap();
  for (const group of text.split(Constants.OVERRIDE_DELIMETER)) {
    const [id, pairs] = splitInTwo(group, Constants.OVERRIDE_ID_DELIMETER) ?? [];
    if (id === undefined || pairs === undefined) continue;
    overrides[id] = new ValueMap();
    for (const pair of pairs.split(Constants.ATTRIBUTE_VALUE_PAIR_DELIMETER)) {
      const [name, value] = splitInTwo(pair, Constants.ATTRIBUTE_VALUE_DELIMETER) ?? [];
      if (name !== undefined && value !== undefined) overrides[id][name] = value;
    }
  }
  return overrides;
}

export function serializeStyleOverrides(overrides: { [id: string]: { [name: string]: unknown } }): string {
  return Object.entries(overrides)
    .map(([id, properties]) => {
      const pairs = Object.entries(properties).map(([name, value]) => `${name}:${value};`);
      return `${id}=${pairs.join('')}`;
    })
    .join(Constants.OVERRIDE_DELIMETER);
}
