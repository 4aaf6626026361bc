/** How often an edit is tried before the fault lies with it. */
export const TRIES = 3;

/** So many edits that are refused in a row, with none taken, say that the data service takes none at the moment. */
const ALIKE = 3;

/**
 * What is to become of an edit that the data service has refused, after so many tries and with so many others refused alike. A
 * database that is read-only for a while refuses whatever comes: then all of them wait.
 */
export function judgeRefusal(tries: number, alike = 0): 'try again' | 'set aside' | 'let all wait' {
  if (alike >= ALIKE) return 'let all wait';
  return tries < TRIES ? 'try again' : 'set aside';
}
