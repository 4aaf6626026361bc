import { OFFLINE_MESSAGE } from '../../foundation/connection/types.ts';

/**
 * What the error callback of a saved edit hears while the edit waits: it goes out by itself, so nobody should save it a
 * second time. Its message is that of all offline errors.
 */
export class EditWaits extends Error {
  /** With `isSafe` false the edit is lost when the app is closed before it has been sent. */
  constructor(readonly isSafe: boolean) {
    super(OFFLINE_MESSAGE);
  }
}
