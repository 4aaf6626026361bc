/*
 * Checks which address the command opens for a template, its parameters and a record. The helper
 * runs the real command on one fixed record and returns what a stubbed window.open has caught. The
 * stubbed connection adds #session to what it finalises, so an expected address also tells whether
 * the session went with it. Further tests cover refused addresses, the state in menus and the
 * configuration dialog.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { Connections } from '../../foundation/registries/connections.ts';
import { loadScriptHost } from '../../platform/scripts/script-host.ts';
import { Record } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { buildApplicationContext, publishApplication } from '../../state/application-context.ts';
import { OpenUrl } from './open-url.ts';

/** The data service, which marks what it has finalised. */
const connection = {
  _candy: 'key/1',
  getBaseUrl: () => 'https://data.county.co.uk/',
  ownsAddress: (address: string) => new URL(address).host === 'data.county.co.uk',
  finalizeUrl: (address: string) => `${address}#session`,
};

// Some templates and parameters below are { script } objects, which have to be computed.
beforeAll(loadScriptHost);

let opened: string[];

beforeEach(() => {
  opened = [];
  vi.spyOn(window, 'open').mockImplementation((address) => {
    opened.push(String(address));
    return null;
  });
  vi.spyOn(console, 'error').mockImplementation(() => {});
  publishApplication(buildApplicationContext({} as any), '');
  // Set again before each test, because one of them deletes it.
  Connections.MX = connection as any;
});

afterEach(() => {
  vi.restoreAllMocks();
});

function open(Url: unknown, params: object = {}): string[] {
  const record = new Record('_QEL_ID', 'Acct/Parcels');
  // In a replacement text, $& would stand for the match. The expected %24%26 shows that the value
  // is put in literally.
  record.val('NAME', 'A&B $& ?');
  // SECRET is among the parameters that open passes, so this tells whether text from a record is
  // expanded again. It must stay $(SECRET).
  record.val('SITE', 'https://x.test/?a=1&b=$(SECRET)');
  // URL parsing drops the leading space and the line break, which leaves a javascript: address. It
  // is among the refused ones below.
  record.val('BAD', ' java\nscript:alert(1)');
  record.val('APN', '12/3');
  record.val('WRITES', 'PutFile.aspx?file=a&data=b');
  record.val('PHOTO', 'GetFile.aspx?file=a.jpg');
  record.val('MAIL', 'a@b.c?bcc=d@e.f');
  record.val('PAGE', 'Acct/a.html');
  record.val('PLAN', 'Acct/a.dwg');
  record.val('SECOND', 'x&FILE=Acct/a.html');
  const recordSet = new RecordSet(['_QEL_ID']);
  recordSet.setRecord(record, true);
  // ConnectionId and SECRET stand before the spread, so a test can replace them or, with
  // undefined, take them away.
  new OpenUrl({ Url, ConnectionId: 'MX', SECRET: 'hidden', recordSet, ...params } as any, null, 'Open').exec(
    recordSet,
  );
  return opened;
}

const own = 'https://data.county.co.uk';

// Relative addresses are completed with the base address of the connection, and #session appears
// on its host alone. Values are encoded in $(...) and {{...}}, but not in {{{...}}} or with
// UrlEncodeParameters 'FALSE': 'a b&c$&' becomes a%20b%26c%24%26.
test.each<[string, string, object, string]>([
  ['a parameter, encoded', 'p?q=$(Q)', { Q: 'a b&c$&' }, `${own}/p?q=a%20b%26c%24%26#session`],
  ['a parameter as it is', 'p?q=$(Q)', { Q: 'a&b', UrlEncodeParameters: 'FALSE' }, `${own}/p?q=a&b#session`],
  ['the same one twice', 'https://x.test/$(Q)/$(Q)', { Q: 1 }, 'https://x.test/1/1'],
  ['a field, encoded', 'https://x.test/?{{record.NAME}}', {}, 'https://x.test/?A%26B%20%24%26%20%3F'],
  ['a whole address of a field', '{{{record.SITE}}}', {}, 'https://x.test/?a=1&b=$(SECRET)'],
  ['a connection', '{{connections.MX.baseUrl}}a', {}, `${own}/a#session`],
  ['the session key on the own host', `${own}/?k={{MX_CANDY}}`, {}, `${own}/?k=key%2F1#session`],
  ['no session key elsewhere', 'https://evil.co.uk/?k=$(mx_candy)', {}, 'https://evil.co.uk/?k='],
  ['the address of another app', 'geo:1,{{record.NONE}}2', {}, 'geo:1,2'],
  [
    'of a record one receiver, and all that are configured',
    'mailto:$(Q)?cc={{record.MAIL}}',
    { Q: 'x@b.c,y@b.c' },
    'mailto:x%40b.c%2Cy%40b.c?cc=a@b.c',
  ],
])('an address takes in %s', (_what, template, params, expected) => {
  expect(open(template, params)).toEqual([expected]);
});

