import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { openWorld } from '../../../dev/service/test-world.ts';
import { enter, openFormWorld, recordOf, showForm } from '../../../testing/form-world.ts';
import { mediaKindOf } from '../../edits/media/media-names.ts';
import { noteMediaLocation } from '../../edits/media/noted-locations.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { publish } from '../../foundation/names/names.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { retryAll } from '../../platform/line/retry.ts';
import { loadScriptHost } from '../../platform/scripts/script-host.ts';
import { buildApplicationContext, publishApplication } from '../../state/application-context.ts';
import { OpenUrl } from '../../surfaces/commands/open-url.ts';

/** Reports what a test hands over, and remembers what it was made and run with. */
class Reporter {
  /**
   * Static, because the form makes the instances itself and a test has no other way to reach them.
   * It is emptied before each test, so index 0 is the command of the form at hand.
   */
  static made: Reporter[] = [];
  readonly commandExecuted = new QelEvent();
  readonly runs: unknown[][] = [];

  constructor(
    readonly params: object,
    readonly context: unknown,
    readonly label: string,
  ) {
    Reporter.made.push(this);
  }

  exec(...given: unknown[]): void {
    // Keeps the whole argument list, as the kinds of field differ in the number and order of
    // arguments.
    this.runs.push(given);
  }
}

