import { confirmNatively } from '../platform/shell/dialogs.ts';

/** What was entered into several panels that follow each other, and would be lost with the one on show. */
export interface SharedAnswers {
  hasAny: boolean;
  /** What the panels are about, for the question on leaving. */
  title?: string;
  /** What waits behind them: it is there again when they are closed, but lost with the page. */
  behind?: SharedAnswers;
}

/** The answers with all that waits behind them. */
const withThoseBehind = (answers: SharedAnswers): SharedAnswers[] =>
  answers.behind ? [answers, ...withThoseBehind(answers.behind)] : [answers];

/** Whether the user has entered something into a form of a panel that is not saved yet. */
export interface Entries extends SharedAnswers {
  /** Where the panel's owner keeps count. */
  shared?: SharedAnswers;
  /** A hidden panel keeps what was entered until it is shown again. */
  isHidden: boolean;
  /** Id of the panel in the page. */
  panelId?: string;
  /** The key of the panel's record in the store. */
  panelKey?: string;
}

/** Of the panels that have been shown and are still there, the one that was shown last at the end. */
export const openEntries: Entries[] = [];

const LEAVE = 1;

/** Goes on at once where nothing would be lost, else only when the user says so. */
export function askBeforeDiscarding(
  entries: readonly SharedAnswers[],
  goOn: () => void,
  { when, onKeep }: { when?: string; onKeep?: () => void } = {},
): void {
  const open = entries.filter(({ hasAny }) => hasAny);
  if (open.length === 0) {
    goOn();
    return;
  }
  const [{ title }] = open;
  confirmNatively(
    `What you entered so far will be gone${when ? ` when ${when}` : ''}.`,
    (button) => {
      if (button === LEAVE) goOn();
      else onKeep?.();
    },
    // Some panels have a question for a title.
    title && !title.endsWith('?') ? `Leave “${title}”?` : 'Leave without saving?',
    ['Leave', 'Go on'],
    true,
  );
}

/** For who ends the page: whether nothing is open that would be lost, or the user lets it go. */
export const mayLeaveForms = (when = 'you log out'): Promise<boolean> =>
  new Promise((resolve) =>
    askBeforeDiscarding(openEntries.flatMap(withThoseBehind), () => resolve(true), {
      when,
      onKeep: () => resolve(false),
    }),
  );
