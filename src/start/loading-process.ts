import { dispatch } from '../foundation/store/store-manager.ts';
import { debug } from '../foundation/util/log.ts';
import { addProcess, hasError, type ProcessStatus, updateProcessStatus } from '../state/startup-card.ts';

/** Milliseconds for which each step can be read on the card. */
const LEAST_TIME = 1000;

/** What the card says when nothing but a new start can help. */
export const RESTART_MESSAGE = 'Please Try To Restart The Application';

const SHORTFALLS = {
  OFFLINE: 'No connection. What is on this device can be used.',
  LATER: 'The rest follows while you work. Until then, you need a connection.',
};

/** One step of the start-up, as a row of its card. */
export class LoadingProcess<Id extends string = string> {
  private timer: ReturnType<typeof setTimeout> | undefined;
  /** Waits for the rest of the least time. */
  private waiting: (() => void) | undefined;
  private startTime = 0;
  /** Why its work could only be done in part. */
  shortfall: keyof typeof SHORTFALLS | undefined;

  constructor(
    readonly id: Id,
    readonly name: string,
  ) {
    dispatch(addProcess(id, name));
  }

  start(): void {
    this.timer = setTimeout(() => {
      this.timer = undefined;
      debug(this.id);
      this.waiting?.();
    }, LEAST_TIME);
    this.show('RUNNING');
    this.startTime = performance.now();
  }

  /** Says below its name how far the running step is. */
  note(text: string): void {
    this.show('RUNNING', text);
  }

  /** Calls back when the step has also been on the card for its least time. */
  done(callback?: () => void): void {
    // How long the work itself took, for the browser's profiler and the benchmark.
    performance.measure(this.name, { start: this.startTime });
    if (this.shortfall) this.show(this.shortfall, SHORTFALLS[this.shortfall]);
    else this.show('DONE');
    if (!callback) clearTimeout(this.timer);
    else if (this.timer === undefined) callback();
    else this.waiting = callback;
  }

  /** Turns the card into an alert. */
  error(message = RESTART_MESSAGE): void {
    this.waiting = undefined;
    clearTimeout(this.timer);
    this.show('ERROR');
    dispatch(hasError(true, message));
  }

  private show(status: ProcessStatus, note?: string): void {
    dispatch(updateProcessStatus(this.id, status, note));
  }
}

/** The steps of a start by their ids, in their order. */
const STEPS = {
  init: 'Loading Map',
  sync: 'Syncing Your Data',
  load: 'Loading Property Data',
  finalize: 'Finalizing Setup',
};

export type StepId = keyof typeof STEPS;

/** Puts the rows of all steps on the card. The first one begins at once: the code that does its work may still be on its way. */
export function beginSteps(): LoadingProcess<StepId>[] {
  const rows = Object.entries(STEPS).map(([id, name]) => new LoadingProcess(id as StepId, name));
  rows[0].start();
  return rows;
}
