/*
 * Checks the way from a configured class name or `Command` element to a class and its definition.
 * A published sample class stands for commands that are already known, and a fake connection
 * serves script text for those that must be loaded. Callbacks are compared by their whole argument
 * lists, because the number of arguments tells the outcomes apart. The tests also separate answers
 * given before the call returns from those that come after a script has loaded.
 */
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { getClassFromString, publish } from '../foundation/names/names.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { getXmlDom } from '../foundation/util/xml.ts';
import { Factory, getCommand } from './command-configuration.ts';

class ZoomCommand {}

beforeAll(() => publish('Qel.Cookbook.Commands.ZoomCommand', ZoomCommand));
afterAll(() => publish('Qel.Cookbook.Commands.ZoomCommand', undefined));
afterEach(() => {
  delete Connections.MX;
});

const ZOOM = 'Qel.Cookbook.Commands.ZoomCommand';
const command = (content: string, attributes = '') =>
  getXmlDom(`<Command ${attributes}>${content}</Command>`).documentElement;

/** A data service with script files; others can't be read. */
function connectionWith(scripts: Record<string, string>): any {
  return {
    getBaseUrl: () => 'https://data.test/',
    finalizeUrl: (url: string) => `${url}&MX_CANDY=t`,
    getJson: vi.fn((url: string, success: (text: string) => void, error: (failure: string) => void) => {
      // Reading the parameter back undoes the encoding of the path, so scripts are keyed by their
      // plain location. The timeout makes the answer arrive after `getCommand` has returned, as it
      // would from a network.
      const script = scripts[new URL(url).searchParams.get('File')!];
      setTimeout(() => (script ? success(script) : error('404 Not Found')));
    }),
  };
}

// A name may be a dotted text or a list of its parts. A namespace, a member reached through a
// class, and globals of the browser all give null, so configuration can't name them as commands.
test.each([
  [ZOOM, ZoomCommand],
  [ZOOM.split('.'), ZoomCommand],
  ['Qel.Cookbook', null],
  ['Qel.Cookbook.Commands.ZoomCommand.constructor', null],
  ['Function', null],
  ['alert', null],
  ['', null],
])('the class of %s', (name, expected) => {
  expect(getClassFromString(name)).toBe(expected);
});

test('a command with a known class is handed over at once, with all that its element says', () => {
  const callback = vi.fn();
  // Covers the uneven cases of reading. The class name ends at the comma. "a" grows from '1' to
  // ['1', '2'], and then takes '3'. The empty first value of "late" counts as none, so 'x'
  // replaces it instead of making a list. Nested parameters are found too, which is why "inner"
  // appears beside the markup that holds it. The `Id` element wins over the attribute, and a
  // disabled command is also hidden.
  const node = command(
    `<Class>${ZOOM}, version 2</Class>
     <Parameter Name="a" Value="1"/><Parameter Name="a" Value="2"/><Parameter Name="a" Value="3"/>
     <Parameter Name="late" Value=""/><Parameter Name="late" Value="x"/>
     <Parameter Name="text">5 &lt; 6</Parameter><Parameter Name="none"/>
     <Parameter Name="markup"><Query><Parameter Name="inner" Value="y"/></Query></Parameter>
     <Label> Zoom </Label><Help type="window" url="help.html"/><Id>b</Id>
     <IconFile Title="Closer">$(APP)/zoom.svg</IconFile><cssClass>wide</cssClass>`,
    'ID="a" Disabled="TRUE"',
  );
  getCommand(node, connectionWith({}), callback);
  expect(callback.mock.calls).toEqual([
    [
      ZoomCommand,
      {
        id: 'b',
        parameters: {
          a: ['1', '2', '3'],
          late: 'x',
          text: '5 &lt; 6',
          none: null,
          markup: '<Query><Parameter Name="inner" Value="y"/></Query>',
          inner: 'y',
        },
        label: ' Zoom ',
        help: { type: 'window', value: 'help.html' },
        iconFile: '$(APP)/zoom.svg',
        iconTitle: 'Closer',
        cssClass: 'wide',
        disabled: true,
        hidden: true,
      },
    ],
  ]);
});

// Blanks around a class name are not trimmed, so that name finds nothing. An element without class
// and script still gives its definition, with undefined in place of the class; "yes" does not
// count as true, so it is not disabled.
test.each([
  ['no element', null, []],
  ['an unknown class', command('<Class>Qel.Missing</Class>'), []],
  ['a class among blanks', command(`<Class> ${ZOOM} </Class>`), []],
  ['a script without a class', command('<Location>a.js</Location>'), []],
  [
    'neither class nor script',
    command('', 'ID="pan" Disabled="yes"'),
    [undefined, { id: 'pan', parameters: {} }],
  ],
])('%s is answered at once', (_what, node, expected) => {
  const callback = vi.fn();
  getCommand(node, connectionWith({}), callback);
  expect(callback.mock.calls).toEqual([expected]);
});

test('a class that is missing comes from its script, which is isolated and read once', async () => {
  const script = 'Qel.Sample.Commands.Area = function () { this.outside = typeof document; };';
  const connection = connectionWith({ 'Scripts/Area.js': script });
  const find = (location: string) =>
    new Promise<any[]>((resolve) => {
      const content = `<Class>Qel.Sample.Commands.Area</Class><Location>${location}</Location>`;
      // The rest parameter keeps the number of arguments: an empty list means that the callback
      // was called with nothing.
      getCommand(command(content, 'ID="area"'), connection, (...answer) => resolve(answer));
    });
  vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(await find('Scripts/Missing.js')).toEqual([]);
  const [Area, definition] = await find('Scripts/Area.js');
  // The script saw no `document` when the constructor ran, which shows that it does not share the
  // page's globals.
  expect(new Area().outside).toBe('undefined');
  expect(definition.id).toBe('area');
  await find('Scripts/Area.js');
  // One request for the missing script and one for Area.js. The last search finds the class by its
  // name and asks for nothing.
  expect(connection.getJson).toHaveBeenCalledTimes(2);
  vi.restoreAllMocks();
});

test('the factory makes an instance once the script has loaded, or gives null', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const callback = vi.fn();
  // No connection is registered yet, so the callback gets null at once.
  Factory.load('a.js', ZOOM, callback);
  Connections.MX = { getScript: (_path: string, done: () => void) => done() } as any;
  Factory.load('a.js', ZOOM, callback);
  Factory.load('a.js', 'Qel.Missing', callback);
  // An arrow function can't be used with `new`, so this name must give null as well.
  publish('Qel.Util.notAClass', () => {});
  Factory.load('a.js', 'Qel.Util.notAClass', callback);
  expect(callback.mock.calls).toEqual([[null], [expect.any(ZoomCommand)], [null], [null]]);
  vi.restoreAllMocks();
});
