import { error } from './log.ts';

/** Calls a callback, if there is one. Its failure is logged and keeps nothing behind it from being done. */
export function callSafely<Arguments extends unknown[]>(
  callback: ((...args: Arguments) => void) | null | undefined,
  ...args: Arguments
): void {
  try {
    callback?.(...args);
  } catch (failure) {
    error(failure);
  }
}
