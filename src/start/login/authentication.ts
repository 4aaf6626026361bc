import { Connections, remoteConnectionWithId } from '../../foundation/registries/connections.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { getDeviceId } from '../../platform/shell/device.ts';
import { alertNatively } from '../../platform/shell/dialogs.ts';
import { openInAppBrowser } from '../../platform/shell/windows.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { loginToken } from '../../state/login-token.ts';
import { mayLeaveForms } from '../../state/open-entries.ts';
import { START_PATIENCE } from '../reach.ts';
import { settings } from '../settings.ts';

/** Gets the key with which a session is started. */
export type KeyCallback = (sessionKey: string) => void;

export interface LoginOptions {
  /** The login page, with "?" at its end. */
  loginUrl?: string;
  /** Where the login page leads back to. */
  dummyUrl?: string;
  /** Milliseconds until the login page is closed after it has done its work. */
  closingDelay?: number;
}

interface BrowserOptions {
  loginUrl?: string;
  /** Leaves the page. */
  goTo?: (address: string) => void;
}

/** Milliseconds. */
const CLOSING_DELAY = 5000;

export function tellLoginFailed(): void {
  showToast('Login fails.Please try later.', { header: 'Login' });
}

/** Name and value pairs joined by "&", as they stand. */
function readPairs(query: string): [name: string, value: string][] {
  return query.split('&').map((pair) => {
    const [name, ...value] = pair.split('=');
    return [name, value.join('=')];
  });
}

/** What the login page leaves behind the return address; undefined when that is missing. */
function readAnswer(address: string): Map<string, string> | undefined {
  const start = address.indexOf('?&');
  if (start < 0) return undefined;
  const pairs = readPairs(address.slice(start + 2));
  return new Map(pairs.map(([name, value]) => [name.toLowerCase(), decodeURIComponent(value)]));
}

/** Where the session storage keeps what the address must say on which the login page leads back here. */
const RETURN_MARK = 'loginReturn';

/**
 * What the login page has left in this page's own address; undefined when it hasn't led here. A link from elsewhere can't
 * log anybody in: it doesn't know the mark.
 */
function takeReturnedAnswer(): Map<string, string> | undefined {
  const mark = sessionStorage.getItem(RETURN_MARK);
  sessionStorage.removeItem(RETURN_MARK);
  if (!mark || !location.search.startsWith(`?return=${mark}`)) return undefined;
  const answer = readAnswer(location.search) ?? new Map();
  history.replaceState(null, '', location.pathname);
  return answer;
}

async function readStoredToken(): Promise<string | null> {
  try {
    return await loginToken.read();
  } catch (failure) {
    logError(failure);
    return null;
  }
}

/** Logs the user in to the data service. Exactly one of the two callbacks comes, once. */
export class Authentication {
  /** On a phone: through the service's login page, which stays out of sight while a kept token is enough. */
  static async mobileAuthenticate(
    connectionId: string,
    authCompleteCallback: KeyCallback,
    options: LoginOptions = {},
    onFailed: () => void = () => {},
  ): Promise<void> {
    if (typeof authCompleteCallback !== 'function') {
      logError('Invalid Authentication Callback');
      return;
    }
    const loginUrl = options.loginUrl ?? settings.loginAddress;
    const dummyUrl = options.dummyUrl ?? settings.loginReturnAddress;
    const token = await readStoredToken();
    const query = [
      `DEVICEID=${encodeURIComponent(getDeviceId())}`,
      `rurl=${encodeURIComponent(dummyUrl)}`,
      ...(token ? [`TOKEN=${encodeURIComponent(token)}`] : []),
    ];

    let isOver = false;
    let patience: ReturnType<typeof setTimeout> | undefined;
    const fail = (message?: string) => {
      if (isOver) return;
      isOver = true;
      clearTimeout(patience);
      if (message) alertNatively(message);
      tellLoginFailed();
      // Without a toolbar the user has no way out of it.
      browser.close();
      onFailed();
    };
    const takeAnswer = (address: string) => {
      const answer = readAnswer(address);
      if (!answer) {
        fail(address);
        return;
      }
      const newToken = answer.get('token');
      if (newToken) loginToken.keep(newToken).catch(logError);
      const sessionKey = answer.get('sik');
      if (!sessionKey || !Connections[connectionId]) {
        fail('Missing session key');
        return;
      }
      isOver = true;
      setTimeout(() => browser.close(), options.closingDelay ?? CLOSING_DELAY);
      authCompleteCallback(sessionKey);
    };

    const browser = openInAppBrowser(loginUrl + query.join('&'), {
      isHidden: Boolean(token),
      onLoaded(address) {
        if (isOver) return;
        clearTimeout(patience);
        // A service that has moved leads on from the return address.
        const isBack = address.startsWith(dummyUrl) || /\?&(.*&)?sik=/i.test(address);
        if (!isBack) {
          // A page of the service's own: the token was not enough, and the user has to see what it asks.
          browser.show();
          return;
        }
        try {
          takeAnswer(address);
        } catch (failure) {
          logError(failure);
          fail();
        }
      },
      onFailed(failure) {
        if (isOver) return;
        logError(`Login page ${loginUrl}: ${failure.message}`);
        fail(`load error: ${failure.message}`);
      },
      onClosed: () => fail(),
    });
    // Nobody sees that a page out of sight doesn't come.
    if (token) patience = setTimeout(() => fail(), START_PATIENCE);
  }

