/**
 * Test files that run one after the other share a browser, and with it what the app keeps on a device: edits that wait
 * would go out in the next file. Each file begins on a clean device, before any of its modules looks at it.
 */
localStorage.clear();
sessionStorage.clear();
for (const { name } of await indexedDB.databases()) {
  if (!name) continue;
  await new Promise<void>((resolve) => {
    const request = indexedDB.deleteDatabase(name);
    request.onsuccess = request.onerror = request.onblocked = () => resolve();
  });
}

export {};
