/** What the service answers in place of data: its error form, with the message and, where there is one, a code. */
export class Failure extends Error {
  constructor(
    message: string,
    readonly code?: string,
  ) {
    super(message);
  }
}
