/**
 * Shows a modal dialog over the whole page with a title, perhaps a picture, and one button per
 * answer. Each button, and the browser's own cancel, ends in finish, which removes the dialog and
 * resolves the promise, so the caller gets the answer's text or undefined.
 */
const STYLE = `position:fixed;inset:0;width:100%;height:100%;max-width:none;max-height:none;margin:0;padding:24px;border:0;
  box-sizing:border-box;background:#111;color:#fff;font:18px system-ui,sans-serif`;

/** Covers the app, as another app of the phone does, and gives the answer; nothing when the user goes back. */
export function askUser(title: string, answers: string[], picture?: Blob): Promise<string | undefined> {
  const screen = document.createElement('dialog');
  screen.style.cssText = STYLE;
  const heading = document.createElement('h1');
  heading.textContent = title;
  screen.append(heading);
  if (picture) {
    const image = new Image();
    image.src = URL.createObjectURL(picture);
    image.alt = '';
    image.style.cssText = 'display:block;width:100%;max-height:50vh;object-fit:contain';
    screen.append(image);
  }
  return new Promise((resolve) => {
    const finish = (answer?: string) => {
      screen.remove();
      resolve(answer);
    };
    // The undefined at the end becomes the Back button, which resolves with nothing.
    for (const answer of [...answers, undefined]) {
      const button = document.createElement('button');
      button.type = 'button';
      button.textContent = answer ?? 'Back';
      button.style.cssText = 'display:block;width:100%;margin-top:12px;padding:16px;font:inherit;color:#111';
      button.addEventListener('click', () => finish(answer));
      screen.append(button);
    }
    screen.addEventListener('cancel', () => finish());
    // showModal throws for a dialog that isn't in the document, so it is appended first.
    document.body.append(screen);
    screen.showModal();
  });
}
