import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { publish } from '../../foundation/names/names.ts';
import { ApplicationObjects } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { ProximityAddressAutocomplete } from '../suggestions/proximity-source.ts';
import type { SuggestionCallback } from '../types.ts';
import { Autocomplete } from './suggestion-list.ts';
import { ProximityAutocomplete } from './suggestion-service.ts';

/**
 * Holds one entry per source and keystroke, in the order of asking. It is replaced before each
 * test.
 */
let asked: { text: string; answer: SuggestionCallback }[];
let box: HTMLInputElement;
const chosen = vi.fn();

/** A source as a search file may name one. */
class TestSource {
  getSource(text: string, answer: SuggestionCallback): void {
    asked.push({ text, answer });
  }

  handleSelect(_event: unknown, { item }: { item: any }): void {
    chosen(item.value);
  }
}

/**
 * The same class is named twice, so each text is asked for twice and a list is complete only after
 * two answers.
 */
const table: any = {
  first: {
    autocompletes: [{ className: 'Qel.Toolkit.TestSource' }, { className: 'Qel.Toolkit.TestSource' }],
  },
};
const lines = () => [...document.querySelectorAll('.choice-list li')].map((line) => line.textContent);
const suggest = (...values: string[]) => values.map((value) => ({ value, locateObj: new TestSource() }));

beforeEach(() => {
  asked = [];
  chosen.mockClear();
  // The table names the class by text, so it has to be published before an `Autocomplete` is made
  // from the table.
  publish('Qel.Toolkit.TestSource', TestSource);
  document.body.innerHTML = '<input id="box">';
  box = document.getElementById('box') as HTMLInputElement;
  ApplicationObjects.addMap('m');
  Connections.MX = { account: 'Acct', login: 'ida', _candy: 'a/b', getJson: vi.fn() } as any;
});

test('all sources make one list, and a later text ends what was asked for an earlier one', async () => {
  const suggestions = new Autocomplete('m', box, table, vi.fn());
  await userEvent.type(box, '1');
  // Emptying the array here makes `asked[0]` and `asked[1]` below belong to the second text.
  const [overtaken] = asked.splice(0);
  await userEvent.fill(box, '  12   Main  ');
  expect(asked.map(({ text }) => text)).toEqual(['12 Main ', '12 Main ']);
  asked[0].answer(suggest('A', '<b>B</b>', 'A'));
  // Two answers would complete the first question, but its number is no longer the last one, so
  // nothing is listed.
  overtaken.answer(suggest('old'));
  overtaken.answer(suggest('old'));
  expect(lines()).toEqual([]);
  asked[1].answer(suggest('C', '<b>B</b>'));
  // A repeat within one source's answer stays, as "A" does; the second source's "<b>B</b>" is
  // dropped because the first gave it already. The markup appears as plain text.
  expect(lines()).toEqual(['A', '<b>B</b>', 'A', 'C']);
  expect(suggestions.getSearchList()).toHaveLength(4);
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{Enter}');
  expect([chosen.mock.lastCall, box.value, lines()]).toEqual([['<b>B</b>'], '<b>B</b>', []]);
});

test('callers of their own get records, each address once', async () => {
  const callback = vi.fn();
  new Autocomplete('m', box, table, vi.fn(), { Type: 'mobile', Callback: callback });
  await userEvent.type(box, '1');
  // Gives the object the class's prototype without running its constructor.
  const near = Object.create(ProximityAddressAutocomplete.prototype);
  const address = (id: number, value: string) => {
    const row = { LOCATION_ID: id, ADDRESS_ID: 1, _X_COORD: '3', _Y_COORD: '4' };
    return { value, row, locateObj: near, results: [row] };
  };
  const row = (id: number) => ({
    LOCATION_ID: id,
    SITE_ADDR: `${id} Oak`,
    SITE_CITY: 'X',
    SITE_STATE: 'VM',
    SITE_ZIP: 9,
  });
  const results = { Response: { Results: { Data: { Row: [row(7), row(8), row(7)] } } } };
  // The first two share both ids and become one record. The other two hold the same rows 7, 8 and
  // 7, which leave one record each, so three remain.
  asked[0].answer([address(1, 'a'), address(1, 'b'), { value: 'c', results }, { value: 'd', results }]);
  expect(callback).not.toHaveBeenCalled();
  // A source without suggestions still has to answer, since the list waits for the number of
  // answers.
  asked[1].answer(null);
  const [given] = callback.mock.lastCall!;
  expect(given.map(({ value }: any) => value)).toEqual(['a', '7 Oak X, VM 9', '8 Oak X, VM 9']);
  expect(String(given[0].recordObject.val('GEOMETRY'))).toBe('POINT(3 4)');
  expect(lines()).toEqual([]);
});

// Three characters are too few unless a blank ends them, and four are enough. `&` and `=` must
// arrive escaped, or they would split the query.
test.each([
  ['abc', {}, undefined],
  [
    'ab ',
    {},
    'http://localhost:3001/addressAutocomplete/Acct.ida/ADDR_AUTOCOMPLETE?addr=ab%20&MX_CANDY=a%2Fb',
  ],
  [
    'a&b=',
    { host: 'h' },
    'http://h:3001/addressAutocomplete/Acct.ida/ADDR_AUTOCOMPLETE?addr=a%26b%3D&MX_CANDY=a%2Fb',
  ],
])('the suggestion service is asked for "%s"', (text, options, address) => {
  const onSuccess = vi.fn();
  new ProximityAutocomplete('m', false, { ...options, onSuccess }).getSource(text);
  // For the text that is too short there is no call, so `call` is undefined and the callback stays
  // unused.
  const [call] = vi.mocked(Connections.MX.getJson).mock.calls as any[];
  expect(call?.[0]).toBe(address);
  call?.[2]('as it is');
  expect(onSuccess.mock.calls).toEqual(address ? [['as it is']] : []);
});
