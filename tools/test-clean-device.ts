/**
 * Test files that run one after the other share a browser, and with it what the app keeps on a device: edits that wait
 * would go out in the next file. Each file begins without them, before any of its modules looks for them.
 */
localStorage.clear();
sessionStorage.clear();

export {};
