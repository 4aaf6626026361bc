import { confirmNatively } from '../platform/shell/dialogs.ts';

/** What was entered into several panels that follow each other, and would be lost with the one on show. */
export interface SharedAnswers {
  hasAny: boolean;
  /** What the panels are about, for the question on leaving. */
  title?: string;
}

/** Whether the user has entered something into a form of a panel that is not saved yet. */
export interface Entries {
  hasAny: boolean;
  /** Where the panel's owner keeps count. */
  shared?: SharedAnswers;
  /** A hidden panel keeps what was entered until it is shown again. */
  isHidden: boolean;
  /** The key of the panel's record in the store. */
  panelKey?: string;
}

/** Of the panels that have been shown and are still there, the one that was shown last at the end. */
export const openEntries: Entries[] = [];

const DISCARD = 2;

/** Goes on at once where nothing would be lost, else only when the user says so. */
export function askBeforeDiscarding(
  entries: readonly { hasAny: boolean }[],
  goOn: () => void,
  { when = 'you close this', onKeep }: { when?: string; onKeep?: () => void } = {},
): void {
  if (!entries.some(({ hasAny }) => hasAny)) {
    goOn();
    return;
  }
  confirmNatively(
    `What you entered has not been saved. It will be lost when ${when}.`,
    (button) => {
      if (button === DISCARD) goOn();
      else onKeep?.();
    },
    'Discard your entries?',
    ['Keep editing', 'Discard'],
  );
}

/** For who ends the page: whether nothing is open that would be lost, or the user lets it go. */
export const mayLeaveForms = (): Promise<boolean> =>
  new Promise((resolve) =>
    askBeforeDiscarding([...openEntries], () => resolve(true), {
      when: 'you log out',
      onKeep: () => resolve(false),
    }),
  );
