/*
 * Drives the store gateway, bound views and the drawing code together, with the results read from
 * the page's elements. A fresh store is set up before each test, with one branch whose reducer
 * merges the fields of a `SET` action. The tests dispatch and then look at the page or a log
 * without waiting, which works only because drawing is done within the dispatch. Views are
 * rendered into one shared element that is emptied after each test, so that no view goes on
 * watching a store that has been replaced.
 */
import { Component, type ComponentChildren, render } from 'preact';
import { useEffect, useLayoutEffect, useState } from 'preact/hooks';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { connected } from './connected.tsx';
import { ForeignElements } from './foreign-elements.tsx';
import { asynchronousActions } from './store.ts';
import { StoreManager } from './store-manager.ts';

const page = document.body.appendChild(document.createElement('main'));

/** Replaces fields of the one branch that these tests use. */
const set = (fields: object) => ({ type: 'SET', fields });
/**
 * Looks the store up on each call, because `beforeEach` puts a new one in its place.
 */
const dispatch = (action: unknown) => StoreManager.getStore().dispatch(action);
const shown = (id: string) => document.getElementById(id)?.textContent;

/**
 * Runs inside the reducer, before the new state is made, so that a test can act in the middle of
 * reducing.
 */
let whileReducing: ((action: any) => void) | undefined;

/**
 * An action other than `SET` gives back the same object, so views bound to the branch see no
 * change. `SET` makes a new object in which the untouched fields keep their identity.
 */
function app(state: any = { count: 0 }, action: any) {
  whileReducing?.(action);
  return action.type === 'SET' ? { ...state, ...action.fields } : state;
}

/** The paths of the small stores here, which the app's own doesn't have. */
const at = (path: string): any => path;

/**
 * Can be bound before there is a store: the path is merely split here, and the store is looked up
 * when the view is constructed.
 */
const Count = connected(({ count }: { count: number }) => <b id="count">{count}</b>, at('QEL.App'));

beforeEach(() => {
  StoreManager.init({ QEL: (state = {}, action) => ({ App: app(state.App, action) }) }, asynchronousActions);
});

afterEach(() => {
  // Must be cleared before the next `init`: the store's own first action has no `fields`, on which
  // a hook left behind would fail.
  whileReducing = undefined;
  render(null, page);
});

describe('a dispatch has redrawn the page when it returns', () => {
  test('from a watcher inside another dispatch', () => {
    render(<Count />, page);
    const seen: unknown[] = [];
    // Not called at once, since a count of 0 reads as null. The dispatch of 1 calls it, the inner
    // dispatch of 2 calls it again and pushes '2', and only then does the outer call push, also
    // '2'.
    StoreManager.subscribe(at('QEL.App.count'), (count) => {
      if (count === 1) dispatch(set({ count: 2 }));
      seen.push(shown('count'));
    });
    dispatch(set({ count: 1 }));
    expect(seen).toEqual(['2', '2']);
  });

  test("from a view's event handler", () => {
    let after: unknown;
    const press = () => {
      dispatch(set({ count: 7 }));
      // Read before the handler returns, so a drawing that was merely queued would still show 0.
      after = shown('count');
    };
    render([<Count key="count" />, <button key="press" type="button" id="press" onClick={press} />], page);
    document.getElementById('press')!.click();
    expect(after).toBe('7');
  });

  const report = (seen: unknown[], count: number) => {
    dispatch(set({ count }));
    seen.push(shown('count'));
  };

  class WithMethods extends Component<{ seen: unknown[]; step: number }> {
    override componentDidMount() {
      report(this.props.seen, this.props.step * 10);
    }
    /**
     * Would run again without end if its own dispatch redrew it. It doesn't, because the parent
     * picks only `step` and the report changes only `count`.
     */
    override componentDidUpdate() {
      report(this.props.seen, this.props.step * 10);
    }
    render() {
      return null;
    }
  }

  function WithLayoutEffect({ seen, step }: { seen: unknown[]; step: number }) {
    useLayoutEffect(() => report(seen, step * 10));
    return null;
  }

  function WithEffect({ seen, step }: { seen: unknown[]; step: number }) {
    // Such effects normally wait for a frame; the drawing code runs them at the end of the drawing
    // instead.
    useEffect(() => report(seen, step * 10));
    return null;
  }

  test.each([
    ['mount and update methods', WithMethods],
    ['layout effects', WithLayoutEffect],
    ['effects', WithEffect],
  ])('from %s of a view, on the first drawing and on later ones', (_name, Probe) => {
    const seen: unknown[] = [];
    const Late = connected(
      ({ step }: { step?: number }) => (step ? <Probe seen={seen} step={step} /> : null),
      (state) => ({ step: state.QEL.App.step }),
    );
    // The early probe covers the first drawing and reports 10. Step 2 mounts the late probe, which
    // reports 20, and step 3 updates that same probe, which reports 30.
    render([<Probe key="early" seen={seen} step={1} />, <Late key="late" />, <Count key="count" />], page);
    expect(seen).toEqual(['10']);
    dispatch(set({ step: 2 }));
    dispatch(set({ step: 3 }));
    expect(seen).toEqual(['10', '20', '30']);
  });

  test("from a layout effect that changes the view's own state, once", () => {
    let runs = 0;
    function Measured() {
      const [width, setWidth] = useState(0);
      useLayoutEffect(() => {
        runs++;
        // Draws the view again while its hooks are running; the first run sets 100, and the empty
        // dependency list keeps the effect from running a second time.
        setWidth(runs * 100);
      }, []);
      return <b id="count">{width}</b>;
    }
    render(<Measured />, page);
    expect([shown('count'), runs]).toEqual(['100', 1]);
  });
});

