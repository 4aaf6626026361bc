import { showAlert, showConfirm } from '../widgets/alert.ts';
import { showToast } from '../widgets/toast.ts';
import { findPlugin } from './runtime.ts';

/** Shows a message with one button; calls back when it is closed, by whatever means. */
export function alertNatively(
  message: string,
  onClose: () => void = () => {},
  title = '',
  button = 'OK',
): void {
  const dialogs = findPlugin('navigator.notification');
  if (dialogs) dialogs.alert(message, onClose, title, button);
  else showAlert(message, { title, button }).then(onClose);
}

/**
 * Asks a question; calls back with the number of the pressed button, from 1, or 0 when it was closed otherwise. With `isDanger` the
 * first button destroys something.
 */
export function confirmNatively(
  message: string,
  onClose: (button: number) => void,
  title = '',
  buttons: string[] = ['OK', 'Cancel'],
  isDanger?: boolean,
): void {
  const dialogs = findPlugin('navigator.notification');
  if (dialogs) dialogs.confirm(message, onClose, title, buttons);
  else showConfirm(message, { title, buttons, isDanger }).then(onClose);
}

/** A short word to the user that needs no answer: the shell's alert where there is one, else a toast. */
export function tellUser(message: string, header: string): void {
  if (findPlugin('navigator.notification')) alertNatively(message, undefined, header);
  else showToast(message, { header });
}
