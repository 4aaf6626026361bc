/*
 * Checks how names, paths and elements are turned into values, objects and link definitions. The
 * set-up fills one registry, `aliases`, and one connection, which the alias and folder tests
 * share, so a test that changed them would disturb those after it. The others bring their own
 * objects, XML or published classes.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { publish } from '../names/names.ts';
import { ApplicationObjects } from '../registries/application-objects.ts';
import { Connections } from '../registries/connections.ts';
import {
  GetProperty,
  GetResource,
  getKnownFolderLocations,
  loadClass,
  parseLinks,
  ResolveAliases,
} from './aliases.ts';
import { getXmlDom } from './xml.ts';

/**
 * The id of the root element leads to the registry, so it must equal the name given to `addMap`.
 */
const map = { getRootElement: () => ({ id: 'aliases' }) };

beforeAll(() => {
  ApplicationObjects.addMap('aliases');
  const registry = ApplicationObjects.aliases;
  registry.addObject('connectionID', 'TEST');
  // Two pairs share a path, as case doesn't count in the comparison: APP with APPLICATION, USER
  // with MAP_FOLDER. In both, the system folder comes second.
  registry.addObject('KNOWNFOLDERLOCATIONS', {
    APP: 'Apps/one',
    USER: 'u',
    APPLICATION: 'APPS/ONE',
    MAP_FOLDER: 'u',
  });
  registry.addObject('systemFolders', ['APPLICATION', 'MAP_FOLDER']);
  Connections.TEST = { account: 'Acct', login: 'ada' } as any;
});
afterAll(() => {
  delete Connections.TEST;
});

test('aliases are resolved for a map or its registry', () => {
  const text = '$(ACCOUNT_NAME)/$(USER)/$(NO)';
  // No table holds `NO`, so its placeholder stays as written.
  expect(ResolveAliases(text, map)).toBe('Acct/u/$(NO)');
  expect(ResolveAliases(text, ApplicationObjects.aliases, { USER: 'mine' })).toBe('Acct/mine/$(NO)');
  // This id leads to no connection and no folders, yet the custom aliases still apply.
  expect(ResolveAliases(text, { getRootElement: () => ({ id: 'none' }) }, { NO: 'x' })).toBe(
    '$(ACCOUNT_NAME)/$(USER)/x',
  );
});

// A found 0 must stay apart from the null of a missing step. `constructor` is inherited from
// Object.prototype and a text is no container, so both give null.
test.each([
  [{ a: { b: 0 } }, 'a.b', 0],
  [{ a: {} }, 'a.b', null],
  [{ a: 5 }, ['a'], 5],
  [{ a: {} }, 'a.constructor', null],
  [{ a: 'text' }, 'a.length', null],
])('of %o the path %s gives %o', (object, path, expected) => {
  expect(GetProperty(object, path)).toBe(expected);
});

test('known folders come as a copy, system folders only on request', () => {
  const folders = getKnownFolderLocations('aliases');
  expect(folders).toEqual({ APP: 'Apps/one', USER: 'u' });
  // Writing to the result must not reach the registry: the next call still gives `Apps/one`.
  folders.APP = 'changed';
  expect(getKnownFolderLocations('aliases', true)).toMatchObject({
    APP: 'Apps/one',
    APPLICATION: 'APPS/ONE',
  });
  expect(getKnownFolderLocations('aliases', true, true)).toEqual({ APP: 'Apps/one', USER: 'u' });

  // Here the system folder comes first and holds the path `a` until APP arrives with the same one;
  // then the earlier holder is removed instead of the newcomer.
  ApplicationObjects.addMap('turned');
  ApplicationObjects.turned.addObject('KNOWNFOLDERLOCATIONS', { APPLICATION: 'a', APP: 'A' });
  ApplicationObjects.turned.addObject('systemFolders', ['APPLICATION']);
  expect(getKnownFolderLocations('turned', true, true)).toEqual({ APP: 'A' });
});

test('a field list names its links', () => {
  const links = getXmlDom(`<Links>
    <Link Name="OWNERS"><ToResource>$(F)/Owners</ToResource><Pk>PIN</Pk><Fk>PARCEL</Fk></Link>
    <Link Name="NEAR" ToResource="A/B"><Buffer Unit="ft">50</Buffer></Link>
    <Link Name="HERE" ToResource="A/B"><Buffer>5</Buffer></Link>
    <Link Name="ROWS" ToResource="A/B" RTable="$(F)/T"/>
    <Link Name="UNUSED" ToResource="A/B"/></Links>`).documentElement.children;
  // PIN has no parenthesis after it, so it counts as a field, and UNUSED is left out because the
  // list doesn't name it. A Buffer with a Unit is read as an object and one without as plain text,
  // but both end as a Distance.
  expect(parseLinks('PIN,OWNERS(NAME),NEAR(ID),HERE(ID),ROWS(X)', links, { F: 'Acct' })).toEqual({
    OWNERS: { To: 'Acct/Owners', FromKey: 'PIN', ToKey: 'PARCEL' },
    NEAR: { To: 'A/B', Buffer: { Distance: '50', Unit: 'ft' } },
    HERE: { To: 'A/B', Buffer: { Distance: '5' } },
    ROWS: { To: 'A/B', RTable: 'Acct/T' },
  });
  expect(parseLinks('PIN,AREA', links)).toBeNull();
});

test('an element names the class of its object', () => {
  class Tool {
    args: unknown[];
    constructor(...args: unknown[]) {
      this.args = args;
    }
  }
  publish('Qel.Test.Tool', Tool);
  // Only the part before the comma is looked up, here `Qel.Test.Tool`.
  const element = getXmlDom('<Tool Class="Qel.Test.Tool, Tools"/>').documentElement;
  expect(loadClass(element, 1, 2)).toEqual(new Tool(element, 1, 2));
  // `Function` exists in the language but isn't published, so it can't be made from an element.
  expect(loadClass(getXmlDom('<Tool Class="Function"/>').documentElement)).toBeNull();
  expect(loadClass(getXmlDom('<Tool/>').documentElement)).toBeNull();
});

test('a resource without a name or without metadata gives null', () => {
  const answers: unknown[] = [];
  publish(
    'Qel.Layer.Resource',
    class {
      /**
       * It answers at once, so the answers can be compared without waiting.
       */
      loadResourceMetadata = (callback: (metadata: null) => void) => callback(null);
    },
  );
  // The empty name is answered before a resource is made; the next call gets as far as the
  // metadata.
  GetResource('', 'MX', (resource) => answers.push(resource));
  GetResource('A/B', 'MX', (resource) => answers.push(resource));
  expect(answers).toEqual([null, null]);
});
