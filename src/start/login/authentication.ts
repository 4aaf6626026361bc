import { isRefusal } from '../../foundation/connection/types.ts';
import { Connections, remoteConnectionWithId } from '../../foundation/registries/connections.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { getDeviceId } from '../../platform/shell/device.ts';
import { alertNatively } from '../../platform/shell/dialogs.ts';
import { type InAppBrowser, openInAppBrowser } from '../../platform/shell/windows.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { loginToken } from '../../state/login-token.ts';
import { mayLeaveForms } from '../../state/open-entries.ts';
import { isGateway, isOutOfOrder, isServiceItself, START_PATIENCE } from '../reach.ts';
import { settings } from '../settings.ts';

/** Gets the key with which a session is started. */
export type KeyCallback = (sessionKey: string) => void;

/** How a login ends. Nobody has refused one that got no answer: it is worth another try. */
export type LoginEnd = 'answered' | 'refused' | 'no answer';

/** Also hears what a phone tells of the failure. */
type FailureCallback = (end: Exclude<LoginEnd, 'answered'>, message?: string) => void;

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

/** Milliseconds that a phone has for closing one page before it opens the next. */
const REOPENING_PAUSE = 500;

/** Milliseconds after which a page counts as closed: an iPhone doesn't tell the end of one that was never shown. */
const SILENT_END = 3000;

export function tellLoginFailed(message?: string): void {
  if (message) alertNatively(message);
  showToast('Login fails.Please try later.', { header: 'Login' });
}

const tellFailure: FailureCallback = (_end, message) => tellLoginFailed(message);

/** What it means that a question of the login has failed. Only the service itself can refuse, and one that is out of order hasn't. */
export async function endOfQuestion(failure: unknown): Promise<'refused' | 'no answer'> {
  return isRefusal(failure) && (await isServiceItself()) ? 'refused' : 'no answer';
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

/** The service's login page. With a token that it still accepts, it asks for nothing and leads back at once. */
function loginAddress(loginUrl: string, returnAddress: string, token: string | null): string {
  const query = [
    `DEVICEID=${encodeURIComponent(getDeviceId())}`,
    `rurl=${encodeURIComponent(returnAddress)}`,
    ...(token ? [`TOKEN=${encodeURIComponent(token)}`] : []),
  ];
  return loginUrl + query.join('&');
}

/** Logs the user in to the data service. Exactly one of the two callbacks comes, once. Without the second, the user is told. */
export class Authentication {
  /** On a phone: through the service's login page, which stays out of sight while a kept token is enough. */
  static async mobileAuthenticate(
    connectionId: string,
    authCompleteCallback: KeyCallback,
    options: LoginOptions = {},
    onFailed = tellFailure,
  ): Promise<void> {
    if (typeof authCompleteCallback !== 'function') {
      logError('Invalid Authentication Callback');
      return;
    }
    const loginUrl = options.loginUrl ?? settings.loginAddress;
    const dummyUrl = options.dummyUrl ?? settings.loginReturnAddress;
    const token = await readStoredToken();

    let isOver = false;
    let page: InAppBrowser;
    const fail: FailureCallback = (end, message) => {
      if (isOver) return;
      isOver = true;
      // Without a toolbar the user has no way out of it.
      page.close();
      onFailed(end, message);
    };
    const takeAnswer = (address: string) => {
      const answer = readAnswer(address);
      if (!answer) {
        fail('refused', address);
        return;
      }
      const newToken = answer.get('token');
      if (newToken) loginToken.keep(newToken).catch(logError);
      const sessionKey = answer.get('sik');
      if (!sessionKey || !Connections[connectionId]) {
        fail('refused', 'Missing session key');
        return;
      }
      isOver = true;
      setTimeout(() => page.close(), options.closingDelay ?? CLOSING_DELAY);
      authCompleteCallback(sessionKey);
    };

    /** Out of sight, a gateway's page looks like one that wants a password. Only the second in a row is shown. */
    const open = (mayBeShown: boolean) => {
      let isShown = !token;
      let isLeft = false;
      // Nobody sees that a page out of sight doesn't come.
      const patience = token ? setTimeout(() => fail('no answer'), START_PATIENCE) : undefined;

      /** The token was not enough, and the user has to see what a page of the service's own asks. */
      const show = async () => {
        // Without the token: it would be spent.
        const faults = await Promise.all([isGateway(), isOutOfOrder(loginAddress(loginUrl, dummyUrl, null))]);
        if (faults.includes(true)) fail('no answer');
        if (isOver || isShown) return;
        isShown = own.show();
        if (!isShown) fail('no answer');
      };
      /** Phones may tell the end of a page late, or twice. */
      const openNext = () => {
        if (!isOver && page === own) open(true);
      };
      const own = openInAppBrowser(loginAddress(loginUrl, dummyUrl, token), {
        isHidden: Boolean(token),
        onLoaded(address) {
          if (isOver) return;
          clearTimeout(patience);
          // A service that has moved leads on from the return address.
          if (address.startsWith(dummyUrl) || /\?&(.*&)?sik=/i.test(address)) {
            try {
              takeAnswer(address);
            } catch (failure) {
              logError(failure);
              fail('refused');
            }
          } else if (mayBeShown) show();
          // An iPhone goes on with a page out of sight that is closed.
          else if (!isLeft) {
            isLeft = true;
            setTimeout(openNext, SILENT_END);
            own.close();
          }
        },
        onFailed(failure) {
          if (isOver || isLeft) return;
          logError(`Login page ${loginUrl}: ${failure.message}`);
          fail('no answer', `load error: ${failure.message}`);
        },
        onClosed() {
          if (isLeft) setTimeout(openNext, REOPENING_PAUSE);
          else fail('refused');
        },
      });
      page = own;
    };
    open(!token);
  }

  /**
   * In a browser: through the service's login page too. Where that lies on another host, it takes the place of this page and
   * leads back to it.
   */
  static async browserAuthenticate(
    connectionId: string,
    authCompleteCallback: KeyCallback,
    onFailed = tellFailure,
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
      onFailed('refused');
      return;
    }
    const mark = crypto.randomUUID();
    sessionStorage.setItem(RETURN_MARK, mark);
    const token = await readStoredToken();
    const returnAddress = `${location.origin}${location.pathname}?return=${mark}`;
    goTo(loginAddress(loginUrl, returnAddress, token));
  }

  /**
   * In a browser, for development: asks the service for a key for the account and login that the page's own address names.
   * Whoever can write that address chooses the user, so that a built product comes without it.
   */
  static desktopAuthenticate(
    connectionId: string,
    authCompleteCallback: KeyCallback,
    onFailed = tellFailure,
  ): void {
    const connection = remoteConnectionWithId(connectionId);
    if (!connection) {
      logError('Remote connection is not ready.');
      onFailed('refused');
      return;
    }
    const own = new Map(readPairs(location.search.slice(1)));
    const fail = (failure?: unknown) => {
      logError('Server Error');
      endOfQuestion(failure).then(onFailed);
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