test('a reducer sees the state before the action, and its own dispatch comes after that action', () => {
  const seen: unknown[] = [];
  dispatch(set({ count: 1 }));
  // Set after the first dispatch, so that the log begins with 2. The reducer then still reads 1;
  // the dispatch of 3 waits until 2 is in the store, and so reads 2.
  whileReducing = ({ fields }) => {
    seen.push([fields.count, StoreManager.get(at('QEL.App.count'))]);
    if (fields.count === 2) dispatch(set({ count: 3 }));
  };
  dispatch(set({ count: 2 }));
  expect(seen).toEqual([
    [2, 1],
    [3, 2],
  ]);
  expect(StoreManager.get(at('QEL.App.count'))).toBe(3);
});

test('close and show in one turn: the old view goes and a new one comes', () => {
  const log: string[] = [];
  class Panel extends Component<{ name: string }> {
    override componentDidMount() {
      log.push(`mount ${this.props.name}`);
    }
    override componentWillUnmount() {
      log.push(`unmount ${this.props.name}`);
    }
    render() {
      return <i>{this.props.name}</i>;
    }
  }
  const Panels = connected(
    ({ panel }: { panel?: string }) => (panel ? <Panel name={panel} /> : null),
    at('QEL.App'),
  );
  render(<Panels />, page);
  dispatch(set({ panel: 'first' }));
  dispatch(set({ panel: null }));
  dispatch(set({ panel: 'second' }));
  // Were the last two dispatches drawn as one, the panel, having no key, would be kept and updated
  // from first to second, with neither an unmount nor a mount.
  expect(log).toEqual(['mount first', 'unmount first', 'mount second']);
});

test('a button keeps its element, listeners and foreign class across redraws', () => {
  const Bar = connected(
    ({ buttons, tone }: { buttons: string[]; tone: string }) => (
      <div>
        {buttons.map((id) => (
          <button type="button" key={id} id={id} class={`bar ${tone}`}>
            {id}
          </button>
        ))}
      </div>
    ),
    at('QEL.App'),
  );
  dispatch(set({ buttons: ['save'], tone: 'calm' }));
  render(<Bar />, page);
  const button = document.getElementById('save')!;
  const pressed = vi.fn();
  button.addEventListener('click', pressed);
  button.classList.add('is-busy');
  dispatch(set({ count: 5 }));
  // Moves the button from the first place to the second, where its key finds the same element. The
  // class text stays `bar calm`, so it isn't written again and the class added by hand survives.
  dispatch(set({ buttons: ['back', 'save', 'next'] }));
  expect(document.getElementById('save')).toBe(button);
  button.click();
  expect(pressed).toHaveBeenCalledOnce();
  expect(button.classList).toContain('is-busy');
});

test('foreign elements stay directly in the parent while siblings come and go around them', () => {
  const map = document.createElement('canvas');
  const card = document.createElement('article');
  const Panel = connected(
    ({ top, end, children }: { top?: string; end?: string; children: ComponentChildren }) => (
      <section>
        {top && <h1>{top}</h1>}
        {children}
        {end && <footer>{end}</footer>}
      </section>
    ),
    at('QEL.App'),
  );
  // Leaves out the hidden anchor that marks the place of the foreign elements.
  const order = () => [...page.querySelector('section')!.querySelectorAll(':scope > :not([hidden])')];
  render(
    <Panel>
      <ForeignElements take={() => [map, card]} />
    </Panel>,
    page,
  );
  expect(order()).toEqual([map, card]);
  dispatch(set({ top: 'Parcel', end: 'Close' }));
  expect(order().map((element) => element.localName)).toEqual(['h1', 'canvas', 'article', 'footer']);
  dispatch(set({ top: null }));
  expect(order().slice(0, 2)).toEqual([map, card]);
});

