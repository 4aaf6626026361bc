import { findPlugin } from './runtime.ts';

/** A page of another site that the app opened inside itself, without address bar and toolbar. */
export interface InAppBrowser {
  /** False where another page has taken its place: nothing more will be heard of it. */
  show(): boolean;
  close(): void;
}

interface InAppBrowserOptions {
  /** Loads without showing anything, until `show`. */
  isHidden?: boolean;
  /** After each page that has finished loading, with its address. */
  onLoaded?(address: string): void;
  onFailed?(failure: { address: string; message: string }): void;
  /** Also when the user closed it. */
  onClosed?(): void;
}

/** Addresses come from records and files too, and none of them may run as a script of this page. */
function refuseScript(address: string): void {
  if (new URL(address, document.baseURI).protocol === 'javascript:') {
    throw new Error(`A script can't be opened as a page: ${address}`);
  }
}

/** What an iPhone says of a page whose place another one takes, as after a second tap on a button. That one comes all the same. */
const CANCELLED = -999;

/** The plugin has one page at a time. The next one takes its place, and whoever shows or closes the former one would mean that. */
let newest: unknown;

export function openInAppBrowser(address: string, options: InAppBrowserOptions = {}): InAppBrowser {
  refuseScript(address);
  const plugin = findPlugin('cordova.InAppBrowser');
  if (!plugin) return openFrame(address, options);

  const features = `location=no,toolbar=no,hidden=${options.isHidden ? 'yes' : 'no'}`;
  const browser = plugin.open(address, '_blank', features);
  newest = browser;
  browser.addEventListener('loadstop', (event: any) => options.onLoaded?.(event.url));
  browser.addEventListener('loaderror', (event: any) => {
    if (event.code !== CANCELLED) options.onFailed?.({ address: event.url, message: event.message ?? '' });
  });
  browser.addEventListener('exit', () => options.onClosed?.());
  return {
    show() {
      if (newest !== browser) return false;
      browser.show();
      return true;
    },
    close: () => newest === browser && browser.close(),
  };
}

/** With which HTTP status the page of a window has come; 0 where the browser doesn't tell. */
function statusOf({ performance }: Window): number {
  const [visit] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  return visit?.responseStatus ?? 0;
}

/** In a browser a frame over the whole page. It can follow only pages of the app's own host. */
function openFrame(address: string, options: InAppBrowserOptions): InAppBrowser {
  const frame = document.createElement('iframe');
  frame.hidden = options.isHidden === true;
  frame.style.cssText =
    'position:fixed;inset:0;width:100%;height:100%;border:0;background:#fff;z-index:2147483000';
  frame.addEventListener('load', () => {
    let loaded: string | undefined;
    let status = 0;
    try {
      loaded = frame.contentWindow?.location.href;
      status = statusOf(frame.contentWindow!);
    } catch {
      // A page of another host does not tell its address.
    }
    if (loaded === 'about:blank') return;
    if (status >= 500) {
      options.onFailed?.({ address, message: `The server is out of order (${status}).` });
      return;
    }
    if (loaded) {
      options.onLoaded?.(loaded);
      return;
    }
    // What stands in place of a page that did not come can't be read either.
    const isOwnHost = new URL(address, location.href).origin === location.origin;
    const message = isOwnHost
      ? 'There is no answer. Check the connection and try again.'
      : 'A browser does not let the app follow pages of another host.';
    options.onFailed?.({ address, message });
  });
  frame.src = address;
  document.body.append(frame);
  return {
    show() {
      frame.hidden = false;
      return true;
    },
    close() {
      if (!frame.isConnected) return;
      frame.remove();
      options.onClosed?.();
    },
  };
}

/** Targets in place of which no new window opens. */
const OWN_WINDOW = /^_(?:self|parent|top)$/i;

/**
 * Opens a window, whose page can't lead this one elsewhere. Inside the shell the target "_blank" is the in-app browser,
 * "_self" the app's own web view and "_system" the phone's browser.
 */
export function openWindow(address: string, target = '_blank', features = ''): void {
  refuseScript(address);
  const plugin = findPlugin('cordova.InAppBrowser');
  if (plugin) {
    const page = plugin.open(address, target, features);
    if (target !== '_system') newest = page;
  } else if (OWN_WINDOW.test(target)) window.open(address, target, features);
  else
    window.open(
      address,
      target === '_system' ? '_blank' : target,
      features ? `${features},noopener` : 'noopener',
    );
}

/** Opens a link outside the app: in the phone's browser, its store, its mail program. */
export function openOutside(address: string): void {
  const isPage = /^https?:$/.test(new URL(address, document.baseURI).protocol);
  if (findPlugin('cordova.InAppBrowser')) openWindow(address, '_system');
  else if (isPage) openWindow(address, '_system');
  // A browser hands it on to the other app, and stays on this page. A window for it would stay empty.
  else openWindow(address, '_self');
}

/** Has every link of the page open outside the app, whoever wrote it. Those within the page stay. */
export function openLinksOutside(): void {
  document.addEventListener('click', (event) => {
    const link = event.target instanceof Element ? event.target.closest('a, area') : null;
    const address = link?.getAttribute('href') ?? link?.getAttribute('xlink:href');
    if (event.defaultPrevented || !address || address.startsWith('#') || link?.hasAttribute('download'))
      return;
    event.preventDefault();
    openOutside(new URL(address, document.baseURI).href);
  });
}
