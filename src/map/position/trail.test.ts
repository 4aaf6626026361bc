/*
 * Runs the trail recorder, the simulator and the recorder panel against a development data
 * service, and reads back what was stored there. Fixes enter through `goTo`, pass the shared
 * location manager to whatever recorder listens, and come back through `fragments` as lists of
 * seconds. The tests share one connection, `MX`, one service and its stored rows, which is why
 * they use different trail names. Storing is asynchronous, so its results are polled for, while
 * state that a recorder changes at once is checked directly.
 */
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import definition from '../../../dev/sample/files/App/Vantu/LayerDefinitions/Trails.xml?raw';
import { openWorld, type TestWorld } from '../../../dev/service/test-world.ts';
import '../../edits/names.ts';
import { TransactionClient } from '../../edits/transaction-client.ts';
import { Connection } from '../../foundation/connection/remote-connection.ts';
import { publish } from '../../foundation/names/names.ts';
import { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { Resources } from '../../foundation/registries/resources.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import type { PositionFix } from './fix.ts';
import { GeoLocationManager } from './location-manager.ts';
import { GeoLocationRecorderPanel } from './recorder-panel.ts';
import { GeoLocationRecorder } from './trail-recorder.ts';
import { GeoLocationSimulator } from './trail-simulator.ts';
import './names.ts';
import '../small-map/names.ts';

/** Trails are recorded into the development data service, in a world of this file's own. */
const TRAILS = 'Wrenford.ida/Trails';
/**
 * The placeholders have to resolve to the account and login of the session, here to the same layer
 * as `TRAILS`, or `fragments` would look for the rows in another place than the recorder writes
 * them.
 */
const REMOTE = { resourceName: '$(ACCOUNT_NAME).$(LOGIN_NAME)/Trails', connectionId: 'MX' };

let world: TestWorld;

beforeAll(async () => {
  publish('Qel.TransactionClient', TransactionClient);
  world = await openWorld();
  await world.ask('LayerCreate.aspx', { definition, folder: 'Wrenford.ida', layer: 'Trails' });
  const key = (await world.ask('admin/getsik.aspx', { secret: false })).Response.Success.message;
  const connection = new Connection(world.address('InitSession.aspx').split('?')[0], null, { ID: 'MX' });
  // A failed sign-in rejects the promise, so the setup fails at once and doesn't hang until its
  // timeout.
  await new Promise<void>((resolve, reject) => connection.init(key, resolve, undefined, reject));
  Connections.MX = connection;
  const client = connection.getTransactionClient()!;
  await new Promise<void>((resolve, reject) => client.createVersion('Trails', '', resolve, reject));
});

const mode = { Awake: vi.fn(), Normal: vi.fn() };

beforeEach(() => {
  // A new `Resource` takes over the metadata of the registered one with its name. With an emptied
  // registry, a test's recorder has to learn of its resource from the service again.
  for (const key of Object.keys(Resources)) delete Resources[key];
  // The two mocks are made once for the whole file, so their calls are cleared here, or the counts
  // of one test would run into the next.
  mode.Awake.mockClear();
  mode.Normal.mockClear();
  publish('Qel.Util.Mobile', { Mode: mode });
  vi.spyOn(console, 'log').mockImplementation(() => {});
});

afterEach(() => {
  GeoLocationManager.dispose();
  vi.restoreAllMocks();
});

afterAll(() => {
  delete Connections.MX;
});

/**
 * Moves due north from latitude 34. A degree of latitude is about 111,195 metres, so `goTo(20, 5)`
 * lies 20 metres from the start, 5 seconds after the base time. Members of `more` replace whole
 * members of the fix: a `coords` given there would drop the computed place.
 */
function goTo(metres: number, seconds: number, more: Partial<PositionFix> = {}): void {
  const coords = { latitude: 34 + metres / 111_195, longitude: -118, accuracy: 5, heading: 0 };
  GeoLocationManager.runSimulation({ coords, timestamp: 1_700_000_000_000 + seconds * 1000, ...more });
}

interface StoredFragment {
  name: string;
  id: string;
  seconds: number[];
}

/** The stored fragments, with the times of their points in seconds. */
async function fragments(name: string): Promise<StoredFragment[]> {
  const query = { dataSource: TRAILS, keyName: '_TRAIL_NAME', keyValue: name, fields: '*' };
  const { Response } = await world.ask('getByKey.aspx', { ...query, orderBy: '_CREATEDDATE' });
  // The rows may come as a list, as a single object or not at all. Wrapping and flattening makes a
  // list of each, an empty one when nothing is stored.
  return [Response.Results?.Data?.Row ?? []].flat().map((row: any) => ({
    name: row._TRAIL_NAME,
    id: row._TRAIL_ID,
    seconds: JSON.parse(row._TRAIL).trail.map((fix: PositionFix) => fix.timestamp / 1000 - 1_700_000_000),
  }));
}

/** The stored fragments, as soon as there are that many. */
const stored = (name: string, count: number) =>
  vi.waitFor(
    async () => {
      const found = await fragments(name);
      // A failed expectation makes `waitFor` ask again. The count is a minimum, as a further
      // fragment may arrive between two requests.
      expect(found.length).toBeGreaterThanOrEqual(count);
      return found;
    },
    { timeout: 3000 },
  );

async function startRecorder(params: object): Promise<GeoLocationRecorder> {
  const recorder = new GeoLocationRecorder({ ...REMOTE, ...params });
  // The callback is added before `start`, so that the start event can't be missed. Waiting for it
  // matters, because a recorder is not ready for fixes until it knows its resource.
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
    expect(mode.Awake).toHaveBeenCalledOnce();
    // Of these five fixes, those at seconds 1 and 8 are expected. The placeholder is left out, and
    // second 7 is just 8 metres from the last kept fix, below the tolerance of 10, while second 8
    // is 10.5 metres from it. Second 5 is 20 metres away and still left out, so distance alone
    // doesn't decide.
    goTo(0, 0, { isPlaceholder: true });
    goTo(0, 1);
    goTo(20, 5);
    goTo(8, 7);
    goTo(10.5, 8);
    expect((await stored('Fence', 1))[0]).toEqual({ name: 'Fence', id, seconds: [1, 8] });

    recorder.pause();
    expect(mode.Normal).toHaveBeenCalledOnce();
    // This fix falls into the pause and must not turn up in the last fragment, which is expected
    // to hold second 60 alone.
    goTo(100, 50);
    recorder.start();
    goTo(200, 60);
    const ended = vi.fn();
    recorder.stopEventHandler.addCallback(ended);
    recorder.stop();
    // Checked without waiting: the stop event comes during `stop` and carries the id, which the
    // recorder itself has given up by then.
    expect(ended.mock.calls[0][0]).toBe(id);
    expect([recorder.getTrailId(), recorder.isStopped()]).toEqual([undefined, true]);
    const all = await vi.waitFor(async () => {
      const found = await fragments('Fence');
      expect(found.at(-1)?.seconds).toEqual([60]);
      return found;
    });
    // The pause doesn't begin a new trail: the fragments from before and after it carry the same
    // id.
    expect(new Set(all.map((fragment) => fragment.id))).toEqual(new Set([id]));
  });

  test("waits with a fragment while somebody else's change is under way", async () => {
    const recorder = await startRecorder({ trailName: 'Hedge' });
    goTo(0, 0);
    OperationManager.beginOperationGroup('Drawing');
    recorder.stop();
    // The recorder must neither close the open group nor put its own in its place. The fragment
    // goes out once that group has ended.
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
    // The logged error is the sign that the service has refused the first fragment. Going on
    // earlier could let the test pass without a refusal.
    await vi.waitFor(() => expect(logged).toHaveBeenCalled());
    goTo(50, 10);
    recorder.stop();
    // The next fragment may already have gone out with the first point.
    const allSeconds = async () => (await fragments('Ditch')).flatMap(({ seconds }) => seconds);
    await vi.waitFor(async () => expect(await allSeconds()).toEqual([0, 10]), { timeout: 3000 });
  });

  test('that is stopped before it knows its resource stores nothing, nor does one that never learns of it', async () => {
    const early = new GeoLocationRecorder({ ...REMOTE, trailName: 'Early' });
    const began = vi.fn();
    early.startEventHandler.addCallback(began);
    early.start();
    early.stop();

    const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
    const lost = new GeoLocationRecorder({ ...REMOTE, resourceName: 'Wrenford.ida/Nothing' });
    const ended = new Promise((resolve) => lost.stopEventHandler.addCallback(resolve));
    lost.start();
    // A recorder counts as running from the call of `start`, even before it knows whether its
    // resource exists.
    expect(lost.isRunning()).toBe(true);
    expect(await ended).toBeUndefined();
    // The error comes from the missing resource. `Normal` is counted over both recorders, since
    // the mocks are cleared between tests and not within one.
    expect([lost.isStopped(), logged.mock.calls.length, mode.Normal.mock.calls.length]).toEqual([true, 1, 2]);
    expect([began.mock.calls.length, await fragments('Early')]).toEqual([0, []]);
  });
});

