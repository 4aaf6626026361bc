import { vi } from 'vitest';
import { StoreManager } from '../src/foundation/store/store-manager.ts';

/** For tests: those who watch the central store from now on, for as long as they do. */
export function noteWatchers(): Set<() => void> {
  const store = StoreManager.getStore();
  const { subscribe } = store;
  const watchers = new Set<() => void>();
  vi.spyOn(store, 'subscribe').mockImplementation((listener) => {
    const end = subscribe(listener);
    watchers.add(end);
    return () => {
      watchers.delete(end);
      end();
    };
  });
  return watchers;
}
