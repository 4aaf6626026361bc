/*
 * Gathers a few facts about the running app into a definition list and shows them in a dialog with
 * a single OK button. The facts are read anew at each opening, so the line on edits tells how
 * things stood at that moment and doesn't follow while the dialog is open.
 */
import './about-window.css';
import { countEdits, findLogin } from '../../edits/queue/waiting-edits.ts';
import { Qel } from '../../foundation/names/names.ts';
import { getBuildInformation } from '../../platform/shell/device.ts';
import { openDialog } from '../../platform/widgets/dialog.ts';
import { currentUser, remoteConnectionOf } from '../../state/application-context.ts';

function editsText(): string {
  const { waiting, setAside } = countEdits(currentUser());
  if (waiting + setAside === 0) return 'All saved';
  // A count of 0 leaves a 0 in the list, which the filter drops. With 2 waiting, 1 set aside and
  // no login found missing, this gives "2 waiting to be sent, 1 not accepted".
  return [
    waiting && `${waiting} waiting ${findLogin() ? 'for a login' : 'to be sent'}`,
    setAside && `${setAside} not accepted`,
  ]
    .filter(Boolean)
    .join(', ');
}

/** What the app is, who works with it, and whether everything is saved. */
export function showAbout(): void {
  const { appName, applicationObjects } = Qel.CommandContext;
  const { account, login } = remoteConnectionOf(applicationObjects);
  const facts = {
    Version: getBuildInformation()?.version ?? 'In the browser',
    Account: account,
    Login: login,
    Edits: editsText(),
  };
  const list = document.createElement('dl');
  list.className = 'about-facts';
  for (const [name, value] of Object.entries(facts)) {
    const title = document.createElement('dt');
    title.textContent = name;
    const text = document.createElement('dd');
    // An empty account or login shows as a dash, so that no name stands without a value.
    text.textContent = value || '–';
    list.append(title, text);
  }
  // The page is named as the user knows the app.
  openDialog({ title: document.title || appName, content: list, buttons: [{ label: 'OK', isMain: true }] });
}