describe('the simulator', () => {
  test('replays a stored trail at its pace, fragment by fragment, also past an empty one', async () => {
    const recorder = await startRecorder({ trailName: 'Way', interval: 0, fragmentInterval: 1000 });
    const trailId = recorder.getTrailId()!;
    // Seconds of the fixes by fragment; the second fragment is empty. The loop tells the fragments
    // apart by identity, so each has to be an array of its own.
    const recorded = [[0, 0.2], [], [10, 10.1], [20]];
    for (const seconds of recorded) {
      for (const second of seconds) goTo(second, second);
      if (seconds !== recorded.at(-1)) (recorder as any).writer.save();
      else recorder.stop();
      // Waiting for the row, also for that of the empty fragment, keeps the order of creation the
      // same as the order recorded.
      await stored('Way', recorded.indexOf(seconds) + 1);
    }

    const simulator = new GeoLocationSimulator({ ...REMOTE, resourceName: TRAILS, trailId, speed: 2 });
    const played: PositionFix[] = [];
    simulator.locationChangedEventHandler.addCallback((fix) => {
      // `push` gives the new length, so the third fix, the one of second 10, pauses and restarts
      // the simulator from within its own event.
      if (played.push(fix) !== 3) return;
      simulator.pause();
      simulator.start();
    });
    const ended = new Promise((resolve) => simulator.stopEventHandler.addCallback(resolve));
    // The spy still runs the real timers and notes their delays. At speed 2 the 200 ms from second
    // 0 to 0.2 are waited for 100 ms. The 100 ms after second 10 would take 50, but the restart
    // there skips that wait.
    const waits = vi.spyOn(globalThis, 'setTimeout');
    const started = Date.now();
    simulator.start();
    expect(await ended).toBe(trailId);
    const spacing = played.map(({ timestamp }) => timestamp - played[0].timestamp);
    // The fixes keep their recorded spacing in milliseconds, not halved by the speed, but are
    // moved to the present.
    expect(spacing).toEqual([0, 200, 10_000, 10_100, 20_000]);
    expect(played[0].timestamp).toBeGreaterThanOrEqual(started);
    const delays = waits.mock.calls.map(([, delay]) => delay);
    // After the pause, the next point comes at once.
    expect(delays.filter((delay) => delay === 100 || delay === 50)).toEqual([100]);
  });
});

