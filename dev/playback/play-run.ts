/**
 * Stands in for the test tool of those who write workflows: it plays a recorded run back and tells where the workflow has done
 * something else. On the dev server's page, the browser's console has it after
 * `const { playRun } = await import('/dev/playback/play-run.ts')`.
 */

type Fields = Record<string, any>;

interface Trace {
  testState: Fields[];
  filteredFields: string[];
  baseRecord: Fields;
  bpmnFile: string;
}

/** Milliseconds without a step after which the run counts as stuck. */
const PATIENCE = 10_000;

const { Qel } = globalThis as any;

const readTrace = (file: string): Promise<{ data: Trace }> =>
  new Promise((resolve, reject) =>
    Qel.Env.Connections.MX.getFile({ file, outputFormat: 'json' }, resolve, reject),
  );

/** A place as it stands in a trace, as a record has it. */
function placeOf(place: Fields | null): unknown {
  const { Point, Polygon, Polyline } = Qel.Core.Geometry;
  if (!place) return null;
  if (!place.points) return new Point(place.x, place.y);
  const points = place.points.map(placeOf);
  return points.length > 3 && points[0].equals(points.at(-1)) ? new Polygon(points) : new Polyline(points);
}

function recordsOf(fields: Fields, resourceName: string): unknown {
  const { Record, RecordSet } = Qel.Core.Collections;
  const record = new Record(['_QEL_ID'], resourceName);
  for (const [name, value] of Object.entries(fields)) {
    if (name !== 'resource') record.val(name, name === 'GEOMETRY' ? placeOf(value) : value);
  }
  const records = new RecordSet(['_QEL_ID']);
  records.setRecord(record);
  return records;
}

/** The same as a trace has of it. */
function asTraced(value: unknown): any {
  const { Record, RecordSet } = Qel.Core.Collections;
  const text = JSON.stringify(value, (_name, each) => {
    const record = each instanceof RecordSet ? each.getByIndex(0) : each;
    return record instanceof Record ? record.toJSON().record : record;
  });
  return text === undefined ? undefined : JSON.parse(text);
}

function differences(before: any, now: any, ignored: string[], path: string): string[] {
  if (typeof before !== 'object' || typeof now !== 'object' || !before || !now) {
    const isSame = (before ?? null) === (now ?? null);
    return isSame ? [] : [`${path} is ${JSON.stringify(now)} and was ${JSON.stringify(before)}`];
  }
  return [...new Set([...Object.keys(before), ...Object.keys(now)])]
    .filter((name) => !ignored.includes(name))
    .flatMap((name) => differences(before[name], now[name], ignored, `${path}.${name}`));
}

/**
 * Plays the run whose trace stands in that file, with the answers that were given then. Nothing is stored. Gives all that was
 * different, one line each; `params` are those with which the workflow is started; a
 * `fileName` among them tries another version of the process.
 */
export async function playRun(traceFile: string, params: Fields = {}): Promise<string[]> {
  const { Action, Stator } = Qel.Cookbook;
  const { getCurrentState, getStore } = Qel.Core.Stator;
  const { testState, filteredFields, baseRecord, bpmnFile } = (await readTrace(traceFile)).data;
  const ignored = [...filteredFields, 'params'];
  const found: string[] = [];
  const passes = testState.map((state) => state.wfsID);

  // What works by itself does its work once more. The steps that asked something get what they had handed over then.
  const store: Fields = { isDebug: true, Counter: {} };
  for (const id of new Set(passes)) {
    Object.defineProperty(store, id, {
      get() {
        const data = getCurrentState();
        if (!data?.tasks[id] || data.tasks[id].isConsecutive) return undefined;
        const place = data.tasks[id].params.StoreRecord?.StoreDestination ?? 'recordSet';
        const resource = data[place]?.getByIndex(0)?.getResourceName() ?? baseRecord.resource;
        return testState
          .filter((state) => state.wfsID === id)
          .map((state, loopIteration) => ({ loopIteration, recordSet: recordsOf(state[place], resource) }));
      },
    });
  }
  Stator.DebugStore = store;

  await new Promise<void>((resolve) => {
    let step = 0;
    let patience: ReturnType<typeof setTimeout>;
    const end = (message?: string) => {
      if (message) found.push(message);
      clearTimeout(patience);
      Action.Executed.removeCallback(listener);
      stopWatching();
      resolve();
    };
    const wait = () => {
      clearTimeout(patience);
      patience = setTimeout(() => end(`${getCurrentState()?.wfsID ?? 'The start'} doesn’t go on`), PATIENCE);
    };
    const listener = Action.Executed.addCallback(({ action }: { action: string }) => {
      wait();
      const before = testState[step];
      const now = asTraced(Stator.Debug.StatorStateToJSON());
      step += 1;
      if (before?.wfsID !== now.wfsID) {
        end(`Step ${step} is ${now.wfsID} and was ${before?.wfsID ?? 'none'}`);
        return;
      }
      found.push(...differences(before, now, ignored, now.wfsID));
      if (action === 'finish' && step === testState.length) setTimeout(end);
    });
    // The workflow passes by itself only the steps that have buttons.
    const stopWatching = Qel.Core.StoreManager.subscribe('QEL.MX.Workflow.data', (data: Fields | null) => {
      const wfsID = data?.wfsID;
      if (data?.type === 'error')
        end(`${passes[step]} failed: ${data.currentCommand._params.StoreRecord.val('ERROR_MESSAGE')}`);
      else if (data?.tasks[wfsID]?.isConsecutive && ['start', 'next', 'consecutive'].includes(data.type)) {
        setTimeout(() => new Action.Consecutive({ wfsID }, Qel.CommandContext).exec());
      }
    });
    wait();
    new Stator.StartWrapper({ fileName: bpmnFile, ...params }, Qel.CommandContext, 'Playback').exec(
      recordsOf(baseRecord, baseRecord.resource),
    );
  });
  Stator.DebugStore = undefined;
  getStore().dispatch({ type: 'clearWorkflow' });
  return found;
}
