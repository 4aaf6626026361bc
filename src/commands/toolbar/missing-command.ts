import { showToast } from '../../platform/widgets/toast.ts';

/** For a tap on what can't be made into a command. */
export function tellMissingCommand(label?: string | null): void {
  showToast(`${label || 'This'} is not available in this version of the app.`);
}
