import type { County } from './county/county.ts';
import type { SeedRow } from './county/resource.ts';
import { SEEDED_RESOURCES } from './county/tables.ts';
import { normalName } from './database.ts';
import { innerPoint, type Shape } from './shapes.ts';

/** A row of a resource with site addresses, as it stood on the first day. */
export interface AddressEntry {
  houseNumber: string;
  x: number;
  y: number;
  shape: Shape;
  row: SeedRow;
}

/** All addresses of one street in one town. */
interface StreetPart {
  words: string[];
  entries: AddressEntry[];
}

export interface Place {
  x: number;
  y: number;
}

const SHORT_FORMS: Record<string, string> = {
  ave: 'avenue',
  av: 'avenue',
  blvd: 'boulevard',
  ln: 'lane',
  pl: 'place',
  rd: 'road',
  st: 'street',
  trk: 'track',
};

/** A text as people type it outdoors: without accents, case and signs. */
export function wordsOf(text: string): string[] {
  const plain = text
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .replaceAll('ø', 'o')
    .replaceAll('’', '');
  return plain.split(/[^\p{L}\d]+/u).filter(Boolean);
}

/** Whether one letter that is wrong, missing, too many or swapped with the next makes one word the other. */
function isNearly(one: string, other: string): boolean {
  if (Math.abs(one.length - other.length) > 1) return false;
  let i = 0;
  while (i < one.length && one[i] === other[i]) i++;
  const [a, b] = [one.slice(i), other.slice(i)];
  return (
    a.slice(1) === b.slice(1) ||
    a.slice(1) === b ||
    a === b.slice(1) ||
    (a[0] === b[1] && a[1] === b[0] && a.slice(2) === b.slice(2))
  );
}

/** 3 the whole word, 2 its beginning, 1 its beginning with a wrong letter, 0 another word. */
function likeness(word: string, typed: string): number {
  if (word === typed || word === SHORT_FORMS[typed]) return 3;
  if (word.startsWith(typed)) return 2;
  if (typed.length < 4 || /\d/.test(typed)) return 0;
  const lengths = [typed.length - 1, typed.length, typed.length + 1];
  return lengths.some((length) => isNearly(word.slice(0, length), typed)) ? 1 : 0;
}

/** How well a name fits what was typed: every typed word must be like one of its words. 0 when one isn't. */
export function fitOf(words: string[], typed: string[]): number {
  let total = 0;
  for (const text of typed) {
    let best = 0;
    for (const word of words) best = Math.max(best, likeness(word, text));
    if (!best) return 0;
    // A wrong letter weighs more than any number of words that are only begun.
    total += best === 1 ? -100 : best;
  }
  return 1000 + total;
}

/** Degrees of longitude are shorter than those of latitude, here by a fifth. */
export const distance = (one: Place, other: Place) => Math.hypot((one.x - other.x) * 0.78, one.y - other.y);

/** Finds addresses by what somebody has typed of them. */
class AddressIndex {
  private readonly streets: StreetPart[] = [];

  constructor(rows: Iterable<SeedRow>) {
    const parts = new Map<string, StreetPart>();
    let sequence = 0;
    for (const { shape, ...fields } of rows) {
      sequence++;
      const [houseNumber, ...street] = String(fields.SITE_ADDR).split(' ');
      const key = `${street.join(' ')} ${fields.SITE_CITY} ${fields.SITE_STATE} ${fields.SITE_ZIP}`;
      let part = parts.get(key);
      if (!part) {
        part = { words: wordsOf(key), entries: [] };
        parts.set(key, part);
        this.streets.push(part);
      }
      const [x, y] = innerPoint(shape!);
      part.entries.push({
        houseNumber,
        x,
        y,
        shape: shape!,
        row: { _QEL_ID: `0_${sequence}`, _X_COORD: x, _Y_COORD: y, ...fields },
      });
    }
  }

  /**
   * The entries that fit best, the nearest first. What is typed may be a beginning, except for house numbers when the
   * address is meant to be whole.
   */
  find(text: string, near: Place, maximum: number, isWhole = false): AddressEntry[] {
    const typed = wordsOf(text);
    const houseNumber = /^\d+$/.test(typed[0] ?? '') ? typed.shift()! : '';
    if (!typed.length && (isWhole || !houseNumber)) return [];
    const fits = this.streets.map((part) => fitOf(part.words, typed));
    const hasRightLetters = fits.some((value) => value >= 1000);
    const best = Math.max(...fits);
    const found: { entry: AddressEntry; rank: number }[] = [];
    this.streets.forEach((part, i) => {
      const isMeant = isWhole ? fits[i] === best : hasRightLetters ? fits[i] >= 1000 : true;
      if (!fits[i] || !isMeant) return;
      for (const entry of part.entries) {
        const isSame = entry.houseNumber === houseNumber;
        if (!isSame && (isWhole || !entry.houseNumber.startsWith(houseNumber))) continue;
        // The house whose number is typed out comes before all that only begin with it.
        const rank = distance(entry, near) + (isSame ? 0 : 1000);
        if (found.length === maximum && rank >= found[maximum - 1].rank) continue;
        let place = found.length;
        while (place > 0 && found[place - 1].rank > rank) place--;
        found.splice(place, 0, { entry, rank });
        if (found.length > maximum) found.pop();
      }
    });
    return found.map(({ entry }) => entry);
  }
}

const indexes = new Map<string, AddressIndex>();

/** The index of a resource; undefined when its rows have no addresses. */
export function addressIndex(county: County, resourceName: string): AddressIndex | undefined {
  const name = normalName(resourceName);
  const resource = SEEDED_RESOURCES.find((candidate) => normalName(candidate.name) === name);
  if (!resource?.fields.some((field) => field.name === 'SITE_ADDR')) return undefined;
  let index = indexes.get(name);
  if (!index) {
    index = new AddressIndex(resource.rows(county));
    indexes.set(name, index);
  }
  return index;
}