beforeAll(async () => {
  await loadScriptHost();
  // The `Class` attribute of a command is looked up by this published name.
  publish('Qel.Test.Reporter' as string, Reporter);
  publish('Qel.Test.OpenUrl' as string, OpenUrl);
});
beforeEach(() => {
  openFormWorld();
  Reporter.made = [];
  // The failing script in COMMAND and the unknown class are expected to be logged. The spy keeps
  // that out of the output and lets a test look at it.
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

/**
 * One fixed parameter, one computed from the field's value and the record, and one whose script
 * fails and is therefore left out. With the record below, `now` is 'x' + '-7' = 'x-7'.
 */
const COMMAND = `<Command Class="Qel.Test.Reporter" Label="Fetch" Id="fetch">
  <Parameter Name="unit" Value="m"/><Parameter Name="now" Script="_self.props.value + _self.record.val('APN')"/>
  <Parameter Name="broken" Script="nobody.knows"/></Command>`;
const fieldOf = (type: string, command = COMMAND) =>
  `<Field Name="A" Type="${type}" Label="A">${command}</Field>`;
const record = () => recordOf({ A: 'x', APN: '-7' });

// The last column builds the arguments a tap should pass: a plain button gives the parameters
// first, a text box with a button puts two nulls before them.
test.each([
  ['Button', 'button_fetch', (params: object) => [params]],
  ['TextBoxWithButton', 'textBoxButton_fetch', (params: object) => [null, null, params]],
])('%s runs its command with the parameters of the moment, and takes what it reports', (type, id, given) => {
  const { find, submit, surface } = showForm(fieldOf(type), { record: record() });
  const heard = vi.fn();
  surface.addEventListener('change', heard);
  const button = find<HTMLButtonElement>(`#${id}`);
  expect(button.textContent).toBe('Fetch');
  // The command exists before any tap, since it is made on the first render, with the parameters
  // as they were then.
  const [command] = Reporter.made;
  expect([command.params, command.label]).toMatchObject([{ unit: 'm', now: 'x-7' }, 'Fetch']);
  command.commandExecuted._notify({ value: ' y ' });
  // Neither this report nor the empty one after it carries a value, so the field keeps ' y ' and
  // the change event is heard just once.
  command.commandExecuted._notify({ executed: true, value: undefined });
  command.commandExecuted._notify();
  expect(submit().values.A).toBe(' y ');
  expect(heard).toHaveBeenCalledOnce();
  button.click();
  // Scripts run again at the tap, so `now` is built from the stored ' y ', spaces included. The
  // failed parameter is absent here too.
  expect(command.runs).toEqual([given({ unit: 'm', now: ' y -7' })]);
  // An empty text counts as a value for these fields and clears the answer; the media field below
  // treats it differently.
  command.commandExecuted._notify({ value: '' });
  expect(submit().values.A).toBe('');
  // Still one command after several renders; a second one would mean that reports to the first
  // could get lost.
  expect(Reporter.made).toHaveLength(1);
});

// When the script takes the whole address from the record, it is opened without passing through
// `finalizeUrl`. When the script itself writes the page and the record adds just the query, it
// does pass through.
test('an address that a record names acts with nobody’s rights', () => {
  const opened = vi.spyOn(window, 'open').mockReturnValue(null);
  publishApplication(buildApplicationContext({} as any), '');
  const connection = {
    getBaseUrl: () => 'https://own.test/',
    // The added '#session' makes it visible in the opened address whether this was called.
    finalizeUrl: (address: string) => `${address}#session`,
  };
  Connections.MX = connection as any;
  const addresses = ['', "'report.aspx?' + "].map((page) => {
    const command = `<Command Class="Qel.Test.OpenUrl" Id="open">
      <Parameter Name="Url" Script="${page}_self.record.val('APN')"/><Parameter Name="ConnectionId" Value="MX"/></Command>`;
    const { find } = showForm(fieldOf('Button', command), {
      record: recordOf({ APN: 'PutFile.aspx?file=a' }),
    });
    find<HTMLButtonElement>('#button_open').click();
    return opened.mock.lastCall![0];
  });
  expect(addresses).toEqual([
    'https://own.test/PutFile.aspx?file=a',
    'https://own.test/report.aspx?PutFile.aspx?file=a#session',
  ]);
  opened.mockRestore();
});

test('a text box with a button can be typed into, before and after', () => {
  const { find, submit } = showForm(fieldOf('TextBoxWithButton'), { record: record() });
  enter(find('#A'), 'typed');
  // The report comes after typing has changed the form, so it must reach the field as it is now,
  // not as it was when the command was made.
  Reporter.made[0].commandExecuted._notify({ value: 'scanned' });
  expect(find('#A').value).toBe('scanned');
  enter(find('#A'), 'scanned 2');
  expect(submit().values.A).toBe('scanned 2');
});

test('a command that nobody knows leaves a button that does nothing', () => {
  const { find } = showForm(fieldOf('Button', '<Command Class="Qel.Test.Nothing" Label="Go" Id="go"/>'));
  // The id ends after the prefix because neither the Id nor the Label of the definition is used
  // when no command could be made.
  const button = find<HTMLButtonElement>('#button_');
  expect([button.textContent, button.disabled]).toEqual(['Cannot find command', true]);
  expect(console.error).toHaveBeenCalledWith(expect.stringContaining('Qel.Test.Nothing'));
});

// Letter case doesn't matter, and an image ending counts even when another follows, as in
// 'a.png.wav'. A bare '.png' with no name before it gives no kind.
test.each([
  ['file:///a/B.JPG', 'image'],
  ['a.png.wav', 'image'],
  ['data:image/webp;base64,', 'image'],
  ['file:///a.aac', 'audio'],
  ['data:audio/wav;base64,', 'audio'],
  ['.png', undefined],
  ['file:///a.pdf', undefined],
])('%s shows as %s', (text, kind) => {
  expect(mediaKindOf(text)).toBe(kind);
});

/**
 * A picture as a data address, which `fetch` can read without a server and which can be compared
 * as text.
 */
const PIXEL = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==';

test('a photo of the data service that a weak line cuts off shows as soon as it can be had', async () => {
  const world = await openWorld();
  const address = world.address('basemap/road/3/1/2', { name: 'a.png' });
  // Cut off before the form is drawn, so that the first attempt to load the photo fails.
  await world.control({ offline: true });
  const { find } = showForm(fieldOf('MediaWithButton'), { record: recordOf({ A: address }) });
  await vi.waitFor(() => expect(find('.media-box').textContent).toContain('kept'));
  await world.control({ mend: true });
  await vi.waitFor(() => {
    // Asked again on each round of waiting, since a single retry might come before the line is
    // usable. A broken image has a natural width of 0, so a greater one proves that it was loaded.
    retryAll();
    expect(find<HTMLImageElement>('img').naturalWidth).toBeGreaterThan(0);
  });
});

test('a photo is kept by its location, and shown also where a page may not open that', async () => {
  const { find, submit } = showForm(fieldOf('MediaWithButton'), { record: recordOf({}) });
  expect(find('img')).toBeNull();
  find<HTMLButtonElement>('#textBoxButton_fetch').click();
  const [command] = Reporter.made;
  // A media command is run without arguments; its parameters were handed over as written when it
  // was made.
  expect(command.runs).toEqual([[]]);
  const location = 'file:///cache/Photo 1.JPG';
  const content = await (await fetch(PIXEL)).blob();
  // Imitates a file entry of the Cordova file plugin, which hands its file to a callback.
  const entry = { file: (done: (file: Blob) => void) => done(content) };
  vi.stubGlobal('resolveLocalFileSystemURL', (_address: string, done: (found: object) => void) =>
    done(entry),
  );
  for (const each of [location, 'content://album/11']) noteMediaLocation(each);
  command.commandExecuted._notify({ value: ` ${location} ` });
  // The spaces around the reported location are gone. The view tries the location itself first,
  // and afterwards shows the content read through the file entry.
  expect(find<HTMLImageElement>('img').getAttribute('src')).toBe(location);
  await vi.waitFor(() => expect(find<HTMLImageElement>('img').src).toBe(PIXEL));
  command.commandExecuted._notify({ value: 'content://album/11' });
  await vi.waitFor(() => expect(find<HTMLImageElement>('img').src).toBe(PIXEL));
  vi.unstubAllGlobals();

  // The recorder's empty text is no answer.
  command.commandExecuted._notify({ value: '' });
  // The form holds the location, not the data address that the page shows in its place.
  expect(submit().values.A).toBe('content://album/11');
  command.commandExecuted._notify({ value: 'content://album/12' });
  // With the stub removed and this location not noted, there is no content to show, so a text
  // appears instead of the picture.
  await vi.waitFor(() => expect(find('.media-box').textContent).toContain('kept'));
  command.commandExecuted._notify({ value: 'data:audio/wav;base64,UklGRg==' });
  expect(find<HTMLAudioElement>('audio').controls).toBe(true);
});
