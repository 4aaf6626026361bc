import { applyMiddleware, type StoreEnhancer } from 'redux';
import { thunk } from 'redux-thunk';

/** An action may be a function of dispatch and state reader, which dispatches now or later. */
export const asynchronousActions: StoreEnhancer = applyMiddleware(thunk) as StoreEnhancer;

/**
 * Lets reducers live beside code that uses the store: a reducer that reads the store sees the state before the
 * action, and an action dispatched while reducing waits until that action is through.
 */
export const tolerateReducers: StoreEnhancer = (createStore) => (reducer, preloadedState) => {
  let committed: any = preloadedState;
  let isReducing = false;
  const waiting: any[] = [];

  const store = createStore((state: any, action: any) => {
    committed = state;
    isReducing = true;
    try {
      return reducer(state, action);
    } finally {
      isReducing = false;
    }
  }, preloadedState);

  function dispatchWaiting(): void {
    while (waiting.length > 0) store.dispatch(waiting.shift());
  }

  function dispatch(action: any): any {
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
  }

  return { ...store, dispatch, getState: () => (isReducing ? committed : store.getState()) } as typeof store;
};
