/*
 * Drives the recorder with fixes from `goTo` and judges it by the rows that `stored` and
 * `fragments` give back; the simulator then replays a trail that a recorder has just stored. Fixes
 * reach the recorders through the shared `GeoLocationManager`, so it is disposed of after each
 * test. Timers run in real time, so results are awaited or polled for.
 */
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { fragments, goTo, openTrails, REMOTE, stored, TRAILS, world } from '../../testing/trails.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { Resources } from '../foundation/registries/resources.ts';
import { OperationManager } from '../foundation/undo/operation-manager.ts';
import type { PositionFix } from './fix.ts';
import { GeoLocationManager } from './location-manager.ts';
import { GeoLocationRecorder } from './trail-recorder.ts';
import { GeoLocationSimulator } from './trail-simulator.ts';
import './names.ts';

beforeAll(openTrails);

/** The phone's plugins that keep it awake. */
const sleep = { keepAwake: vi.fn(), allowSleepAgain: vi.fn() };
const backgroundMode = { enable() {}, disable() {} };

beforeEach(() => {
  for (const key of Object.keys(Resources)) delete Resources[key];
  sleep.keepAwake.mockClear();
  sleep.allowSleepAgain.mockClear();
  vi.stubGlobal('plugins', { insomnia: sleep });
  vi.stubGlobal('cordova', { plugins: { backgroundMode } });
  vi.spyOn(console, 'debug').mockImplementation(() => {});
});

