/**
 * The phone shell around the page. Its plugins are looked up on the page's global object at the moment of use, since
 * they exist only after the device-ready event, and in a browser not at all.
 */

const SHELL_NAMES = ['cordova', 'Cordova', 'PhoneGap', 'phonegap', 'Capacitor'];

/** Whether the page runs inside the phone shell, whatever the device. */
export function isShellPresent(): boolean {
  return SHELL_NAMES.some((name) => findPlugin(name));
}

let ready: Promise<void> | undefined;

/** Resolves when the shell's plugins can be used; in a browser at once. */
export function whenDeviceReady(): Promise<void> {
  if (!isShellPresent()) return Promise.resolve();
  ready ??= new Promise((resolve) =>
    document.addEventListener('deviceready', () => resolve(), { once: true }),
  );
  return ready;
}

/** The plugin object at that dotted place on the page's global object, else undefined. */
export function findPlugin(path: string): any {
  return path.split('.').reduce((value: any, step) => {
    const found = value?.[step];
    return isPartOfPage(found) ? undefined : found;
  }, globalThis);
}

/** Browsers offer elements under their ids as if they were global objects, and anybody's card may have ids. */
function isPartOfPage(value: unknown): boolean {
  return value instanceof Node || value instanceof HTMLCollection || (value as Window)?.window === value;
}

/** Neither the shell nor the browser offers what was asked for. */
export class MissingAbilityError extends Error {
  constructor(ability: string) {
    super(`This device offers no ${ability}.`);
    this.name = 'MissingAbilityError';
  }
}
