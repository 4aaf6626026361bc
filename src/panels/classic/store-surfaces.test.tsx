/*
 * Drives the confirmation, details and recording surfaces through a real store and reads the
 * outcome from the store and the DOM. Surfaces are made by name, filled with a paragraph and ended
 * by a button, an event, an action or their owner. Every test gets its own store, made before it,
 * so the helpers ask StoreManager afresh instead of holding a store. The details and recording
 * tests first draw their container into the page, except where the lack of one is the point;
 * questions need none.
 */
import { render } from 'preact';
import { combineReducers } from 'redux';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { noteWatchers } from '../../../testing/store-watchers.ts';
import { resolveName } from '../../foundation/names/names.ts';
import { asynchronousActions } from '../../foundation/store/store.ts';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import type { SurfaceContainer } from '../../surfaces/container.ts';
import { confirmSetup } from './confirmation/actions.ts';
import { confirmReducer } from './confirmation/reducer.ts';
import { pushDetailsPage, removeAllDetailsPage } from './details/actions.ts';
import { DetailsContainer } from './details/details-view.tsx';
import { detailsReducer } from './details/reducer.ts';
import '../names.ts';
import { ExternalWrapper } from '../views/external-wrapper.tsx';
import {
  addRoute,
  closeAllAALPanel,
  removeRoute,
  routeSelected,
  updateAALPanelDetail,
} from './recording/actions.ts';
import { AALPanelContainer } from './recording/recording-view.tsx';
import { aalPanelReducer } from './recording/reducer.ts';

const page = document.body.appendChild(document.createElement('main'));
const dispatch = (action: object) => StoreManager.getStore().dispatch(action);
const state = () => StoreManager.getStore().getState().QEL.GC;
/**
 * Searches the whole document, since the dialog of a question is found without anything drawn into
 * the page.
 */
const find = (selector: string) => document.querySelector<HTMLElement>(selector);
/**
 * Several pages can each have a button of the same label, so the last visible one in document
 * order is taken. Undefined when there is none.
 */
const button = (label: string) =>
  [...document.querySelectorAll<HTMLElement>('button')].findLast(
    (each) => each.textContent === label && each.checkVisibility({ visibilityProperty: true }),
  );

function make(kind: 'Confirm' | 'Detail' | 'AALPanel', params: object): SurfaceContainer {
  return new (resolveName(`Qel.Toolkit.UI.Surfaces.${kind}` as string))(params);
}

/** Makes a container and shows a text in it, as commands do. */
function open(kind: 'Confirm' | 'Detail' | 'AALPanel', params: object, text = 'Contents') {
  const surface = make(kind, params);
  const contents = document.createElement('p');
  contents.textContent = text;
  surface.render(contents, () => surface.show());
  return { surface, contents };
}

/** The watchers of the store. */
let watchers: Set<object>;

beforeEach(() => {
  vi.spyOn(console, 'debug').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const GC = combineReducers({
    Confirm: confirmReducer,
    DetailPanel: detailsReducer,
    AALPanel: aalPanelReducer,
  } as any);
  StoreManager.init({ QEL: combineReducers({ GC } as any) }, asynchronousActions);
  watchers = noteWatchers();
});

afterEach(() => {
  render(null, page);
  vi.restoreAllMocks();
  // Some tests set this global, and it would otherwise outlive the test that set it.
  delete (globalThis as any).ISSMALL;
});

