/*
 * Exercises the stopwatch against simulated clicks and a clock the tests control, reading results
 * from the drawn text, from which buttons are hidden and from the application registry. The first
 * three tests use fake timers, so elapsed time is exact. The last draws the watch inside a card
 * and switches to real timers. Commands run by a stop leave their text in one shared list, which
 * is emptied before each test along with the page body.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { publish } from '../../foundation/names/names.ts';
import { Record } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { buildApplicationContext, publishApplication } from '../../state/application-context.ts';
import { StencilClassWidget } from './stencil-widget.ts';
import { formatElapsed, StopWatch } from './stopwatch-widget.ts';

const registry = publishApplication(buildApplicationContext({} as any), '');
const context = (globalThis as any).Qel.CommandContext;
/**
 * Emptied in place before each test, because TellTime keeps pushing to this same array.
 */
const runs: string[] = [];

class TellTime {
  constructor(private readonly params: any) {}

  exec(): void {
    runs.push(this.params.text);
  }
}
publish('Qel.Test.TellTime', TellTime);

beforeEach(() => {
  vi.useFakeTimers();
  runs.length = 0;
  document.body.replaceChildren();
});

afterEach(() => {
  vi.useRealTimers();
});

/**
 * Each call has its own record, element and widget, but all share one context, so a second watch
 * with the same id and binding finds the time the first one stored.
 */
function showWatch(id: number, binding: object = {}) {
  const record = new Record('_QEL_ID', 'Acct/Sites');
  record.val('_QEL_ID', id);
  const recordSet = new RecordSet(['_QEL_ID']);
  recordSet.setRecord(record, true);
  const element = document.body.appendChild(document.createElement('div'));
  const widget = new StopWatch(binding, null, recordSet, context);
  widget.render(recordSet, element);
  return {
    widget,
    // A click sent from code also reaches a hidden button, so visibility is checked separately
    // through shown().
    press: (name: string) => element.querySelector<HTMLElement>(`.${name}BtnSWW`)!.click(),
    time: () => element.querySelector('.currentTimeSWW')!.textContent,
    shown: () =>
      ['start', 'stop', 'reset'].filter(
        (name) => !element.querySelector<HTMLElement>(`.${name}BtnSWW`)!.hidden,
      ),
  };
}

test('a day begins anew', () => {
  // 3,599,999 ms is cut down to 3599 whole seconds, and 25 hours become 25 % 24 = 1.
  expect([0, 3_599_999, 25 * 3_600_000].map(formatElapsed)).toEqual(['00:00:00', '00:59:59', '01:00:00']);
});

test('adds up its runs, and leaves other watches alone', () => {
  const watch = showWatch(1);
  const other = showWatch(2);
  expect(watch.shown()).toEqual(['start']);
  watch.press('start');
  // Starting a running watch must keep its start time and its single interval; a second interval
  // would survive the stop and show up in the timer count below.
  watch.widget.startWatch();
  vi.advanceTimersByTime(2500);
  watch.press('stop');
  watch.press('start');
  expect(watch.shown()).toEqual(['stop', 'reset']);
  vi.advanceTimersByTime(1000);
  watch.press('stop');
  vi.advanceTimersByTime(5000);
  // 2500 + 1000 = 3500 ms shows as 3 seconds; the 5000 ms after the stop don't count.
  expect([watch.time(), other.time(), other.shown()]).toEqual(['00:00:03', '00:00:00', ['start']]);
  watch.press('reset');
  expect([watch.time(), vi.getTimerCount()]).toEqual(['00:00:00', 0]);
});

test('keeps its time for the record and runs the commands of exactly that name', () => {
  const entry = (ID: string) => ({
    ID,
    Class: 'Qel.Test.TellTime',
    Parameter: { Name: 'text', Value: ID },
  });
  const binding = {
    TimeContextKey: "'visit'+record.val('_QEL_ID')",
    onStop: 'save',
    Command: [entry('save'), entry('Save')],
  };
  const watch = showWatch(17, binding);
  watch.press('start');
  vi.advanceTimersByTime(4000);
  watch.press('stop');
  // The stop stores the total in milliseconds, and ids are compared case-sensitively, so "Save"
  // stays silent.
  expect([registry.general.visit17, runs]).toEqual([4000, ['save']]);
  watch.widget.dispose();
  expect(showWatch(17, binding).time()).toBe('00:00:04');
  expect(showWatch(17, {}).widget.timeKey).toBe('elapsedTime17');
});

test('runs on when the record of its card is saved, and begins anew for another one', async () => {
  vi.useRealTimers();
  publish('Qel.Toolkit.UI.Widgets.StopWatch', StopWatch);
  const binding = { Link: { Class: 'Qel.Toolkit.UI.Widgets.StopWatch', SurfaceID: 'watch' } };
  const setOf = (id: number | undefined, NAME: string) => {
    const record = new Record('_QEL_ID', 'Acct/Sites');
    for (const [name, value] of Object.entries({ _QEL_ID: id, NAME })) record.val(name, value);
    const recordSet = new RecordSet(['_QEL_ID']);
    recordSet.setRecord(record, true);
    return recordSet;
  };
  const element = document.body.appendChild(document.createElement('div'));
  const template = (({ record }: any) => `<h2>${record.NAME}</h2><div id="watch"></div>`) as any;
  const card = new StencilClassWidget(binding, template, setOf(1, 'Farm'), context, {}, (records, drawn) =>
    drawn.render(records, element),
  );
  // Undefined until the watch is drawn, so waiting for false also waits for the first drawing.
  const isRunning = () => element.querySelector<HTMLElement>('.startBtnSWW')?.hidden;
  const showNext = async (records: RecordSet, name: string) => {
    card.refreshCallback({ newRec: records });
    await vi.waitFor(() => expect(element.querySelector('h2')?.textContent).toBe(name));
    return isRunning();
  };
  await vi.waitFor(() => expect(isRunning()).toBe(false));
  const start = () => element.querySelector<HTMLElement>('.startBtnSWW')!.click();
  start();
  // The id is still 1, so the change is merged into the shown record and the running watch moves
  // into the redrawn card.
  card.onResourceChange({ records: [setOf(1, 'Big farm').getByIndex(0)!], action: 'Update' });
  await vi.waitFor(() => expect(element.querySelector('h2')?.textContent).toBe('Big farm'));
  expect(isRunning()).toBe(true);
  // Records without an id don't count as the same one: "Newer" gets a fresh watch although both
  // ids are undefined.
  expect(await showNext(setOf(undefined, 'New'), 'New')).toBe(false);
  start();
  expect(await showNext(setOf(undefined, 'Newer'), 'Newer')).toBe(false);
  card.dispose();
});
