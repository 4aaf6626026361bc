import { areDatabasesTaken, whenDatabasesAreFree } from '../../platform/database/other-window.ts';
import { showToast } from '../../platform/widgets/toast.ts';

const HEADER = 'Second window';

/** Milliseconds that the user has to read how this window can take over. */
const LONG = 30_000;

/** For a window without the device's data: tells the user what that means, and when loading the page again would bring them. */
export async function tellSecondWindow(): Promise<void> {
  // Some browsers have no room for data at all.
  if (!(await areDatabasesTaken())) return;
  showToast('Another window has the data of this device. This one only works with a connection.', {
    header: HEADER,
  });
  await whenDatabasesAreFree();
  showToast('The other window is closed. Load this page again, and it works without a connection too.', {
    header: HEADER,
    duration: LONG,
  });
}
