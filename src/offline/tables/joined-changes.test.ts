/*
 * Runs joinVersions over a table of version histories of one record, as this device and the data
 * service hold them. Each case lists what came after a shared starting version on either side; the
 * test body puts that version in front, picks the other person's version and compares the outcome.
 * An expected object is matched only in the fields it names, so the new version's date goes
 * unchecked, while null means that no joined version is needed.
 */
import { expect, test } from 'vitest';
import { type Column, joinVersions } from './joined-changes.ts';

/**
 * The types are in small letters because isSameValue looks for "wkt" and "date" that way. _XMIN
 * counts as part of the shape, so it shares one time of change with GEOMETRY.
 */
const TYPES = { TITLE: 'string', COUNT: 'int', DAY: 'datetime', GEOMETRY: 'wkt', _XMIN: 'double' };
/**
 * Values pass through write unchanged, so '1.0' and 1 reach the comparison in their different
 * forms.
 */
const columns = Object.entries(TYPES).map(
  ([name, type]): Column => ({ name, type, write: (value: any) => value }),
);

/** A version of minute `at`, by this device or another one. */
const version = (
  by: 'me' | 'you',
  at: number,
  values: object,
  marks: object = { _STATUS: 'Deleted' },
): any => ({
  ...{ _CREATEDBY: by, _CREATEDDATE: `2026-05-04T10:${String(at).padStart(2, '0')}:00Z`, ...marks },
  ...{ TITLE: 'a', COUNT: 1, DAY: '2026-05-01T00:00:00Z', GEOMETRY: 'POINT(1 1)', _XMIN: 1, ...values },
});
const ACTIVE = { _STATUS: 'Active' };
/**
 * Marks replace the default ones whole, so _STATUS is repeated. With _RETIREDBY, isEnd no longer
 * takes the version for a deletion.
 */
const REPLACED = { _STATUS: 'Deleted', _RETIREDBY: 'me' };
/**
 * Being in both histories, it is the common version wherever no later one is shared.
 */
const first = version('you', 0, {});

test.each<[string, here: any[], there: any[], joined: object | null]>([
  [
    'each field has its own time, also where one side has made several versions',
    [version('me', 1, { TITLE: 'mine' }), version('me', 5, { TITLE: 'mine', COUNT: 5 }, ACTIVE)],
    [version('you', 3, { TITLE: 'yours' }, ACTIVE)],
    { TITLE: 'yours', COUNT: 5 },
  ],
  [
    'a change that was undone is none',
    [version('me', 4, { TITLE: 'slip' }), version('me', 5, { COUNT: 5 }, ACTIVE)],
    [version('you', 3, { TITLE: 'yours' }, ACTIVE)],
    { TITLE: 'yours', COUNT: 5 },
  ],
  [
    'a shape and its bounds stay together',
    [version('me', 5, { GEOMETRY: 'POINT(1 2)' }, ACTIVE)],
    [version('you', 3, { GEOMETRY: 'POINT(3 1)', _XMIN: 3, TITLE: 'yours' }, ACTIVE)],
    { GEOMETRY: 'POINT(1 2)', _XMIN: 1, TITLE: 'yours' },
  ],
  [
    'a value in another form is no change',
    [version('me', 2, { COUNT: 2, DAY: '2026-05-02T00:00:00Z' }, ACTIVE)],
    [version('you', 3, { COUNT: '1.0', DAY: '2026-05-01T00:00Z', TITLE: 'yours' }, ACTIVE)],
    { TITLE: 'yours', COUNT: 2, DAY: '2026-05-02T00:00:00Z' },
  ],
  [
    'what was replaced unseen comes back',
    [version('me', 4, { TITLE: 'mine' }, ACTIVE)],
    [version('you', 3, { COUNT: 3 }, REPLACED), version('me', 4, { TITLE: 'mine' }, ACTIVE)],
    { TITLE: 'mine', COUNT: 3 },
  ],
  [
    'whoever knew this version may take its value back',
    [version('me', 2, { TITLE: 'mine' }, ACTIVE)],
    [version('me', 2, { TITLE: 'mine' }), version('you', 3, {}, ACTIVE)],
    null,
  ],
  [
    'a version that came too late was never the one that others went on with',
    [version('me', 2, { TITLE: 'mine' }, ACTIVE)],
    [
      version('you', 3, { COUNT: 3 }),
      version('me', 2, { TITLE: 'mine' }),
      version('you', 4, { COUNT: 4 }, ACTIVE),
    ],
    { TITLE: 'mine', COUNT: 4 },
  ],
  [
    'those of the same second both hold',
    [version('me', 3, { TITLE: 'mine', COUNT: 2 }, ACTIVE)],
    [version('you', 3, { COUNT: 3 }, ACTIVE)],
    { TITLE: 'mine', COUNT: 2 },
  ],
  [
    'a deleted record has no changes to take in',
    [version('me', 2, { TITLE: 'mine' }, ACTIVE)],
    [version('you', 3, { COUNT: 3 })],
    null,
  ],
])('of two people’s changes, %s', (_what, here, there, joined) => {
  // In the case of the deleted record nothing matches, and there[0] stands in as the deletion.
  const other = there.find(
    ({ _CREATEDBY, _RETIREDBY, _STATUS }) => _CREATEDBY === 'you' && (_RETIREDBY || _STATUS === 'Active'),
  );
  // In the first case TITLE changed here at minute 1 and there at 3, so theirs wins; COUNT,
  // changed here at 5, stays.
  const result = joinVersions([first, ...here], other ?? there[0], [first, ...there], first, columns);
  if (joined) expect(result).toMatchObject(joined);
  else expect(result).toBeNull();
});
