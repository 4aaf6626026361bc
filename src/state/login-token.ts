/** The token that lets the next login happen without asking the user. It is kept in the device's protected storage. */
import { keepText, pageStorage } from '../foundation/util/page-storage.ts';
import { protectedStorage } from '../platform/shell/protected-storage.ts';

const KEY = '_qel_token';
const ASKS = 'asksForLogin';

export const loginToken = {
  /** Null when there is none. */
  read: () => protectedStorage.get(KEY),
  keep(token: string): Promise<void> {
    pageStorage()?.removeItem(ASKS);
    return protectedStorage.set(KEY, token);
  },
  /** The next start asks for login and password again. */
  forget: () => protectedStorage.remove(KEY),
  /** Whoever logs out wants to see the login page next, also where the page's address would do. */
  askNextTime: () => keepText(ASKS, 'yes'),
  isAsked: () => pageStorage()?.getItem(ASKS) === 'yes',
};
