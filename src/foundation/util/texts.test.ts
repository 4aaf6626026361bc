/*
 * Checks prefix and suffix tests, placeholder replacement and the order in which folder aliases
 * win. The replacement tests share one table of fields, which they only read. The last test goes
 * through a real object registry, given both by name and as an object.
 */
import { expect, test } from 'vitest';
import { ApplicationObjects } from '../registries/application-objects.ts';
import { endsWith, fieldReplace, resolveFolderAliases, startsWith } from './texts.ts';

// The case flag counts by truthiness, so 1 works like true. An empty prefix fits every text, but
// null is no text and fits none.
test.each([
  ['Parcels', 'par', undefined, true],
  ['Parcels', 'par', true, false],
  ['Parcels', 'par', 1, false],
  ['Parcels', '', undefined, true],
  ['Par', 'Parcels', undefined, false],
  ['Par', null, undefined, false],
  [undefined, 'Par', undefined, false],
])('"%s" begins with "%s" (exact case: %s): %s', (text, prefix, caseSensitive, expected) => {
  expect(startsWith(text, prefix, caseSensitive)).toBe(expected);
});

test('a text ends with another, letter case aside', () => {
  expect([endsWith('map.XML', '.xml'), endsWith('map.XML', '.xml', true)]).toEqual([true, false]);
});

const owner = { address: { city: 'Oslo' } };
/**
 * The table holds the awkward values: falsy ones that still count as found, a name with a dot in
 * it, a value that looks like a placeholder, and one full of the `$` patterns that
 * `String.replace` would interpret.
 */
const fields = {
  A: 'x',
  zero: 0,
  empty: '',
  none: null,
  owner,
  'owner.name': 'Ada',
  nested: '$(A)',
  money: "$& $1 $'",
};

// A lone placeholder gives the raw value, so `toBe` expects the same `owner` object and the number
// 0; with text around it, the value is turned into text.
test.each([
  ['no placeholder', 'no placeholder'],
  ['$(A)/$(missing)/$(A)', 'x/$(missing)/x'],
  ['$(owner)', owner],
  ['by $(owner)', 'by [object Object]'],
  ['$(zero)', 0],
  ['n$(zero)$(empty)$(none)', 'n0$(none)'],
  ['$(empty)$(zero)', '0'],
  ['$(owner.address.city)', 'Oslo'],
  ['$(owner.name)', 'Ada'],
  ['$(owner.constructor)', '$(owner.constructor)'],
  ['$(A) $(open', null],
  ['-$(nested)-', '-$(A)-'],
  ['-$(money)-', "-$& $1 $'-"],
  [5, ''],
])('"%s" becomes %o', (text, expected) => {
  expect(fieldReplace(text, fields)).toBe(expected);
});

test('other patterns, a default value and names in any case', () => {
  // With a default value, a falsy field counts as missing: `zero` holds 0 but comes out as 'none'.
  expect(fieldReplace('%A%-%zero%', fields, '%', '%', 'none')).toBe('x-none');
  // A boolean in the place of the default value is taken as the switch for any letter case.
  expect(fieldReplace('$(a) $(ZERO)', fields, null, null, true)).toBe('x 0');
  expect(fieldReplace('$(a)', fields, null, null, undefined, true)).toBe('x');
  expect(fieldReplace('$(A)', null)).toBe('$(A)');
});

test('custom aliases win over known folders, and both over the connection', () => {
  ApplicationObjects.addMap('aliasMap');
  const registry = ApplicationObjects.aliasMap;
  registry.addObject('KNOWNFOLDERLOCATIONS', {
    USER: 'folder',
    GROUP_NAME: 'known',
    LOGIN_NAME: null,
  } as any);
  const connection = { account: 'Acct', group: 'Field', login: 'ada' };
  const path = '$(ACCOUNT_NAME).$(LOGIN_NAME)/$(GROUP_NAME)/$(USER)';
  // The known GROUP_NAME beats 'Field' of the connection, but the null LOGIN_NAME doesn't override
  // 'ada'.
  expect(resolveFolderAliases(path, connection, 'aliasMap')).toBe('Acct.ada/known/folder');
  expect(resolveFolderAliases(path, connection, registry, { USER: 'mine' })).toBe('Acct.ada/known/mine');
  // An unknown map adds no folders, so `$(USER)` has no value and stays in the path.
  expect(resolveFolderAliases(path, connection, 'noSuchMap')).toBe('Acct.ada/Field/$(USER)');
  expect([resolveFolderAliases('', connection), resolveFolderAliases(null, connection)]).toEqual(['', null]);
});