// What counts is who names the page. PutFile.aspx or an .html file that comes from the record goes
// without #session, also when a script computes it or a folder stands before it. A page named by
// the configuration keeps it, and so do the record's .jpg and .dwg files.
test.each<[string, unknown, string]>([
  ['a page that a record names', '{{{record.WRITES}}}', 'PutFile.aspx?file=a&data=b'],
  ['one on the own host', `${own}/{{{record.WRITES}}}`, 'PutFile.aspx?file=a&data=b'],
  ['one behind a folder', 'reports/../{{{record.WRITES}}}', 'reports/../PutFile.aspx?file=a&data=b'],
  ['a computed one', { script: "record.val('WRITES')" }, 'PutFile.aspx?file=a&data=b'],
  ['a photo that a record names', '{{{record.PHOTO}}}', 'GetFile.aspx?file=a.jpg#session'],
  [
    'a stored page behind a configured address',
    'GetFile.aspx?File={{record.PAGE}}',
    'GetFile.aspx?File=Acct%2Fa.html',
  ],
  [
    'one whose name is computed',
    { script: "'GetFile.aspx?File=' + record.val('PAGE')" },
    'GetFile.aspx?File=Acct/a.html',
  ],
  [
    'one beside a configured file',
    'GetFile.aspx?File=Help.html&x={{{record.SECOND}}}',
    'GetFile.aspx?File=Help.html&x=x&FILE=Acct/a.html',
  ],
  ['one whose ending is configured', 'Files/{{record.APN}}.html', 'Files/12%2F3.html'],
  ['a plan', 'GetFile.aspx?File={{record.PLAN}}', 'GetFile.aspx?File=Acct%2Fa.dwg#session'],
  [
    'a page that the configuration names',
    'GetFile.aspx?File=Help.html&x={{record.PAGE}}',
    'GetFile.aspx?File=Help.html&x=Acct%2Fa.html#session',
  ],
  [
    'one of those that the configuration names',
    'GetFile.aspx?File=$(HELP)',
    'GetFile.aspx?File=b.html#session',
  ],
  [
    'a configured page',
    'report/{{record.APN}}?x={{record.SITE}}.',
    'report/12%2F3?x=https%3A%2F%2Fx.test%2F%3Fa%3D1%26b%3D%24(SECRET).#session',
  ],
  [
    'a configured one that is computed',
    { script: "'report.aspx?apn=' + record.val('APN')" },
    'report.aspx?apn=12/3#session',
  ],
])('%s gets the session as far as it can do no harm', (_what, template, expected) => {
  // APN is 12/3, so this gives b.html. The record merely chooses between two names that the script
  // itself spells out, and the session stays.
  const HELP = { script: "record.val('APN') ? 'b.html' : 'c.html'" };
  expect(open(template, { HELP })).toEqual([`${own}/${expected}`]);
});

test('a full address needs no connection, and where none is named, the app has its own', () => {
  expect(open('p', { ConnectionId: undefined })).toEqual([`${own}/p#session`]);
  // Without a connection a relative address has nothing to be completed with, but a full one still
  // opens. The list already holds the address from the line before, hence toContain.
  delete Connections.MX;
  expect(open('https://x.test/', { ConnectionId: 'GONE' })).toContain('https://x.test/');
});

// In turn: a script address from the record, two schemes that are not opened, one of them in
// capitals, an address that comes out empty, and a template that does not parse.
test.each(['{{{record.BAD}}}', 'data:text/html,x', 'BLOB:x', '{{record.NONE}}', '{{#if'])(
  'is refused, and says so: %s',
  (template) => {
    expect(open(template)).toEqual([]);
    expect(document.querySelector('.toasts')!.textContent).toContain('This address can’t be opened.');
  },
);

test('menus for the desk leave the command out when a value is missing', () => {
  const isEnabled = (params: object, appVersion = 'pro') =>
    new OpenUrl(params, { appVersion } as any).isEnabled();
  // Q has a value, and MX_CANDY does not count as missing although no parameter gives it. The next
  // three fail for want of Q, for want of a Url, and on 'mobile'.
  expect(isEnabled({ Url: 'a$(Q)$(MX_CANDY)', Q: '1' })).toBe(true);
  expect([isEnabled({ Url: 'a$(Q)' }), isEnabled({}), isEnabled({ Url: 'a' }, 'mobile')]).toEqual([
    false,
    false,
    false,
  ]);
});

test('whoever configures it picks the fields of the address from a list', () => {
  const command = new OpenUrl({ Url: 'https://x.test/', ConnectionId: 'MX' }, null, 'Map');
  const stored = vi.fn();
  command.readyToSave.addCallback(stored);
  command.getDTC().load();
  // Read right after load, so the template has to be there without waiting.
  const dialog = document.querySelector('dialog')!;
  const press = (text: string) =>
    Array.from(dialog.querySelectorAll('button'))
      .find(({ textContent }) => textContent === text)!
      .click();
  const url = dialog.querySelector<HTMLInputElement>('[placeholder="http://"]')!;
  // Puts the cursor at the end, where both picks then go in one after the other.
  url.setSelectionRange(url.value.length, url.value.length);
  press('MAPCENTER.LATITUDE');
  press('MX_CANDY');
  press('OK');
  expect(stored.mock.calls[0][0]).toMatchObject({
    Label: 'Map',
    Url: 'https://x.test/{{mapCenter.LATITUDE}}{{MX_CANDY}}',
  });
});
