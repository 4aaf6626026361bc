import { applyMiddleware, type Reducer, type StoreEnhancer } from 'redux';
import { thunk } from 'redux-thunk';

/** An action may be a function of dispatch and state reader, which dispatches now or later. */
export const asynchronousActions: StoreEnhancer = applyMiddleware(thunk) as StoreEnhancer;

/**
 * Lets reducers live beside code that uses the store: a reducer that reads the store sees the state before the
 * action, an action dispatched while reducing waits until that action is through, and watching may begin there too.
 *
 * Each watcher hears of each action, also when another one fails; the dispatch then fails with that error.
 */
export const tolerateReducers: StoreEnhancer = (createStore) => (reducer, preloadedState) => {
  let committed: any = preloadedState;
  let isReducing = false;
  const waiting: any[] = [];
  const watchers = new Set<{ listener: () => void }>();

  const tolerant =
    (reduce: Reducer<any, any>): Reducer<any, any> =>
    (state, action) => {
      committed = state;
      isReducing = true;
      try {
        return reduce(state, action);
      } finally {
        isReducing = false;
      }
    };

  const store = createStore(tolerant(reducer), preloadedState);
  store.subscribe(() => {
    const failures: unknown[] = [];
    for (const watcher of [...watchers]) {
      // An earlier one may have ended it.
      if (!watchers.has(watcher)) continue;
      try {
        watcher.listener();
      } catch (error) {
        failures.push(error);
      }
    }
    for (const failure of failures.slice(1)) reportError(failure);
    if (failures.length) throw failures[0];
  });

  function dispatchWaiting(): void {
    while (waiting.length > 0) store.dispatch(waiting.shift());
  }

  return {
    ...store,
    getState: () => (isReducing ? committed : store.getState()),
    dispatch(action: any): any {
      if (isReducing) {
        waiting.push(action);
        return action;
      }
      dispatchWaiting();
      try {
        return store.dispatch(action);
      } finally {
        dispatchWaiting();
      }
    },
    subscribe(listener: () => void) {
      const watcher = { listener };
      watchers.add(watcher);
      return () => void watchers.delete(watcher);
    },
    replaceReducer(next: Reducer<any, any>) {
      store.replaceReducer(tolerant(next));
      dispatchWaiting();
    },
  } as typeof store;
};
