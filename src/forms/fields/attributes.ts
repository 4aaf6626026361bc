/**
 * What a form definition may say of an element. Everything else that a field has stays out of the page, above all what
 * would run as a script.
 */
const ALLOWED = new Set([
  'accept',
  'autocapitalize',
  'autocomplete',
  'autocorrect',
  'class',
  'cols',
  'dir',
  'inputmode',
  'lang',
  'max',
  'maxlength',
  'min',
  'minlength',
  'pattern',
  'placeholder',
  'rows',
  'spellcheck',
  'step',
  'title',
  'wrap',
]);

/** They hold wherever they stand, unless their text is "false". */
const FLAGS = new Set(['disabled', 'multiple', 'readonly']);

type Attributes = Record<string, string | number | boolean>;

/** The attributes among some members of a definition, whose names may be in any case. */
export function allowedAttributes(members: object | null | undefined): Attributes {
  const attributes: Attributes = {};
  for (const [member, value] of Object.entries(members ?? {})) {
    const name = member.toLowerCase();
    if (FLAGS.has(name)) attributes[name] = String(value).toLowerCase() !== 'false';
    else if (value !== '' && (typeof value === 'string' || typeof value === 'number')) {
      if (name === 'classname') attributes.class = value;
      else if (ALLOWED.has(name) || name.startsWith('data-')) attributes[name] = value;
    }
  }
  return attributes;
}
