/** What a script reported when it failed; `thrown` is what it threw when that was no error object. */
export interface Failure {
  name?: string;
  message: string;
  stack?: string;
  isOfHost?: boolean;
  /** It was stopped because its time was over. */
  isOutOfTime?: boolean;
  thrown?: unknown;
  cause?: unknown;
}

/** A failure within a realm, which doesn't know the name of the script. */
export class RealmError extends Error {
  constructor(readonly failure: Failure) {
    super(failure.message);
  }
}

/** A script that can't be read, or that failed. */
export class ScriptError extends Error {
  override name = 'ScriptError';

  /**
   * @param scriptName says which script it was
   * @param reason the error's own message, without the name
   * @param cause what the script threw; the page's own error when one of the page's methods failed
   */
  constructor(
    readonly scriptName: string,
    readonly reason: string,
    cause?: unknown,
  ) {
    super(`Script "${scriptName}" failed: ${reason}`, { cause });
  }
}

/** Names the script that failed, for its caller. */
export function nameFailure(scriptName: string, error: unknown): ScriptError {
  if (!(error instanceof RealmError)) {
    return new ScriptError(scriptName, error instanceof Error ? error.message : String(error), error);
  }
  const { name, message, stack, thrown, cause } = error.failure;
  const isNamed = name && name !== 'Error';
  const own = cause ?? thrown ?? Object.assign(new Error(message), { name: name ?? 'Error', stack });
  return new ScriptError(
    scriptName,
    isNamed ? `${name}: ${message}` : message || 'it threw no error text',
    own,
  );
}
