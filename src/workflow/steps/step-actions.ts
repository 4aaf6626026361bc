import { AbstractCommand } from '../../commands/base/abstract-command.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { dispatch } from '../../foundation/store/store-manager.ts';
import { error } from '../../foundation/util/log.ts';

import { closeStep } from './close-step.ts';
import { goOn } from './ends.ts';
import { Executed } from './executed.ts';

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
    closeStep(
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
    closeStep('dispose', () => {
      Executed._notify({ success: true, action: 'back' });
      dispatch({ type: 'back' });
    });
  }
}
