import { afterTap } from './after-tap.ts';
import { openDialog } from './dialog.ts';

/** Shows a message that keeps the rest of the page out of reach until it is closed. */
export function showAlert(message: string, options: { title?: string; button?: string } = {}): Promise<void> {
  return showConfirm(message, { title: options.title, buttons: [options.button ?? 'OK'] }).then(() => {});
}

/**
 * Asks a question; gives the number of the pressed button, from 1, or 0 when it was closed without one. The first button is the
 * main one or, on request, the one that destroys something. It may come unasked, and then lets the tap under way reach what it was
 * meant for.
 */
export function showConfirm(
  message: string,
  options: { title?: string; buttons?: string[]; isDanger?: boolean } = {},
): Promise<number> {
  return new Promise((resolve) => {
    let pressed = 0;
    afterTap(() =>
      openDialog({
        title: options.title,
        content: message,
        role: 'alertdialog',
        buttons: (options.buttons ?? ['OK', 'Cancel']).map((label, index) => ({
          label,
          isMain: index === 0 && !options.isDanger,
          isDanger: index === 0 && options.isDanger,
          hasFocus: index === (options.isDanger ? 1 : 0),
          onPress(dialog) {
            pressed = index + 1;
            dialog.close();
          },
        })),
        onClose: () => resolve(pressed),
      }),
    );
  });
}
