const letters = /\p{L}/gu;
/** The first letter of each word, with what stands before it. */
const beginnings = /(^|[^\p{L}\p{M}])(\p{L})/gu;

/** Some letters have no capital of their own: that of "ß" is "SS". */
function capital(letter: string): string {
  const text = letter.toUpperCase();
  return text.length === letter.length ? text : letter;
}

/**
 * The ways in which a text may be written. The device's databases pass over the case of the letters from "a" to "z" alone, so a
 * text with others has to be looked for in each of these: as it is, in small letters, in capitals, and with capitals at the
 * beginnings of its words.
 */
export function spellingsOf(text: string): string[] {
  if (/^[\0-\x7f]*$/.test(text)) return [text];
  const small = text.toLowerCase();
  const names = small.replace(beginnings, (_whole, before, letter) => before + capital(letter));
  return [...new Set([text, small, text.replace(letters, capital), names])];
}
