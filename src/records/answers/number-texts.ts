/** The schema's types of numbers. */
export const NUMBER_TYPES = new Set(['int', 'uint', 'byte', 'double', 'float']);

const PLAIN = [...'9876543210.'];

/**
 * A number that somebody has typed, as everybody reads it: "2,5" is "2.5" where the device's language writes it so, since a comma is
 * the only point that the keypad has there. Any other text stays as it is.
 */
export function plainNumber(text: string): string {
  if (!Number.isNaN(Number(text))) return text;
  const local = [...(9876543210.5).toLocaleString(undefined, { useGrouping: false })];
  const plain = Array.from(text, (letter) => PLAIN[local.indexOf(letter)] ?? letter).join('');
  return Number.isNaN(Number(plain)) ? text : plain;
}
