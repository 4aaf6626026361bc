import { confirmNatively } from '../platform/shell/dialogs.ts';

/** Whether the user has entered something into a form of a panel that is not saved yet. */
export interface Entries {
  hasAny: boolean;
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
  entries: readonly Entries[],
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
