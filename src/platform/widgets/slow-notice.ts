import { showToast } from './toast.ts';

/** Milliseconds for which nobody wonders what became of a tap. */
const QUIET_TIME = 700;

/** Milliseconds; no notice stands for ever, whatever happens to what it tells of. */
const LONGEST_WAIT = 120_000;

/** Tells the user what is going on, unless it has ended before anybody would wonder: call what this gives when it ends. */
export function tellWhenSlow(text: string, header?: string): () => void {
  let remove = () => {};
  const timer = setTimeout(() => {
    remove = showToast(text, { header, duration: LONGEST_WAIT });
  }, QUIET_TIME);
  return () => {
    clearTimeout(timer);
    remove();
  };
}
