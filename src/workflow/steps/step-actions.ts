import { AbstractCommand } from '../../commands/base/abstract-command.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { error } from '../../foundation/util/log.ts';
import { dispatch, getCurrentState } from '../state/current-state.ts';
import type { RunningTask } from '../state/types.ts';
import { goOn } from './ends.ts';
import { Executed } from './executed.ts';

/** For each task that is being closed, the press of a button that closes it. */
const closing = new WeakMap<RunningTask, object>();

/** The workflow comes to the task, perhaps once more: whatever was to close it before doesn't count any more. */
export function beginStep(task: RunningTask): void {
  closing.delete(task);
}

/**
 * Closes the step on show and calls back, but only while it is still the current one. While its answers are being checked,
 * no second press counts but one that leads back.
 */
function close(way: 'end' | 'dispose', callback: () => void, errCallback?: () => void): void {
  const data = getCurrentState();
  if (!data) return;
  const task = data.currentCommand;
  if (!task) {
    setTimeout(() => getCurrentState()?._QEL_RUN === data._QEL_RUN && callback());
    return;
  }
  if (way === 'end' && closing.has(task)) return;
  const press = {};
  closing.set(task, press);
  const once = (proceed?: () => void) => () => {
    if (closing.get(task) !== press) return;
    closing.delete(task);
    if (getCurrentState()?.currentCommand === task) proceed?.();
  };
  try {
    if (way === 'end' && task.end) task.end(once(callback), once(errCallback));
    else if (way === 'dispose' && task.dispose) task.dispose(once(callback));
    else setTimeout(once(callback));
  } catch (failure) {
    // The step stays, and its buttons work again.
    once(errCallback)();
    throw failure;
  }
}

/** A button of a workflow's step, or what takes its place in a step that works by itself. */
abstract class StepAction extends AbstractCommand {
  override isEnabled(): boolean {
    return Boolean(this.params.wfsID);
  }
}

/** Closes the step with what was entered, and goes on when that is in order. */
abstract class ForwardAction extends StepAction {
  readonly executionComplete = new QelEvent<{ success: boolean }>();
  protected readonly action: 'next' | 'consecutive' | undefined = 'next';
  protected readonly kind: string = 'Next';
  /** Whether the log hears of answers that are not in order. */
  protected readonly isLogged: boolean = true;

  override exec(): void {
    close(
      'end',
      () => {
        goOn(this.action);
        this.executionComplete._notify({ success: true });
      },
      () => {
        if (this.isLogged) {
          error(`Workflow ${this.kind} Action error before executing wfsID: ${this.params.wfsID ?? ''}`);
        }
        this.executionComplete._notify({ success: false });
      },
    );
  }
}

export class Next extends ForwardAction {}

export class Consecutive extends ForwardAction {
  protected override readonly action = 'consecutive';
  protected override readonly kind = 'Service Task (consecutive)';
}

/**
 * The forward action of what was the last step when it came on show. Where the answers lead on after all, it goes on like
 * the others.
 */
export class Finish extends ForwardAction {
  protected override readonly action = undefined;
  protected override readonly isLogged = false;
}

export class Back extends StepAction {
  override exec(): void {
    close('dispose', () => {
      Executed._notify({ success: true, action: 'back' });
      dispatch({ type: 'back' });
    });
  }
}
