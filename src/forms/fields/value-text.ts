/** A value as a form shows it in words. Nothing, and what is no number, is the empty text. */
export function valueText(value: unknown): string {
  if (value == null || Number.isNaN(value)) return '';
  if (typeof value !== 'object') return String(value);
  const hasOwnText = value.toString !== Object.prototype.toString;
  return hasOwnText ? String(value) : JSON.stringify(value);
}
