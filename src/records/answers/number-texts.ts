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

/**
 * A number as it was typed, without the marks between its thousands: they are what others take for the point, so that the "1.500" of a
 * German phone would be stored as 1.5. Who changes a text with such a point in it means one; it is written as the phone's language does
 * then, for everybody to see. Any other text stays as it is.
 */
export function withoutThousands(typed: string, former: string): string {
  const [, point] = (1.5).toLocaleString();
  const mark = point === ',' ? '.' : ',';
  const thousands = new RegExp(
    `^\\s*[-+]?[1-9]\\d{0,2}([${mark}’'\\s])\\d{3}(\\1\\d{3})*([${point}]\\d*)?\\s*$`,
  );
  if (!thousands.test(typed)) return typed;
  if (former.includes(mark) && !Number.isNaN(Number(typed))) return typed.replace(mark, point);
  return typed.replace(new RegExp(`[${mark}’'\\s]`, 'g'), '');
}
