/*
 * Supplies the fixed vocabulary of the sample county and puts names of people, companies and
 * streets together from it. The randomness comes from the generator passed in, so the same seed
 * and the same order of calls give the same names. Owners are drawn without a check for
 * duplicates, whereas streetNamer remembers what it has handed out and turns from random draws to
 * an ordered enumeration when the draws keep hitting taken names.
 */
import type { Random } from './random.ts';

/** Where the sample county lies, and what it is called. People and places are invented. */
export const COUNTY = {
  name: 'Wrenford County',
  town: 'Wrenford',
  state: 'VM',
  river: 'Sallow River',
  longitude: -98.12,
  latitude: 38.42,
};

/** The sample account: names of its folders and of the person who logs in. */
export const ACCOUNT = {
  id: '4107',
  name: 'Wrenford',
  group: 'Field',
  login: 'ida',
  /** Numbers of the users by their login. */
  users: { ida: '12', noor: '13' } as Record<string, string>,
};

export const TOWN_NAMES = [
  'Wrenford',
  'Ostermere',
  'Saint-Aubrey',
  'Tålgrove',
  'Brackenhay',
  'Niedervale',
  'Quillon',
];

/**
 * A pick costs one draw whatever the length of its list. An added entry therefore changes which
 * names come out, but not the draws that follow.
 */
const GIVEN_NAMES = [
  ...[
    'Ada',
    'Anselm',
    'Beatriz',
    'Björn',
    'Carys',
    'Chloé',
    'Dagmar',
    'Dominic',
    'Édouard',
    'Elin',
    'Esmé',
    'Farid',
  ],
  ...[
    'Fenna',
    'Gisela',
    'Hanno',
    'Ines',
    'Iñigo',
    'Ivo',
    'Jorun',
    'Josué',
    'Kaspar',
    'Lalita',
    'Léonie',
    'Linus',
  ],
  ...[
    'Maren',
    'Matilde',
    'Noor',
    'Oisín',
    'Otto',
    'Petra',
    'Quentin',
    'Renée',
    'Rufus',
    'Søren',
    'Sabine',
    'Tamsin',
  ],
  ...['Tobias', 'Ulla', 'Vera', 'Wim', 'Xenia', 'Yara', 'Zoltán', 'Zuzana'],
];
/**
 * 28 starts and 14 ends give 392 combinations, so unrelated owners can share a surname.
 */
const SURNAME_STARTS = [
  ...[
    'Ash',
    'Bram',
    'Cald',
    'Dorn',
    'Ell',
    'Fenn',
    'Grav',
    'Holl',
    'Iver',
    'Jess',
    'Kest',
    'Lind',
    'Marr',
    'Nor',
  ],
  ...[
    'Ost',
    'Pell',
    'Quar',
    'Rav',
    'Sel',
    'Thorn',
    'Und',
    'Vas',
    'Whit',
    'Yarr',
    'Zell',
    'Müh',
    'Gård',
    'Bél',
  ],
];
const SURNAME_ENDS = [
  'aker',
  'beck',
  'combe',
  'dottir',
  'ery',
  'feld',
  'gate',
  'holm',
  'iñez',
  'lund',
  'mont',
  'ström',
  'wick',
  'över',
];
const COMPANY_ENDS = [
  'Holdings',
  'Land Trust',
  'Farms',
  'Properties',
  'Estates',
  '& Daughters',
  'Cooperative',
];