describe('the recorder panel', () => {
  /** Stands for the surfaces, which show panels in the page. */
  class SurfaceContainerFactory {
    /**
     * The callbacks run synchronously, which lets a test read the panel's texts directly after
     * calling `openPanel`, before its promise resolves.
     */
    createSurfaceContainer(params: any, callback: (container: object) => void): void {
      const panel = document.createElement('section');
      panel.style.cssText = 'width: 390px; height: 600px';
      callback({
        render(contents: HTMLElement, done: () => void) {
          contents.style.height = '100%';
          const button = document.createElement('button');
          button.id = params.options.buttons[0].id;
          panel.append(contents, button);
          done();
        },
        show(done: () => void) {
          document.body.append(panel);
          done();
        },
        remove() {
          panel.remove();
          params.onCloseCallback();
        },
      });
    }
  }

  const find = <Found extends HTMLElement>(selector: string) => document.querySelector<Found>(selector)!;
  const status = () => find('#status').textContent;
  const label = () => find('#btnStart .command_name').textContent;
  // Both panels of the test get this registry, through which the second one finds the recorder
  // that the first left running.
  const applicationObjects = new ObjectRegistry();

  async function openPanel(): Promise<GeoLocationRecorderPanel> {
    publish('Qel.Toolkit.UI.Surfaces.SurfaceContainerFactory', SurfaceContainerFactory);
    const panel = new GeoLocationRecorderPanel({ recorderParams: REMOTE }, { applicationObjects });
    panel.render();
    // It loads the small map first, which takes its time on a busy machine.
    await vi.waitFor(() => expect((panel as any).recorderLayer).toBeDefined(), 10_000);
    return panel;
  }

  test('records in the background and is taken up again with its trail', async () => {
    const panel = await openPanel();
    expect([status(), label()]).toEqual(['Trail Recorder is ready', 'Start']);
    // Markup, quotes and `$&`, which `String.replace` would expand in a replacement text, show
    // whether the name is carried through literally.
    const name = `<b>Brook</b> $& "x"`;
    find<HTMLInputElement>('#txtTrailName').value = name;
    find('#btnStart').click();
    // The second click comes while the recorder is starting and must not pause it: the label is
    // expected to be `Pause` afterwards.
    find('#btnStart').click();
    await vi.waitFor(() => expect(status()).toBe('Trail Recorder is running'));
    expect([label(), find<HTMLInputElement>('#txtTrailName').disabled]).toEqual(['Pause', true]);
    await vi.waitFor(() => expect((panel as any).recorder.getTrailId()).toBeDefined());
    goTo(0, 0);
    find('#recorderDoneButton').click();
    expect(document.querySelector('#status')).toBeNull();
    expect(find('.toast').textContent).toContain('Trail Recorder is running in background');
    // No panel is open now, yet this fix has to be in the stored trail, next to that of second 0.
    goTo(30, 10);

    const opening = openPanel();
    expect([status(), find<HTMLInputElement>('#txtTrailName').value]).toEqual([
      'Trail Recorder is running',
      name,
    ]);
    const next = await opening;
    find('#btnStop').click();
    expect(status()).toBe(`Recorder is stopped. Trail [${name}] is saved.`);
    expect((await stored(name, 1))[0].seconds).toEqual([0, 10]);

    // The name is taken now that the fragment is stored, so starting again has to end in the
    // dialog and not in a second trail.
    find('#btnStart').click();
    await vi.waitFor(() =>
      expect(find('dialog[open]')?.textContent).toContain(
        `The Trail Name [${name}] exists. Please rename the trail.`,
      ),
    );
    expect(next.isRunning()).toBe(false);
    find<HTMLDialogElement>('dialog[open]').close();
    next.dispose();
    expect(applicationObjects.getObjectByName('GeoLocationRecorder')).toEqual({ recorder: null });
  });
});
