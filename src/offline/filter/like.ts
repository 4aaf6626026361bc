function fits(text: string, piece: string, at: number): boolean {
  if (at < 0 || at + piece.length > text.length) return false;
  for (let i = 0; i < piece.length; i++) {
    if (piece[i] !== '_' && piece[i] !== text[at + i]) return false;
  }
  return true;
}

function find(text: string, piece: string, from: number): number {
  if (!piece.includes('_')) return text.indexOf(piece, from);
  for (let at = from; at + piece.length <= text.length; at++) if (fits(text, piece, at)) return at;
  return -1;
}

/**
 * Whether a text is like a pattern, whatever the letter case: "%" stands for any letters, "_" for one. Each piece between
 * two "%" is taken where it comes first, so that no pattern needs a second try.
 */
export function isLike(givenText: string, givenPattern: string): boolean {
  const text = givenText.toLowerCase();
  const [first, ...rest] = givenPattern.toLowerCase().split('%');
  const last = rest.pop();
  if (last === undefined) return text.length === first.length && fits(text, first, 0);
  if (!fits(text, first, 0)) return false;
  let position = first.length;
  for (const piece of rest) {
    const found = find(text, piece, position);
    if (found < 0) return false;
    position = found + piece.length;
  }
  const end = text.length - last.length;
  return end >= position && fits(text, last, end);
}
