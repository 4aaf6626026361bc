/*
 * Runs template texts against small contexts and compares the finished markup, so parsing, scopes,
 * helpers and escaping are checked together. Importing the helpers module matters for its effect
 * alone: it fills the helper map that the engine shares among its templates, while the engine
 * itself brings only "each", "with" and "lookup". Links are read back through the DOM, and date
 * masks are tested directly, without a template.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import { loadScriptHost } from '../../platform/scripts/script-host.ts';
import { formatDateByMask } from './date-mask.ts';
import { compileTemplate, precompiledTemplates } from './engine.ts';
import './helpers.ts';

// Conditions of FirstNMeetCondition go through compileScript. The helper turns a failure there
// into empty markup, so it would show up here as missing text and not as an error.
beforeAll(loadScriptHost);

const parcel = {
  bare: Object.create(null),
  record: { STATUS: 'Active', UNITS: 5, OWNER: 'Peña & Söhne <Co>', EMPTY: '' },
  notes: [{ TEXT: 'gate' }, { TEXT: 'dog' }, { TEXT: 'well' }],
  flags: { a: 1, b: 0, c: 3 },
};

// Rows are name, template and expected markup. "outer values" writes two fives for each of three
// notes, hence six. As texts "10" sorts before "9", but as numbers it is greater, and "x" becomes
// NaN, which is greater than nothing. An operator that math doesn't know gives undefined, which is
// written as nothing. The huge count is cut to 1000 by the helper, well within the engine's own
// budget of repeats. "1,000.00" relies on a default locale that groups digits in the English way.
test.each([
  ['text and markup', '{{record.OWNER}}|{{{record.OWNER}}}', 'Peña &amp; Söhne &lt;Co&gt;|Peña & Söhne <Co>'],
  ['nothing inherited', '{{record.constructor.name}}{{record.toString}}{{constructor}}', ''],
  [
    'a list',
    '{{#each notes}}{{@index}}{{TEXT}}{{#unless @last}},{{/unless}}{{else}}none{{/each}}',
    '0gate,1dog,2well',
  ],
  ['an empty list', '{{#each record.NONE}}x{{else}}none{{/each}}', 'none'],
  ['outer values', '{{#each notes}}{{../record.UNITS}}{{@root.record.UNITS}}{{/each}}', '555555'],
  ['named items', '{{#each notes as |note place|}}{{note.TEXT}}{{place}}{{/each}}', 'gate0dog1well2'],
  ['sections', '{{#notes}}{{TEXT}} {{/notes}}{{^record.NONE}}no{{/record.NONE}}', 'gate dog well no'],
  ['a whole record as context', '{{#with record}}{{STATUS}}{{/with}}', 'Active'],
  ['own lines of blocks leave no blank lines', 'a\n{{#if record}}\nb\n{{/if}}\nc', 'a\nb\nc'],

  ['if by record', '{{#if record STATUS="active"}}yes{{else}}no{{/if}}', 'yes'],
  ['if by path', '{{#if [record.STATUS]="ACTIVE"}}yes{{else}}no{{/if}}', 'yes'],
  ['a number is no text', '{{#if record UNITS="5"}}yes{{else}}no{{/if}}', 'no'],
  ['if of "False"', '{{#if "False"}}yes{{else}}no{{/if}}', 'no'],
  ['unless of "false"', '{{#unless "false"}}yes{{else}}no{{/unless}}', 'no'],
  ['unless of nothing', '{{#unless record.EMPTY}}yes{{/unless}}', 'yes'],
  ['else if', '{{#if record.NONE}}a{{else if record.UNITS}}b{{else}}c{{/if}}', 'b'],
  ['strictly equal', '{{#if_eq record.UNITS 5}}a{{/if_eq}}{{#if_eq record.UNITS "5"}}b{{/if_eq}}', 'a'],
  ['greater as numbers', '{{#if_gt "10" 9}}yes{{/if_gt}}{{#if_gt "x" 9}}no{{/if_gt}}', 'yes'],
  ['greater as texts', '{{#if_gt "10" "9"}}yes{{else}}no{{/if_gt}}', 'no'],
  ['odd', '{{#if_odd 3}}a{{/if_odd}}{{#if_odd -3}}b{{/if_odd}}', 'a'],
  ['math', '{{math "7" "%" "3"}}{{math 1 "^" 2}}', '1'],
  ['a word in the log', 'a{{log record.OWNER}}b', 'ab'],
  ['a whole record as a text', 'a{{log bare}}{{bare}}{{toString bare}}b', 'a[object Object][object Object]b'],
  ['times', '{{#times 3}}{{this}}{{/times}}', '012'],
  ['an absurd number of times', '{{#times 1000000000000}}x{{/times}}', 'x'.repeat(1000)],
  ['contains', '{{#Contains "abc" "a"}}a{{/Contains}}{{#Contains "xAbc" "a"}}b{{/Contains}}', 'b'],
  ['numbers', '{{formatNumber "1000"}} {{floor "2.9"}}', '1,000.00 2'],
  ['a helper within a helper', '{{#if (lookup record "UNITS")}}yes{{/if}}', 'yes'],
  [
    'the first that meet a condition',
    `{{#FirstNMeetCondition "this.TEXT != 'dog' && this.TEXT" 1 notes}}{{TEXT}}{{/FirstNMeetCondition}}`,
    'gate',
  ],
  [
    'keys in a condition',
    `{{#FirstNMeetCondition "this > 0 && @key != 'a'" 5 flags}}{{@key}}{{/FirstNMeetCondition}}`,
    'c',
  ],
  ['a condition that fails', '{{#FirstNMeetCondition "window.x((" 5 notes}}x{{/FirstNMeetCondition}}', ''],
])('%s', (_name, text, markup) => {
  expect(compileTemplate(text)(parcel)).toBe(markup);
});

// Rows are link, value and the expected href. After "mailto:" the first row's address ends at "?",
// and its "+" is encoded while "@" stays. After "subject=" no receiver is expected, so the whole
// value is kept in encoded form. A number without "@" is cut at the first comma, which leaves 555.
// "tel:" is not among the links treated this way, so its value is only escaped as markup.
test.each([
  ['mailto:{{value}}', 'a+b@c.d?bcc=e@f.g', 'mailto:a%2Bb@c.d'],
  ['mailto:{{value}}', 'a@b.c, e@f.g', 'mailto:a@b.c'],
  ['mailto:{{value}}', 'Ines <a@b.c%3Fbcc=e@f.g>', 'mailto:a@b.c'],
  ['mailto:{{value}}@b.c', 'ines.k', 'mailto:ines.k@b.c'],
  ['mailto:office@b.c?x=y&amp;cc=a@b.c,{{value}}', 'd@b.c;e@f.g', 'mailto:office@b.c?x=y&cc=a@b.c,d@b.c'],
  [
    'mailto:office@b.c?subject=Plot {{value}}',
    '7&bcc=e@f.g',
    'mailto:office@b.c?subject=Plot 7%26bcc%3De%40f.g',
  ],
  ['sms:{{#if value}}{{value}}{{/if}}', '555,666?body=x', 'sms:555'],
  ['{{#if none}}mailto:{{none}}{{else}}https://b.c/{{value}}{{/if}}', 'a?b=c', 'https://b.c/a?b=c'],
  ['tel:{{value}}', '+1 (555) 0100,,7', 'tel:+1 (555) 0100,,7'],
])('a link "%s" takes of "%s" one receiver and nothing else', (link, value, expected) => {
  // The value stands in three places, but only the one inside the href may be shortened. "Sms: "
  // in the paragraph looks like the start of a link and must not count as one.
  const template = compileTemplate(`<p>Sms: {{value}}</p><a class="x" href="${link}">{{value}}</a>`);
  const place = document.createElement('div');
  // Parsing undoes the markup escapes, so the comparison sees the address that a browser would
  // follow.
  place.innerHTML = template({ value });
  expect(place.querySelector('a')!.getAttribute('href')).toBe(expected);
  expect(place.textContent).toBe(`Sms: ${value}${value}`);
});

// Only the first 500 characters are searched. Without "@" they are all kept: 500 plus 18 of the
// template's own make 518, below the limit of 1000.
test('a value as long as a photo keeps no card waiting that writes to it', () => {
  const template = compileTemplate('<a href="mailto:{{value}}">');
  expect(template({ value: `a@b.c ${'😀'.repeat(1e6)}` })).toBe('<a href="mailto:a@b.c">');
  expect(template({ value: 'x'.repeat(1e6) }).length).toBeLessThan(1000);
});

describe('what a template can not do fails with a reason', () => {
  test.each([
    ['{{#if x}}', /./],
    ['{{noSuchHelper 1}}', /noSuchHelper/],
    ['{{> missing}}', /missing/],
  ])('%s', (text, reason) => {
    // Compiling and running share one function because the reasons arise at different times: the
    // unclosed block fails in the parser, the other two only when run. The argument 1 is needed,
    // as a bare unknown name is read as a path and gives nothing.
    expect(() => compileTemplate(text)({})).toThrow(reason);
  });
});

// The caller's `write` replaces the default escaping, so "&" comes out unchanged, and it is handed
// on to the template that is taken in.
test('a template takes in another one by name, and writes values as its caller wants', () => {
  precompiledTemplates.set('greeting', compileTemplate('Hi {{NAME}}'));
  const write = (text: string, path: string) => (path === 'NAME' ? encodeURIComponent(text) : text);
  expect(compileTemplate('{{> greeting}}{{OTHER}}')({ NAME: 'a b', OTHER: '&' }, { write })).toBe(
    'Hi a%20b&',
  );
  // The map is shared by the whole module, so the entry must not stay behind for other tests.
  precompiledTemplates.delete('greeting');
});

// Double quotes vanish from the result while single ones stay. An empty mask means the default
// one. For "w", 4 July is 181 days after 4 January: 25 whole weeks, plus 1.
test.each([
  ['DDDD, D MMMM YYYY', 'Friday, 4 July 2025'],
  ['YY-MM-DD hh:mm:ss SS', '25-07-04 13:05:09 007'],
  ['H:mm a, HH A', '1:05 pm, 01 PM'],
  ['"Day" D', 'Day 4'],
  ["D 'Day'", "4 'Day'"],
  ['', 'Fri Jul 04 2025 13:05:09'],
  ['w', '26'],
])('the date mask "%s"', (mask, text) => {
  // Months count from zero, so 6 is July. The date is built from local parts because these masks
  // are read in local time.
  expect(formatDateByMask(new Date(2025, 6, 4, 13, 5, 9, 7), mask)).toBe(text);
});

// Built from UTC parts, so the expected hour doesn't hang on the machine's time zone. Only the
// named mask drops its single quotes.
test('dates in UTC', () => {
  const date = new Date(Date.UTC(2025, 0, 2, 3, 4, 5));
  expect(formatDateByMask(date, 'isoUtcDateTime')).toBe('2025-01-02T03:04:05Z');
  expect(formatDateByMask(date, 'UTC:hh')).toBe('03');
});
