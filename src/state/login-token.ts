/** The token that lets the next login happen without asking the user. It is kept in the device's protected storage. */
import { protectedStorage } from '../platform/shell/protected-storage.ts';

const KEY = '_qel_token';

export const loginToken = {
  /** Null when there is none. */
  read: () => protectedStorage.get(KEY),
  keep: (token: string) => protectedStorage.set(KEY, token),
  /** The next start asks for login and password again. */
  forget: () => protectedStorage.remove(KEY),
};
