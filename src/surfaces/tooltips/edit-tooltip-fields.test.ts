/*
 * Checks that tooltip labels survive being turned into expressions and back, and that the picker
 * dialog reloads a layer only when a chosen field is not loaded yet. A fake reference and layer
 * stand in for the map, and openPicker runs the real command against them and presses its buttons
 * by their text.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { loadScriptHost } from '../../platform/scripts/script-host.ts';
import { evaluateCalculatedFields } from '../../records/answers/answer-rows.ts';
import { chosenFields, EditTooltipFields, tooltipSettings } from './edit-tooltip-fields.ts';

// The first test evaluates calculated fields, which needs the script host.
beforeAll(loadScriptHost);

let reference: any;
let layer: any;

beforeEach(() => {
  reference = {
    id: 'r1',
    fieldPickerFields: 'APN,OWNER,SITE',
    tooltipFields: 'OWNER_CALC,APN',
    tooltipCalcFields: { OWNER_CALC: { label: 'Owner', fields: 'OWNER', value: '' } },
    getResource: () => null,
    isVisible: () => true,
    // One argument reads and two write. Only undefined counts as missing, so null can be stored,
    // as the command does when no label is left.
    attr(name: string, value?: unknown) {
      if (value === undefined) return this[name];
      this[name] = value;
    },
  };
  // Callbacks are kept by index. Removing one leaves a hole, so the other ids stay valid, and
  // forEach passes over it.
  const drawn: (() => void)[] = [];
  layer = {
    refresh: vi.fn(() => setTimeout(() => drawn.forEach((tell) => void tell?.()), 20)),
    addCallback: (_name: string, tell: () => void) => drawn.push(tell) - 1,
    removeCallback: (_name: string, id: number) => delete drawn[id],
  };
});

// Dialogs are attached to the body, so one left open would be found by the next test's button
// search.
afterEach(() => {
  document.body.replaceChildren();
});

function openPicker(params: object = {}) {
  const map = {
    getByKey: () => ({ layer, resourceReference: reference }),
    getRootElement: () => document.body,
  };
  const context: any = { map, appVersion: 'mobile' };
  new EditTooltipFields(params, context).exec({ resource: reference });
  const button = (text: string) =>
    Array.from(document.querySelectorAll('button')).find(({ textContent }) => textContent === text)!;
  const isPicked = (text: string) => button(text).getAttribute('aria-pressed');
  return { press: (text: string) => button(text).click(), button, isPicked };
}

test('a label shows as it was typed, whatever it holds', () => {
  // Quotes, a backslash, something that looks like a field read and a space at the end: each could
  // break an expression or be trimmed away.
  const label = `It's "a" \\ record.val('X') `;
  const { tooltipFields, tooltipCalcFields } = tooltipSettings([
    { name: 'OWNER', unformattedLabel: label },
    { name: 'APN', unformattedLabel: ' ' },
  ]);
  // A label of blanks counts as none, so APN stays a plain field.
  expect(tooltipFields).toBe('OWNER_CALC,APN');
  const row = evaluateCalculatedFields({ _QEL_ID: 1, OWNER: 'Ada' }, tooltipCalcFields as any);
  expect(row.OWNER_CALC).toBe(`${label}: Ada`);
  expect(chosenFields({ tooltipFields, tooltipCalcFields } as any)).toEqual([
    { name: 'OWNER', label },
    { name: 'APN' },
  ]);
});

test('fields that the layer has loaded need no new drawing', () => {
  // OWNER and APN are both loaded here, so taking OWNER away leaves only loaded fields and the
  // dialog closes at once.
  reference.defaultFields = 'APN,OWNER';
  const { press, isPicked } = openPicker();
  expect([isPicked('OWNER'), isPicked('APN'), isPicked('SITE')]).toEqual(['true', 'true', 'false']);
  press('OWNER');
  press('OK');
  expect([reference.tooltipFields, reference.tooltipCalcFields]).toEqual(['APN', null]);
  expect([document.querySelector('dialog[open]'), layer.refresh.mock.calls.length]).toEqual([null, 0]);
});

test('for others the layer loads anew, and the dialog stays until it is drawn', async () => {
  // The limit comes as text, and three leaves room for SITE beside the two fields already chosen.
  const { press, button } = openPicker({ MaxFields: '3' });
  press('SITE');
  press('OK');
  expect(reference.tooltipFields).toBe('OWNER_CALC,APN,SITE');
  // Right after OK the reload has begun but not finished: the buttons are locked, and the fake
  // layer reports its drawing 20 ms later.
  expect([button('Cancel').disabled, layer.refresh.mock.calls.length]).toEqual([true, 1]);
  await vi.waitFor(() => expect(document.querySelector('dialog[open]')).toBeNull());
});