describe('a question', () => {
  test('shows until an answer takes it away, which knows that it was pressed', () => {
    const seen: unknown[] = [];
    const { surface } = open('Confirm', {
      id: 'ask',
      title: 'Delete?',
      text: 'It will be gone.',
      buttons: [
        {
          id: 'yes',
          label: 'Delete',
          onClick: () => {
            // The store already names the pressed button when its handler runs, so the handler can
            // read which one it was.
            seen.push(state().Confirm.selectedButtonId);
            surface.remove!();
          },
        },
        { id: 'no' },
      ],
    });
    expect(find('#ask')!.checkVisibility()).toBe(true);
    expect(find('#ask')!.textContent).toBe('Delete?It will be gone.Deletebutton1');
    // The second button has neither label nor handler: it shows as button1, and pressing it leaves
    // the question open.
    button('button1')!.click();
    expect(find('#ask')!.checkVisibility()).toBe(true);
    button('Delete')!.click();
    expect(seen).toEqual(['yes']);
    expect(find('dialog')).toBeNull();
    // Removing puts the whole branch back to this state, so no text or callback of the old
    // question is left.
    const cleared = { buttons: [], selectedButtonId: '', isHidden: true, onCloseCallback: null };
    expect(state().Confirm).toEqual(cleared);
  });

  test('that was only hidden leaves its text, and its place to the next one', () => {
    open('Confirm', { text: 'One?', buttons: [{ id: 'a', label: 'First' }] }).surface.hide();
    // Hiding empties the buttons but keeps the text, which the next question then replaces.
    expect(state().Confirm).toMatchObject({ text: 'One?', buttons: [], isHidden: true });
    open('Confirm', { text: 'Two?', buttons: [{ id: 'b', label: 'Second' }] });
    expect(document.querySelectorAll('dialog')).toHaveLength(1);
    expect(find('dialog')!.textContent).toBe('Two?Second');
    // A setup with a text alone keeps the buttons that are there.
    dispatch(confirmSetup({ text: 'Three?' }));
    expect(find('dialog')!.textContent).toBe('Three?Second');
  });

  test('gives way to the next one, which its late end does not touch', () => {
    const first = open('Confirm', { text: 'One?', buttons: [{ id: 'a', label: 'First' }] }).surface;
    const second = open('Confirm', { text: 'Two?', buttons: [{ id: 'b', label: 'Second' }] }).surface;
    // The second question has taken over, so neither call of the first may hide or remove it.
    first.hide!();
    first.remove!();
    expect([...document.querySelectorAll('dialog')].map((each) => [each.open, each.textContent])).toEqual([
      [true, 'Two?Second'],
    ]);
    second.remove!();
    expect(find('dialog')).toBeNull();
  });

  test('left without an answer tells its owner', async () => {
    const closed = vi.fn();
    const { surface } = open('Confirm', { text: 'Sure?', onCloseCallback: closed });
    // Imitates the Escape key: a browser fires cancel at the dialog and then closes it.
    find('dialog')!.dispatchEvent(new Event('cancel'));
    (find('dialog') as HTMLDialogElement).close();
    // The close event of a dialog comes in a later task, hence the wait.
    await vi.waitFor(() => expect(closed).toHaveBeenCalledOnce());
    expect(state().Confirm.isHidden).toBe(true);
    surface.remove();
    // The owner has heard of it once already; removing the surface afterwards must not tell it
    // again.
    expect(closed).toHaveBeenCalledOnce();
  });
});

describe('pages with details', () => {
  const drawDetails = (isSmall: boolean) => {
    (globalThis as any).ISSMALL = isSmall;
    render(
      <DetailsContainer isSmall={isSmall}>
        <ExternalWrapper />
      </DetailsContainer>,
      page,
    );
  };
  const slots = () =>
    state().DetailPanel.detailsPages.map((each: any) => `${each.id ?? ''}@${each.placeholder}`);

  test('lie on each other on a phone, and are left one by one', () => {
    drawDetails(true);
    const left: string[] = [];
    const openPage = (id: string) => {
      const { surface } = open('Detail', { id }, id);
      surface.onDisposeListener!.addCallback(() => {
        left.push(id);
        // A listener may change the store, also while that takes the page away.
        dispatch({ type: 'CLOSE_DETAILS_PAGE', id: 'x' });
      });
    };
    openPage('x');
    openPage('y');
    // Two open pages make three entries, as each page brings the next free slot with it: y lies in
    // the placeholder of x, and the last entry waits in that of y.
    expect(slots()).toEqual(['x@blankDetails', 'y@x_placeholder', '@y_placeholder']);
    expect(state().DetailPanel.pageCount).toBe(3);
    expect(find('#y')!.textContent).toBe('y');
    // The backbutton event and the Back button on the page each take away just the top page.
    document.dispatchEvent(new Event('backbutton'));
    expect([left, slots()]).toEqual([['y'], ['x@blankDetails', '@x_placeholder']]);
    // The listener of y closed x while y was being taken away; that change must survive.
    expect(state().DetailPanel.detailsPages[0].isOpen).toBe(false);
    button('Back')!.click();
    const before = state().DetailPanel;
    // With no page left to take, the reducer returns the same state object, not merely an equal
    // one.
    dispatch({ type: 'POP_DETAILS_PAGE' });
    expect([left, slots()]).toEqual([['y', 'x'], ['@blankDetails']]);
    expect(state().DetailPanel).toBe(before);
  });

  test('come to the top when they are rendered again, with their new contents', () => {
    drawDetails(true);
    open('Detail', { id: 'x' }, 'old');
    open('Detail', { id: 'y' });
    open('Detail', { id: 'x' }, 'new');
    // The first letter of a slot is its id, or @ for the free one: x has moved from below y to
    // above it.
    expect(slots().map((slot: string) => slot[0])).toEqual(['y', 'x', '@']);
    expect(find('#x')!.textContent).toBe('new');
    expect(find('#y')!.textContent).toBe('Contents');
    dispatch(removeAllDetailsPage());
    dispatch(pushDetailsPage({ id: 'z' }));
    expect(slots()).toEqual(['z@blankDetails', '@z_placeholder']);
  });

  test('replace each other on a large screen', () => {
    drawDetails(false);
    open('Detail', { id: 'x' }, 'one');
    open('Detail', { id: 'x' }, 'two');
    expect(find('#left-details-section')!.textContent).toBe('two');
    expect(find('#left-details-section')!.className).toMatch(/ 1$/);
  });
});