  /**
   * In a browser: through the service's login page too. Where that lies on another host, it takes the place of this page and
   * leads back to it.
   */
  static async browserAuthenticate(
    connectionId: string,
    authCompleteCallback: KeyCallback,
    onFailed: () => void = () => {},
    { loginUrl = settings.loginAddress, goTo = (address) => location.assign(address) }: BrowserOptions = {},
  ): Promise<void> {
    if (new URL(loginUrl, document.baseURI).origin === location.origin) {
      return Authentication.mobileAuthenticate(
        connectionId,
        authCompleteCallback,
        { closingDelay: 0 },
        onFailed,
      );
    }
    const answer = takeReturnedAnswer();
    const newToken = answer?.get('token');
    if (newToken) await loginToken.keep(newToken).catch(logError);
    const sessionKey = answer?.get('sik');
    if (sessionKey) {
      authCompleteCallback(sessionKey);
      return;
    }
    // With the page goes what is entered in its forms.
    if (answer || !(await mayLeaveForms())) {
      tellLoginFailed();
      onFailed();
      return;
    }
    const mark = crypto.randomUUID();
    sessionStorage.setItem(RETURN_MARK, mark);
    const token = await readStoredToken();
    const returnAddress = `${location.origin}${location.pathname}?return=${mark}`;
    const query = [
      `DEVICEID=${encodeURIComponent(getDeviceId())}`,
      `rurl=${encodeURIComponent(returnAddress)}`,
      ...(token ? [`TOKEN=${encodeURIComponent(token)}`] : []),
    ];
    goTo(loginUrl + query.join('&'));
  }

  /**
   * In a browser, for development: asks the service for a key for the account and login that the page's own address names.
   * Whoever can write that address chooses the user, so that a built product comes without it.
   */
  static desktopAuthenticate(
    connectionId: string,
    authCompleteCallback: KeyCallback,
    onFailed: () => void = () => {},
    tell: () => void = tellLoginFailed,
  ): void {
    const connection = remoteConnectionWithId(connectionId);
    if (!connection) {
      logError('Remote connection is not ready.');
      onFailed();
      return;
    }
    const own = new Map(readPairs(location.search.slice(1)));
    const fail = () => {
      logError('Server Error');
      tell();
      onFailed();
    };
    connection.askAtOnce(
      `${settings.dataCentreAddress}admin/getsik.aspx`,
      { account: own.get('account'), login: own.get('login'), secret: false },
      (answer: any) => {
        const sessionKey = answer?.Response?.Success?.message;
        if (sessionKey) authCompleteCallback(sessionKey);
        else fail();
      },
      fail,
    );
  }

  /** Forgets the login, so that the next start asks for it. */
  static clearAuthentication(): Promise<void> {
    return loginToken.forget();
  }
}
