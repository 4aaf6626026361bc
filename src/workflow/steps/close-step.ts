import { getCurrentState } from '../state/current-state.ts';
import type { RunningTask } from '../state/types.ts';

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
export function closeStep(way: 'end' | 'dispose', callback: () => void, errCallback?: () => void): void {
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
