import { afterEach, expect, test, vi } from 'vitest';
import { tellSlip } from './author-slip.ts';
import { debug, error, initLog, warn } from './log.ts';

afterEach(() => {
  initLog(null);
  vi.restoreAllMocks();
});

test('messages go to the console, and to the application logger once a registry holds one', () => {
  const toConsole = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const toLogger = vi.fn();
  warn('early');
  // `debug.init` is `initLog` itself, so it also switches on forwarding for `warn`. Messages
  // logged before are not sent on later, so 'early' reaches the console only.
  debug.init({ getObjectByName: (name) => (name === 'appLogger' ? { Warn: toLogger } : undefined) });
  warn('late');
  expect(toConsole.mock.calls).toEqual([['early'], ['late']]);
  expect(toLogger.mock.calls).toEqual([['Console: late']]);
});

test('an exception is logged with its line, name, message and stack', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const toLogger = vi.fn();
  initLog({ getObjectByName: () => ({ Error: toLogger }) });
  error(Object.assign(new TypeError('no map'), { line: 12, stack: 'at start' }));
  expect(toLogger).toHaveBeenCalledWith('Console: 12: TypeError: no map : at start');
});

test('no message and no logger can make logging fail', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  initLog({
    getObjectByName() {
      throw new Error('no registry');
    },
  });
  // A bare object makes `String` throw, so its type tag is logged instead. The throwing registry
  // is caught for each message and reported to the console.
  for (const message of [undefined, null, Object.create(null), Symbol('s')]) error(message);
});

test('a slip in a configuration file is told once', () => {
  const told = vi.spyOn(console, 'error').mockImplementation(() => {});
  // The third call repeats the first in file and wording, and adds no line.
  for (const file of ['A.xml', 'B.xml', 'A.xml']) tellSlip(file, 'It has no end.', 'Nothing opens.');
  expect(told.mock.calls.flat()).toEqual([
    'A.xml: It has no end. Nothing opens.',
    'B.xml: It has no end. Nothing opens.',
  ]);
});
