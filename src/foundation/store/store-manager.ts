import {
  combineReducers,
  compose,
  legacy_createStore,
  type Reducer,
  type Store,
  type StoreEnhancer,
} from 'redux';
import type { StoreState } from '../../start/store-tree.ts';
import { tolerateReducers } from './store.ts';
import type { KnownPath, StoreValue } from './store-path.ts';

type ReducerTable = Record<string, Reducer<any, any>>;

/** A store whose dispatch also takes functions of (dispatch, getState). */
export type AppStore = Omit<Store<any, any>, 'dispatch'> & { dispatch: (action: any) => any };

/** The gateway to the one central store: reads and watches state by dotted path. */
class StoreGateway {
  /** The store, once `init` has run. */
  _QEL_STORE: AppStore | undefined;
  _reducers: Reducer<any, any> | ReducerTable | undefined;

  /**
   * Creates the store. With a table of reducers each entry owns the branch of its name, and further entries can be
   * added later; a single reducer owns the whole state.
   */
  init(reducers: Reducer<any, any> | ReducerTable, middleware?: StoreEnhancer): AppStore {
    const reducer = typeof reducers === 'function' ? reducers : combineReducers(reducers);
    this._reducers = reducers;
    this._QEL_STORE = legacy_createStore(
      reducer,
      middleware ? compose(middleware, tolerateReducers) : tolerateReducers,
    ) as AppStore;
    return this._QEL_STORE;
  }

  getStore(): AppStore {
    return this._QEL_STORE as AppStore;
  }

  /**
   * The state at a dotted path that begins with the root key; null when a step is missing, false, 0 or empty, and
   * before there is a store.
   */
  get<Path extends string>(path: Path & KnownPath<Path>): StoreValue<Path> {
    return this.reader<string>(path)();
  }

  /** What `get` gives, for a path that is read after every action: it is split only once. */
  reader<Path extends string>(path: Path & KnownPath<Path>): () => StoreValue<Path> {
    const steps = path.split('.');
    return () => {
      let value: any = this._QEL_STORE?.getState();
      for (const step of steps) {
        value = value?.[step];
        if (!value) return null;
      }
      return value;
    };
  }

  /**
   * Calls back now (unless there is nothing yet) and after each action that put another value at the path, or made
   * the selector give another one. Gives the function that ends the watching; null when an argument is unusable.
   */
  subscribe<Path extends string>(
    path: Path & KnownPath<Path>,
    callback: (value: StoreValue<Path>) => void,
  ): (() => void) | null;
  subscribe<Value>(
    select: (state: StoreState) => Value,
    callback: (value: Value) => void,
  ): (() => void) | null;
  subscribe(
    pathOrSelect: string | ((state: any) => any),
    callback: (value: any) => void,
  ): (() => void) | null {
    const isPath = typeof pathOrSelect === 'string';
    if ((!isPath && typeof pathOrSelect !== 'function') || typeof callback !== 'function') return null;

    const store = this.getStore();
    const read = isPath ? this.reader(pathOrSelect) : () => pathOrSelect(store.getState());
    let last: any = null;
    const watch = () => {
      const next = read();
      if (next === last) return;
      last = next;
      callback(next);
    };
    const end = store.subscribe(watch);
    watch();
    return end;
  }

  /** Merges by top-level name: a later entry replaces an earlier one as a whole. */
  createReducer(newReducer: ReducerTable): ReducerTable {
    if (typeof this._reducers === 'function') {
      throw new Error(
        'StoreManager: the store has one single reducer, so no table of reducers can be added to it',
      );
    }
    this._reducers = { ...this._reducers, ...newReducer };
    return this._reducers;
  }

  addReducer(newReducer: ReducerTable): void {
    this.getStore().replaceReducer(combineReducers(this.createReducer(newReducer)));
  }
}

export const StoreManager = new StoreGateway();

type Action = { type: string; [member: string]: unknown } | { type: string } | ((...given: any[]) => unknown);

/** Hands an action to the store. The screen shows what that has changed when this returns. */
export const dispatch = (action: Action): any => StoreManager.getStore().dispatch(action);
