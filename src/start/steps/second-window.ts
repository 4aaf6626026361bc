import { areDatabasesTaken, whenDatabasesAreFree } from '../../platform/database/other-window.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { mayLeaveForms } from '../../state/open-entries.ts';

const HEADER = 'Second window';

/** Milliseconds that the user has to read how this window can take over. */
const LONG = 30_000;

/** For a window without the device's data: tells the user what that means, and lets it take over when another one that has it is closed. */
export async function tellSecondWindow(): Promise<void> {
  if (!(await areDatabasesTaken())) {
    showToast(
      'Your data can’t be kept on this device, so the app only works with a connection. If the device is full, free some space and start the app again.',
      { header: 'No room for your data', duration: LONG },
    );
    return;
  }
  showToast('Another window has the data of this device. This one only works with a connection.', {
    header: HEADER,
  });
  await whenDatabasesAreFree();
  showToast('The other window is closed. Touch here, and this one gets the data of this device.', {
    header: HEADER,
    duration: LONG,
    onTouch: async () => {
      if (await mayLeaveForms('the page is loaded again')) location.reload();
    },
  });
}
