export type RequestPair = readonly [name: string, value: unknown];

/** Whether a parameter says anything; empty ones aren't sent. */
export const isGiven = ([, value]: RequestPair) => value != null && value !== '';

/** The parameters of an address in their order, joined by "&". Every value is a URI component. */
export function requestText(pairs: Iterable<RequestPair>): string {
  return Array.from(pairs, ([name, value]) => `${name}=${encodeURIComponent(String(value))}`).join('&');
}