describe('the panel of a recording', () => {
  const toggle = () => find('#recording-toggle-m') as HTMLInputElement;
  const save = () => find('.js-recording-save')!.className;
  const drawPanels = () =>
    render(
      <AALPanelContainer>
        <ExternalWrapper />
      </AALPanelContainer>,
      page,
    );

  test('follows the recording', () => {
    drawPanels();
    const next = { id: 'next', location: 'right', Name: 'Next', footerTwo: true };
    const { contents } = open('AALPanel', {
      id: 'p',
      title: 'Main Street',
      buttons: [next],
      detail: { workingHour: '01' },
    });
    expect(find('#p')!.contains(contents)).toBe(true);
    expect(find('.bg-success #next')!.textContent).toBe('Next');
    expect(find('.js-recording-status')!.textContent).toContain('01 hr00 min');
    // Saving is off at first, on after the toggle was pressed twice, and off again once it was
    // used.
    expect(save()).toContain('is-disabled');
    toggle().click();
    dispatch(updateAALPanelDetail('p', { percentage: '40' }));
    expect(find('.js-recording-percent')!.className).toBe(
      'text-xlarge display-percent js-recording-percent alert 1',
    );
    toggle().click();
    expect(save()).toBe('card-section bg-anchor js-recording-save 2');
    expect(find('.js-recording-percent')!.textContent).toBe('40');
    button('Save Recording')!.click();
    expect([save(), toggle().checked]).toEqual([
      'card-section bg-anchor js-recording-save is-disabled 3',
      false,
    ]);
    expect(state().AALPanel.aalPanels[0].actionType).toBe('SAVE_RECORDING');
  });

  test('offers the routes of its own', () => {
    drawPanels();
    open('AALPanel', { id: 'p' });
    // Adding route a a second time must not list it twice, and the route of the other panel stays
    // out.
    for (const id of ['a', 'b', 'a']) dispatch(addRoute('p', id, `Route ${id}`, {}));
    dispatch(addRoute('other', 'c', 'Route c', {}));
    const list = find('#p select') as HTMLSelectElement;
    expect([...list.options].map(({ text }) => text)).toEqual(['Route a', 'Route b']);
    list.value = 'b';
    list.dispatchEvent(new Event('change', { bubbles: true }));
    button('Preview Route')!.click();
    expect(state().AALPanel.routes.p).toMatchObject({ currentRouteIndex: 1, previewMode: true });
    expect(button('Stop preview')).toBeDefined();
    // Route c belongs to another panel, so p has no index for it: -1, and no option is selected.
    dispatch(routeSelected('p', 'c'));
    expect([state().AALPanel.routes.p.currentRouteIndex, list.selectedIndex]).toEqual([-1, -1]);
    dispatch(removeRoute('p', 'a'));
    dispatch(removeRoute('p', 'b'));
    expect(find('#p select')).toBeNull();
    // Closing the panel drops its routes too; those of the other one stay.
    document.dispatchEvent(new Event('backbutton'));
    expect(Object.keys(state().AALPanel.routes)).toEqual(['other']);
  });

  test('ends with its owner, also where the page has no place for it', () => {
    // A store without the branch of the panels, and nothing drawn in the page: remove still has to
    // notify the listeners once and take the contents out of the document.
    StoreManager.init({ QEL: (state = {}) => state }, asynchronousActions);
    const { surface, contents } = open('AALPanel', {});
    const disposed = vi.fn();
    surface.onDisposeListener!.addCallback(disposed);
    surface.remove!();
    expect([disposed.mock.calls.length, contents.isConnected]).toEqual([1, false]);
  });

  test('stays when it may, hidden; another of its id is the same one', () => {
    drawPanels();
    open('AALPanel', { id: 'p', removeOnClose: false });
    open('AALPanel', { id: 'q' });
    // Does not ask to be kept, yet p keeps the setting from its first render, as the closing below
    // shows.
    make('AALPanel', { id: 'p' }).render(document.createElement('p'));
    expect(state().AALPanel).toMatchObject({
      isOpen: true,
      aalPanels: [{ id: 'p', actionType: null }, { id: 'q' }],
    });
    dispatch(closeAllAALPanel());
    expect(state().AALPanel.aalPanels).toMatchObject([{ id: 'p', isHidden: true }]);
  });
});

test('opened and closed fifty times, they leave nothing behind', () => {
  (globalThis as any).ISSMALL = true;
  const contents = <ExternalWrapper />;
  render(
    [
      <DetailsContainer key="d" isSmall>
        {contents}
      </DetailsContainer>,
      <AALPanelContainer key="a">{contents}</AALPanelContainer>,
    ],
    page,
  );
  const measure = () => [document.querySelectorAll('*').length, watchers.size];
  const before = measure();
  const disposed = vi.fn();
  for (let time = 0; time < 50; time++) {
    open('Confirm', { buttons: [{ id: 'a' }] }).surface.remove();
    const recording = open('AALPanel', {}).surface;
    recording.onDisposeListener!.addCallback(disposed);
    recording.remove();
    open('Detail', {}).surface.onDisposeListener!.addCallback(disposed);
    button('Back')!.click();
  }
  expect(measure()).toEqual(before);
  // Fifty recordings and fifty pages with details: 50 + 50 = 100. The questions carry no listener.
  expect(disposed).toHaveBeenCalledTimes(100);
});