test('the store hands out the very objects that were put into it', () => {
  const live = { layer: new Map([['id', 1]]), run: () => 'ran', frozen: false };
  dispatch(set({ live }));
  // On a frozen object this assignment would itself throw, as modules run in strict mode.
  live.frozen = Object.isFrozen(live);
  expect(StoreManager.get(at('QEL.App.live'))).toBe(live);
  expect(live.frozen).toBe(false);
});

test('a view redraws for its own branch only, and a child whose state is gone is not asked to draw', () => {
  const draw = vi.fn(({ step }: { step: number }) => <i>{step}</i>);
  const Item = connected<{ id: string }>(
    ({ name }: { name: string }) => <em>{name}</em>,
    (state, { id }) => ({ name: state.QEL.App.items[id].name }),
  );
  const List = connected(
    ({ ids }: { ids: string[] }) => (
      <p>
        {ids.map((id) => (
          <Item key={id} id={id} />
        ))}
      </p>
    ),
    (state) => ({
      ids: state.QEL.App.ids,
    }),
  );
  const Step = connected(draw, (state) => ({ step: state.QEL.App.step }));
  dispatch(set({ ids: ['a'], items: { a: { name: 'A' } }, step: 1 }));
  render([<List key="list" />, <Step key="step" />], page);
  // The list began watching before its item did, so it redraws first and removes the item, which
  // ends the item's watching. Otherwise the item's selector would read `name` of a missing entry
  // and throw.
  dispatch(set({ ids: [], items: {} }));
  expect(page.textContent).toBe('1');
  // The branch is a new object after the dispatch, but the picked `step` is still 1, so this view
  // isn't drawn a second time.
  expect(draw).toHaveBeenCalledOnce();
});

describe('StoreManager', () => {
  test.each([
    ['a missing step', 'QEL.MX.Workflow.data', null],
    ['a last value of 0', at('QEL.App.count'), null],
    ['a value', at('QEL.App.title'), 'Parcel'],
  ])('reads %s', (_what, path, expected) => {
    dispatch(set({ title: 'Parcel' }));
    expect(StoreManager.get(path)).toBe(expected);
  });

  test('watches a path until the watching ends', () => {
    const seen: unknown[] = [];
    const end = StoreManager.subscribe(at('QEL.App.title'), (title) => seen.push(title))!;
    dispatch(set({ title: 'One' }));
    dispatch(set({ count: 1 }));
    dispatch(set({ title: '' }));
    end();
    dispatch(set({ title: 'Two' }));
    // The missing title equals the initial null and gives no call, nor does the change of `count`.
    // The empty text reads as null, which differs from 'One' and is reported.
    expect(seen).toEqual(['One', null]);
  });

  test('a watcher that fails or is ended in the same turn takes nothing from the others', () => {
    const ended = vi.fn();
    const ends = [
      StoreManager.subscribe(at('QEL.App.title'), (title) => {
        // Not reached while `ends` is still being filled, because there is no title yet. In the
        // dispatch it ends the second watcher before that one's turn, then fails; the view, which
        // began watching last, is redrawn all the same.
        ends[1]?.();
        if (title) throw new Error('no such title');
      }),
      StoreManager.subscribe(at('QEL.App.title'), ended),
    ];
    render(<Count />, page);
    expect(() => dispatch(set({ title: 'One', count: 3 }))).toThrow('no such title');
    expect(shown('count')).toBe('3');
    expect(ended).not.toHaveBeenCalled();
  });

  test.each([
    [at('QEL.App'), 5],
    [7, () => {}],
  ])('refuses to watch with the arguments %s and %s', (path, callback) => {
    expect(StoreManager.subscribe(path as string, callback as () => void)).toBeNull();
  });

  test('takes functions as actions, and further reducers, which may read the store too', () => {
    // Reads the store while reducing and so gets the state before the action. The fallback also
    // matters because `combineReducers` refuses a reducer that gives undefined.
    StoreManager.addReducer({ Extra: () => StoreManager.get(at('QEL.App.title')) ?? 'fresh' });
    // The title is missing, so `Extra` is 'fresh'; the function reads that from the whole state
    // and sends it on as the title.
    dispatch((send: typeof dispatch, getState: () => any) => send(set({ title: getState().Extra })));
    expect(StoreManager.get(at('QEL.App.title'))).toBe('fresh');
  });
});
