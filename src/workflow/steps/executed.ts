import { QelEvent } from '../../foundation/events/event.ts';

/** What happened to the running workflow; told before its data change. */
export interface StepNotice {
  success: boolean;
  /** "cancel" when the user has closed a workflow that is nested in another. */
  action: 'next' | 'back' | 'consecutive' | 'finish' | 'cancel';
  /** The parent's element that the workflow is nested in. */
  subprocessId?: string;
  /** At the end: what the process gives to whoever started it. */
  export?: Record<string, unknown>;
}

/** Every step of every workflow. */
export const Executed = new QelEvent<StepNotice>();
