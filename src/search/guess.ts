const plain = (text: string) => text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase();

/**
 * Whether something was found for want of what was typed: the number or the name with which the text begins is in none of
 * its values. Words behind them may be short for others, such as "st" and "rd". Number 12 is no beginning of number 121.
 */
export function isGuess(typed: string, found: object): boolean {
  const words = plain(typed).match(/[\p{L}\d]+/gu) ?? [];
  const name = words.find((word) => /\p{L}/u.test(word));
  const { GEOMETRY: _shape, ...values } = found as Record<string, unknown>;
  const text = plain(Object.values(values).join(' '));
  const isIn = (word: string) =>
    /^\d+$/.test(word) ? new RegExp(`(?<!\\d)${word}(?!\\d)`).test(text) : text.includes(word);
  return [words[0], name].some((word) => word !== undefined && !isIn(word));
}
