const plain = (text: string) => text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase();

/**
 * Whether something was found for want of what was typed: the number or the name with which the text begins is in none of
 * its values. Words behind them may be short for others, such as "st" and "rd".
 */
export function isGuess(typed: string, found: object): boolean {
  const words = plain(typed).match(/[\p{L}\d]+/gu) ?? [];
  const name = words.find((word) => /\p{L}/u.test(word));
  const { GEOMETRY: _shape, ...values } = found as Record<string, unknown>;
  const text = plain(Object.values(values).join(' '));
  return [words[0], name].some((word) => word !== undefined && !text.includes(word));
}
