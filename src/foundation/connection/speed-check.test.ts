/*
 * Drives `SpeedCheck` with a clock and a connection that the tests control. `now` moves only when
 * a test moves it, and each request is recorded with its two callbacks, so a test decides when and
 * how a measurement ends. Ages and speeds are therefore exact, down to the millisecond at which a
 * result becomes too old.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { serviceError } from '../../../testing/fake-service.ts';
import { SpeedCheck } from './speed-check.ts';

const OFFLINE = { online: false, bps: 0, kbps: 0, mbps: 0 };

let now: number;
let requests: { service: string; params: any; answer: (value: any) => void; fail: (error: any) => void }[];
let check: SpeedCheck;
beforeEach(() => {
  now = 1000;
  vi.spyOn(performance, 'now').mockImplementation(() => now);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  requests = [];
  const request = (service: string, params: any, answer: any, fail: any) => {
    requests.push({ service, params, answer, fail });
  };
  // An interval of 0 counts as none given, so the default of 30,000 ms applies.
  check = new SpeedCheck({ request } as any, 0);
});
afterEach(() => vi.restoreAllMocks());

test('one measurement serves everyone who waits, the newest first, and those who ask soon after', () => {
  const answered: [string, any][] = [];
  for (const name of ['first', 'second', 'third']) {
    check.check({}, (result) => {
      answered.push([name, result]);
      throw new Error('a caller that fails');
    });
  }
  expect(requests).toHaveLength(1);
  expect(requests[0]).toMatchObject({ service: 'getfile.aspx', params: { method: 'POST', timeout: 10000 } });

  now += 1000;
  // 62 letters and their two JSON quotes make 64 characters, or 512 bits, in one second.
  requests[0].answer('x'.repeat(62));
  const speed = { online: true, bps: 512, kbps: 0.5, mbps: 0.00048828125 };
  expect(answered).toEqual([
    ['first', speed],
    ['third', speed],
    ['second', speed],
  ]);
  now += 30_000;
  check.check({}, (result) => answered.push(['soon', result]));
  expect(answered[3]).toEqual(['soon', speed]);
  // At exactly 30,000 ms the result still serves; one more makes it too old.
  now += 1;
  check.check({ service: 'ping.aspx', timeout: 5 });
  expect(requests[1]).toMatchObject({ service: 'ping.aspx', params: { timeout: 5, output: 'JSON' } });
  expect('service' in requests[1].params).toBe(false);
});

test('a time-out counts as offline for a while; an error of the service is asked about again at once', () => {
  const answers: any[] = [];
  const ask = () => check.check({}, (...answer) => answers.push(answer));
  ask();
  requests[0].fail(new Error('Timeout'));
  ask();
  expect(requests).toHaveLength(1);
  expect(answers).toEqual([[OFFLINE], [OFFLINE]]);

  now += 30_001;
  ask();
  // An error of the service clears the last result, so the next question measures again, whereas
  // the time-out before it was remembered as offline for 30,000 ms.
  requests[1].fail(serviceError('broken'));
  ask();
  expect(requests).toHaveLength(3);
  expect(answers[2]).toEqual([null, serviceError('broken')]);
});

test('who needs to know it now gets no older answer', () => {
  check.check({});
  requests[0].answer('x');
  // An age of 0 would still satisfy a `maxAge` of 0, so the clock has to move.
  now += 1;
  const callback = vi.fn();
  check.check({ maxAge: 0 }, callback);
  requests[1].fail(new Error('Timeout'));
  expect(callback).toHaveBeenCalledWith(OFFLINE);
  expect(requests[1].params).not.toHaveProperty('maxAge');
});

test('who asks often may take an older speed, but not an older silence', () => {
  const ask = () => check.check({ maxAge: 600_000 });
  ask();
  requests[0].answer('x');
  now += 600_000;
  ask();
  expect(requests).toHaveLength(1);
  now += 1;
  ask();
  requests[1].fail(new Error('Timeout'));
  // For an offline result the shorter of `maxAge` and the interval counts: 30,000 ms here, not
  // 600,000.
  now += 30_001;
  ask();
  expect(requests).toHaveLength(3);
});

test('without a network the answer comes at once', () => {
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
  const callback = vi.fn();
  check.check({}, callback);
  expect(callback).toHaveBeenCalledWith(OFFLINE);
  expect(requests).toEqual([]);
});
