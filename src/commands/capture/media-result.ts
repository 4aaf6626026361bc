import { error } from '../../foundation/util/log.ts';

/** What the commands for photos and recordings report. */
export interface MediaResult {
  /** Where the photo or recording lies on the device, or its whole content as a data address. Empty when there is none. */
  value: string;
}

/** Parameters are configured as texts. */
export function wholeNumberOr(otherwise: number, text: unknown): number {
  return /^\s*[+-]?\d+\s*$/.test(String(text)) ? Number(text) : otherwise;
}

/** Callers hand over what they have, such as a record set. One that fails doesn't keep the others from the result. */
export function callIfGiven(callback: unknown, value: unknown): void {
  if (typeof callback !== 'function') return;
  try {
    callback(value);
  } catch (failure) {
    error(failure);
  }
}
