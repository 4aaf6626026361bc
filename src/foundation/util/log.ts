/**
 * The central log. Everything that fails without stopping the user's work is reported here: to the console, and
 * to the application logger once an object registry with one is known.
 *
 * The registry is handed over by `initLog` and not imported, so that this module stands below everything else
 * and loads in a worker too.
 */

/** What the log needs of an object registry. */
interface LoggerSource {
  getObjectByName(name: string): any;
}

type LogFunction = (message?: unknown) => void;

let applicationObjects: LoggerSource | null | undefined;

/** Names the object registry in which the application logger ("appLogger") is looked up for every message. */
export function initLog(source: LoggerSource | null | undefined): void {
  applicationObjects = source;
}

function isError(value: unknown): value is Error {
  return value instanceof Error || Object.prototype.toString.call(value) === '[object Error]';
}

/** Where the failure happened, what it is, and the way to it. */
function describeError(failure: Error & { line?: unknown }): string {
  const place = failure.line == null ? '' : `${failure.line}: `;
  return `${place}${failure.name}: ${failure.message} : ${failure.stack ?? ''}`;
}

/** Any value as a text, also one that has none of its own, as a bare object. */
export function textOf(message: unknown): string {
  try {
    return String(message);
  } catch {
    return Object.prototype.toString.call(message);
  }
}

function forward(operation: 'Error' | 'Debug' | 'Warn', text: string): void {
  try {
    applicationObjects?.getObjectByName('appLogger')?.[operation]?.(`Console: ${text}`);
  } catch (failure) {
    console.error(failure);
  }
}

/** Logs a failure; an exception with its place, name, message and stack. */
export const error: LogFunction = (message) => {
  if (typeof console === 'undefined') return;
  const text = isError(message) ? describeError(message) : textOf(message);
  forward('Error', text);
  console.error(isError(message) ? text : message);
};

/** Logs something that is worth a look but did no harm. */
export const warn: LogFunction = (message) => {
  if (typeof console === 'undefined') return;
  forward('Warn', textOf(message));
  console.warn(message);
};

/** Logs what only a developer wants to know. `debug.init` is the published name of `initLog`. */
export const debug: LogFunction & { init: typeof initLog } = Object.assign(
  (message?: unknown) => {
    if (typeof console === 'undefined') return;
    forward('Debug', textOf(message));
    console.debug(message);
  },
  { init: initLog },
);
