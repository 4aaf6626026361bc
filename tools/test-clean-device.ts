/**
 * Test files that run one after the other share a browser, and with it what the app keeps on a device: edits that wait
 * would go out in the next file, and a kept login would lead its start to the login page. Each file begins without them,
 * before any of its modules looks for them.
 */
localStorage.clear();
sessionStorage.clear();

/** Milliseconds. What the last file still holds open goes when its page does. */
const PATIENCE = 5000;

function dropDatabase(name: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.deleteDatabase(name);
    request.onsuccess = () => resolve();
    request.onerror = () => reject(request.error);
    setTimeout(() => reject(new Error(`"${name}" is still open from the last file`)), PATIENCE);
  });
}

async function dropFile(folder: FileSystemDirectoryHandle, name: string): Promise<void> {
  const end = performance.now() + PATIENCE;
  for (;;) {
    try {
      return await folder.removeEntry(name, { recursive: true });
    } catch (failure) {
      if ((failure as DOMException).name === 'NotFoundError') return;
      if (performance.now() > end) throw failure;
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
  }
}

const databases = await indexedDB.databases();
await Promise.all(databases.map(({ name }) => dropDatabase(name!)));
const folder = await navigator.storage.getDirectory();
for await (const name of (folder as any).keys()) await dropFile(folder, name);

export {};
