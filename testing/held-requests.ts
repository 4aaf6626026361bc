export interface HeldRequests {
  /** Addresses of those that wait or have waited. */
  readonly addresses: string[];
  letGo(): void;
}

/** For tests: requests of this page to such addresses wait until they are let go, however long the test takes until then. */
export function holdRequests(pattern: RegExp): HeldRequests {
  const addresses: string[] = [];
  const { fetch } = window;
  let free = () => {};
  const isFree = new Promise<void>((resolve) => {
    free = resolve;
  });
  window.fetch = async (...request) => {
    const address = String(request[0]);
    if (pattern.test(address)) {
      addresses.push(address);
      await isFree;
    }
    return fetch(...request);
  };
  const letGo = () => {
    window.fetch = fetch;
    free();
  };
  return { addresses, letGo };
}
