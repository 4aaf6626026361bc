import { showToast } from '../../platform/widgets/toast.ts';

/** Milliseconds for which nobody wonders what became of a tap. */
const QUIET_TIME = 700;

/** Tells the user what is going on, unless it has ended before anybody would wonder: call what this gives when it ends. */
export function tellWhenSlow(text: string): () => void {
  const timer = setTimeout(() => showToast(text), QUIET_TIME);
  return () => clearTimeout(timer);
}