const STREET_WORDS = [
  ...[
    'Alder',
    'Amber',
    'Anvil',
    'Aspen',
    'Barley',
    'Beacon',
    'Bell',
    'Birch',
    'Bramble',
    'Candle',
    'Cedar',
    'Chapel',
  ],
  ...[
    'Cherry',
    'Clover',
    'Cobble',
    'Copper',
    'Crane',
    'Curlew',
    'Dairy',
    'Dogwood',
    'Elder',
    'Falcon',
    'Fern',
    'Ferry',
  ],
  ...[
    'Flint',
    'Foundry',
    'Garnet',
    'Glebe',
    'Granary',
    'Harrow',
    'Hazel',
    'Heron',
    'Hollow',
    'Hornbeam',
    'Iris',
    'Juniper',
  ],
  ...[
    'Kiln',
    'Lantern',
    'Larch',
    'Linden',
    'Lock',
    'Loom',
    'Maple',
    'Marigold',
    'Market',
    'Meadow',
    'Mill',
    'Mulberry',
  ],
  ...[
    'Nettle',
    'Oak',
    'Orchard',
    'Osier',
    'Otter',
    'Pear',
    'Pepper',
    'Pilgrim',
    'Plover',
    'Poplar',
    'Quarry',
    'Quince',
  ],
  ...[
    'Reed',
    'River',
    'Rowan',
    'Saddler',
    'Saffron',
    'Sexton',
    'Sparrow',
    'Spindle',
    'Sycamore',
    'Tanner',
    'Thistle',
  ],
  ...['Thrush', 'Tollgate', 'Turnpike', 'Vesper', 'Vine', 'Walnut', 'Weaver', 'Willow', 'Windmill', 'Yarrow'],
];
/**
 * Repeated entries are weights: 3 of 7 draws for a street give "Street". Ranks overlap, as
 * "Avenue" serves both main and collector, so two ranks can arrive at the same name.
 */
const STREET_KINDS = {
  main: ['Avenue', 'Boulevard'],
  collector: ['Avenue', 'Road'],
  street: ['Street', 'Street', 'Street', 'Lane', 'Row', 'Way', 'Place'],
  country: ['Road', 'Lane', 'Track'],
};

export const surname = (random: Random) => random.pick(SURNAME_STARTS) + random.pick(SURNAME_ENDS);
export const givenName = (random: Random) => random.pick(GIVEN_NAMES);

/** "Ström, Léonie", as registers of property write it, or the name of a company. */
export function ownerName(random: Random, isCompany: boolean): string {
  // Both branches take three draws, so the choice doesn't shift later ones. ownershipOf splits a
  // person's name at the comma to get the surname.
  return isCompany
    ? `${surname(random)} ${random.pick(COMPANY_ENDS)}`
    : `${surname(random)}, ${givenName(random)}`;
}

/** Before the name of a street whose name is taken already. */
const STREET_PARTS = ['', 'Old', 'Upper', 'Lower', 'North', 'South', 'East', 'West', 'Little', 'Long'];

type StreetRank = keyof typeof STREET_KINDS;

/** All names that a street of that rank can have, from the shortest on. */
function* streetNames(rank: StreetRank): Generator<string, never> {
  // Only from the second round on is the number added, as in "Alder Avenue 2". The loop has no
  // end, so callers can't run out of names.
  for (let round = 1; ; round++) {
    for (const part of STREET_PARTS) {
      // The set drops the repeats that serve as weights; otherwise "Alder Street" would come up
      // three times in a round.
      for (const kind of new Set(STREET_KINDS[rank])) {
        for (const word of STREET_WORDS)
          yield [part, word, kind, round > 1 && round].filter(Boolean).join(' ');
      }
    }
  }
}

/** Names for streets, each given once. */
export function streetNamer(random: Random): (rank: StreetRank) => string {
  // Shared by all ranks, because "Alder Avenue" can come from main as well as from collector.
  const given = new Set<string>();
  // One paused enumeration per rank, so that a later search goes on where the last one stopped.
  const others = new Map<StreetRank, Generator<string, never>>();
  /** The first name that is left. What was passed over is taken for good. */
  const nextFree = (rank: StreetRank): string => {
    const names = others.get(rank) ?? streetNames(rank);
    others.set(rank, names);
    for (;;) {
      const { value } = names.next();
      // Names never leave the set, so one that is skipped here need not be looked at again. The
      // caller adds the returned name.
      if (!given.has(value)) return value;
    }
  };
  return (rank) => {
    let name = '';
    // Each attempt takes two draws, so the number of draws depends on the names given before.
    for (let attempt = 0; attempt < 12; attempt++) {
      name = `${random.pick(STREET_WORDS)} ${random.pick(STREET_KINDS[rank])}`;
      if (!given.has(name)) break;
    }
    // The loop also ends after twelve taken names, hence the second check.
    if (given.has(name)) name = nextFree(rank);
    given.add(name);
    return name;
  };
}