afterEach(() => {
  GeoLocationManager.dispose();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

afterAll(() => {
  delete Connections.MX;
});

async function startRecorder(params: object): Promise<GeoLocationRecorder> {
  const recorder = new GeoLocationRecorder({ ...REMOTE, ...params });
  // Subscribed before `start`, so that the event can't be missed. Fixes sent before it would be
  // lost, because the recorder listens for them only once it has the metadata.
  const started = new Promise((resolve) => recorder.startEventHandler.addCallback(resolve));
  recorder.start();
  await started;
  return recorder;
}

describe('the trail recorder', () => {
  test('keeps fixes that are far enough apart, and stores them fragment by fragment', async () => {
    const recorder = await startRecorder({
      trailName: 'Fence',
      distanceTolerance: 10,
      fragmentInterval: 0.2,
    });
    const id = recorder.getTrailId();
    expect(sleep.keepAwake).toHaveBeenCalledOnce();
    goTo(0, 0, { isPlaceholder: true });
    goTo(0, 1);
    // 20 away, but only 4 seconds after the fix at second 1, so the interval drops it. The next
    // one is late enough, yet 8 is below the tolerance of 10; 10.5 at second 8 passes both.
    goTo(20, 5);
    goTo(8, 7);
    goTo(10.5, 8);
    expect((await stored('Fence', 1))[0]).toEqual({ name: 'Fence', id, seconds: [1, 8] });

    recorder.pause();
    expect(sleep.allowSleepAgain).toHaveBeenCalledOnce();
    // A paused recorder no longer listens, so second 50 is lost. `start` then goes on with the
    // same trail, which is why the id stays the same.
    goTo(100, 50);
    recorder.start();
    goTo(200, 60);
    const ended = vi.fn();
    recorder.stopEventHandler.addCallback(ended);
    recorder.stop();
    expect(ended.mock.calls[0][0]).toBe(id);
    expect([recorder.getTrailId(), recorder.isStopped()]).toEqual([undefined, true]);
    const all = await vi.waitFor(async () => {
      const found = await fragments('Fence');
      expect(found.at(-1)?.seconds).toEqual([60]);
      return found;
    });
    expect(new Set(all.map((fragment) => fragment.id))).toEqual(new Set([id]));
  });

  test("waits with a fragment while somebody else's change is under way", async () => {
    const recorder = await startRecorder({ trailName: 'Hedge' });
    goTo(0, 0);
    OperationManager.beginOperationGroup('Drawing');
    recorder.stop();
    // Stopping must leave the foreign group open; the last fragment is stored only after that
    // group has ended.
    expect(OperationManager.getCurrentGroup()?.name).toBe('Drawing');
    expect(await fragments('Hedge')).toEqual([]);
    OperationManager.endOperationGroup();
    expect((await stored('Hedge', 1))[0].seconds).toEqual([0]);
  });

  test('keeps points that the service would not take for the next fragment', async () => {
    const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
    await world.control({ refuse: { resource: TRAILS } });
    const recorder = await startRecorder({ trailName: 'Ditch', fragmentInterval: 0.3 });
    goTo(0, 0);
    // The logged error shows that a save has failed, so the point at second 0 has to go out with a
    // later one.
    await vi.waitFor(() => expect(logged).toHaveBeenCalled());
    goTo(50, 10);
    recorder.stop();
    // The next fragment may already have gone out with the first point.
    const allSeconds = async () => (await fragments('Ditch')).flatMap(({ seconds }) => seconds);
    await vi.waitFor(async () => expect(await allSeconds()).toEqual([0, 10]));
  });

  test('that is stopped before it knows its resource stores nothing, nor does one that never learns of it', async () => {
    const early = new GeoLocationRecorder({ ...REMOTE, trailName: 'Early' });
    const began = vi.fn();
    early.startEventHandler.addCallback(began);
    early.start();
    // The metadata is still on its way. When it comes, the stage is no longer RUNNING, so no trail
    // begins and no start event follows.
    early.stop();

    const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
    const lost = new GeoLocationRecorder({ ...REMOTE, resourceName: 'Wrenford.ida/Nothing' });
    const ended = new Promise((resolve) => lost.stopEventHandler.addCallback(resolve));
    lost.start();
    expect(lost.isRunning()).toBe(true);
    expect(await ended).toBeUndefined();
    // The one error comes from the lost recorder; sleep is allowed twice because each of the two
    // recorders has stopped once.
    expect([lost.isStopped(), logged.mock.calls.length, sleep.allowSleepAgain.mock.calls.length]).toEqual([
      true,
      1,
      2,
    ]);
    expect([began.mock.calls.length, await fragments('Early')]).toEqual([0, []]);
  });
});

describe('the simulator', () => {
  test('replays a stored trail at its pace, fragment by fragment, also past an empty one', async () => {
    // Interval 0 keeps points that lie 0.1 seconds apart, and a fragment interval of 1000 seconds
    // leaves the saving to the test.
    const recorder = await startRecorder({ trailName: 'Way', interval: 0, fragmentInterval: 1000 });
    const trailId = recorder.getTrailId()!;
    const recorded = [[0, 0.2], [], [10, 10.1], [20]];
    for (const seconds of recorded) {
      for (const second of seconds) goTo(second, second);
      if (seconds !== recorded.at(-1)) (recorder as any).writer.save();
      else recorder.stop();
      await stored('Way', recorded.indexOf(seconds) + 1);
    }

    const simulator = new GeoLocationSimulator({ ...REMOTE, resourceName: TRAILS, trailId, speed: 2 });
    const played: PositionFix[] = [];
    simulator.locationChangedEventHandler.addCallback((fix) => {
      // `push` returns the new length, so the third fix, the one of second 10, pauses and restarts
      // the replay from within its own event.
      if (played.push(fix) !== 3) return;
      simulator.pause();
      simulator.start();
    });
    const ended = new Promise((resolve) => simulator.stopEventHandler.addCallback(resolve));
    const waits = vi.spyOn(globalThis, 'setTimeout');
    const started = Date.now();
    simulator.start();
    expect(await ended).toBe(trailId);
    const spacing = played.map(({ timestamp }) => timestamp - played[0].timestamp);
    expect(spacing).toEqual([0, 200, 10_000, 10_100, 20_000]);
    expect(played[0].timestamp).toBeGreaterThanOrEqual(started);
    // At speed 2, the 0.2 seconds between the first two points give a wait of 100 ms. The 0.1
    // seconds after second 10 would give 50, but resuming schedules with 0.
    const delays = waits.mock.calls.map(([, delay]) => delay);
    // After the pause, the next point comes at once.
    expect(delays.filter((delay) => delay === 100 || delay === 50)).toEqual([100]);
  });
});
