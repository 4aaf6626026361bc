import { isThisMachine } from '../callers.ts';
import { ACCOUNT } from '../county/names.ts';
import { Failure } from '../failure.ts';
import { type Answer, type Page, type ServiceRequest, success } from '../request.ts';
import { encodeXml } from '../xml.ts';

/** Every sample user logs in with this word. */
const PASSWORD = 'field';

const loginNamed = (name: string | undefined) =>
  Object.keys(ACCOUNT.users).find((login) => login === name?.trim().toLowerCase());

function newKey({ world }: ServiceRequest, login: string, account = ACCOUNT.name): string {
  const key = world.newId();
  world.keys.set(key, { account, login });
  return key;
}

/** The sample's account, or one of whoever tries the service out: a folder that has a folder "Public". */
const accountNamed = ({ world }: ServiceRequest, name = ACCOUNT.name) =>
  world.files
    .all()
    .map(({ folder }) => folder.split('.'))
    .find(([account, inside]) => inside === 'Public' && account.toLowerCase() === name.toLowerCase())?.[0];

/** A session key for a desktop browser. Without account and login the sample user's own. */
export const getSessionKey: Page = (request) => {
  const login = loginNamed(request.get('login') ?? ACCOUNT.login);
  const account = accountNamed(request, request.get('account'));
  if (!login || !account || request.world.lockedOut.has(login)) throw new Failure('Unknown account or login');
  return success({ Success: { message: newKey(request, login, account) } });
};

export const initSession: Page = (request) => {
  const key = request.need('sik', 'sessionKey', 'key');
  const user = request.world.keys.get(key);
  if (!user) throw new Failure('The session key is not valid', 'INVALID_SESSION_KEY');
  // A key starts one session.
  request.world.keys.delete(key);
  const session = request.world.startSession(user.login, user.account);
  return success({
    UserId: session.userId,
    SessionId: session.sessionId,
    Candy: session.token,
    Login: session.login,
    Group: ACCOUNT.group,
    Account: session.account,
    AccountSettings: [
      { Name: 'KNOWN_FOLDER_ACCOUNT_FOLDER', Property: 'App.Vantu' },
      { Name: 'KNOWN_FOLDER_GROUP_FOLDER', Property: `${session.account}.${ACCOUNT.group}` },
    ],
    Domains: [request.address],
  });
};

/** Where a login may lead back to: pages of this machine, since the address carries a session key. */
function returnAddress(text: string, own: string): string | null {
  try {
    const address = new URL(text, own);
    return isThisMachine(address.hostname) || address.host === new URL(own).host ? address.href : null;
  } catch {
    return null;
  }
}

/**
 * The page on which a phone logs in: by hand, or with the token of an earlier login without showing anything. Either
 * way it ends at the return address with a session key and a new token.
 */
export const login: Page = (request) => {
  const wanted = request.get('rurl') ?? `${request.address}login-successful.html`;
  const target = returnAddress(wanted, request.address);
  if (!target) throw new Failure('The return address must be on this machine');
  const token = request.get('token');
  const known = token ? request.world.loginTokens.get(token) : undefined;
  const name = known ?? (request.get('password') === PASSWORD ? loginNamed(request.get('login')) : undefined);
  if (!name || request.world.lockedOut.has(name))
    return loginForm(request, wanted, request.get('login') !== undefined);
  const newToken = request.world.newId();
  request.world.loginTokens.set(newToken, name);
  const answer = `sik=${encodeURIComponent(newKey(request, name))}&token=${encodeURIComponent(newToken)}`;
  return { type: 'text/plain', body: '', status: 302, headers: { Location: `${target}?&${answer}` } };
};

const page = (title: string, content: string): Answer => ({
  type: 'text/html; charset=utf-8',
  body: `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${title}</title>
<style>
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; font: 17px/1.5 system-ui, sans-serif;
    color: #20302a; background: linear-gradient(#dfeee3, #f7f5ec); }
  main { width: min(22rem, calc(100vw - 3rem)); padding: 2rem 0; }
  h1 { margin: 0 0 .25rem; font-size: 1.6rem; }
  p { margin: 0 0 1.5rem; color: #4c5f56; }
  label { display: block; margin-bottom: 1rem; font-weight: 600; }
  input { display: block; box-sizing: border-box; width: 100%; margin-top: .3rem; padding: .8rem; font: inherit;
    border: 1px solid #9db3a7; border-radius: .5rem; background: #fff; }
  button { width: 100%; padding: .9rem; font: inherit; font-weight: 600; color: #fff; background: #1d6b4a; border: 0;
    border-radius: .5rem; }
  .refused { color: #a02c1c; }
</style>
<main>${content}</main>
</html>`,
});

function loginForm(request: ServiceRequest, target: string, isRefused: boolean): Answer {
  const hint = isRefused
    ? '<p class="refused" role="alert">Login or password is wrong. Please try again.</p>'
    : `<p>The sample account: the password of every user is “${PASSWORD}”.</p>`;
  return page(
    'Log in',
    `<h1>${ACCOUNT.name} land records</h1>${hint}
    <form method="post" action="${encodeXml(`${request.address}login.aspx`)}">
      <input type="hidden" name="rurl" value="${encodeXml(target)}">
      <label>Login <input name="login" value="${ACCOUNT.login}" autocomplete="username" autocapitalize="none" required></label>
      <label>Password <input name="password" type="password" value="${PASSWORD}" autocomplete="current-password" required></label>
      <button>Log in</button>
    </form>`,
  );
}

/** Leads to the app's page, with the login that it asks a session for. */
export const openApp: Page = (request) => {
  const user = encodeURIComponent(loginNamed(request.get('login')) ?? ACCOUNT.login);
  return { type: 'text/plain', body: '', status: 302, headers: { Location: `/?login=${user}` } };
};

export const loggedIn: Page = () =>
  page('Logged in', '<h1>You are logged in</h1><p>This page can be closed.</p>');
