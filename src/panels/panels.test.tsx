/*
 * Exercises the panels in a browser page, from the surface classes that commands create, through
 * the store, to the drawn elements. Before each test the store is set up anew and four containers
 * are drawn; surfaces are then found by their published names, which is why names.ts is imported
 * for its effect alone. Tests act as an owner, by calling the surface, or as a user, by clicking,
 * typing and pressing keys. Results are read from the document, the callbacks or the store. The
 * state of the workflow is a variable that a test sets before it opens panels.
 */
import { h, render } from 'preact';
import { combineReducers } from 'redux';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { noteWatchers } from '../../testing/store-watchers.ts';
import { publish, resolveName } from '../foundation/names/names.ts';
import { asynchronousActions } from '../foundation/store/store.ts';
import { StoreManager } from '../foundation/store/store-manager.ts';
import { openEntries } from '../state/open-entries.ts';
import type { SurfaceContainer, SurfaceContainerParameters } from '../surfaces/container.ts';
import {
  CommandMenuPanelContainer,
  FullScreenPanelContainer,
  ModalContainer,
  WorkflowPanelContainer,
} from './containers.tsx';
import './names.ts';
import { workflowPanelActions } from './state/actions.ts';
import {
  CommandMenuPanelReducer,
  fullScreenPanelReducer,
  modalReducer,
  workflowPanelReducer,
} from './state/reducers.ts';
import type { SurfacePanel } from './state/types.ts';
import { closeWorkflowPanels } from './surfaces.ts';
import { ExternalWrapper } from './views/external-wrapper.tsx';
import { ModalContents } from './views/modals.tsx';

/**
 * Stays in the document for the whole run; the containers are drawn into it before each test and
 * taken out after it.
 */
const page = document.body.appendChild(document.createElement('main'));
/**
 * The store is looked up at each call, because it is set up anew before each test.
 */
const dispatch = (action: object) => StoreManager.getStore().dispatch(action);
const find = (id: string) => document.getElementById(id);
const cross = (id: string) => find(`close_button_${id}`)!;
/**
 * False for a hidden panel and also for one that is gone, so a test that must tell them apart uses
 * find as well.
 */
const isVisible = (id: string) => find(id)?.getAttribute('aria-hidden') === 'false';

type Kind = 'Modal' | 'WorkflowPanel' | 'FullScreenPanel' | 'CommandMenuPanel';

function createSurface(kind: Kind, params: SurfaceContainerParameters): SurfaceContainer {
  // The name is resolved at each call: 'Modal' leads to the class under
  // Qel.Toolkit.UI.Surfaces.Modal, not to the view of that name.
  return new (resolveName(`Qel.Toolkit.UI.Surfaces.${kind}`))(params);
}

/** Opens a panel as commands do, and looks up its parts in the callback. */
function open(kind: Kind, params: SurfaceContainerParameters, markup = '<p>Contents</p>') {
  const surface = createSurface(kind, params);
  const contents = document.createElement('article');
  contents.innerHTML = markup;
  let isShown = false;
  // Showing waits for the callback of render, so the contents have their place in the panel before
  // it is shown.
  surface.render(contents, () =>
    surface.show(() => {
      // Measured inside the callback of show, because the promise to the owner is that the
      // contents can be seen by then, not some time later.
      isShown = contents.checkVisibility();
    }),
  );
  // The flag is copied here. If the callback came only after this return, the caller would get
  // false.
  return { surface, contents, isShown };
}

let workflow: object;

beforeEach(() => {
  // An empty object stands for no running workflow: without a ProcessArr, closing a panel cancels
  // nothing.
  workflow = {};
  vi.spyOn(console, 'debug').mockImplementation(() => {});
  const GC = combineReducers({
    Modal: modalReducer,
    WorkflowPanel: workflowPanelReducer,
    FullScreenPanel: fullScreenPanelReducer,
    CommandMenuPanel: CommandMenuPanelReducer,
  } as any);
  // The MX reducer ignores its state and returns the variable, so an assignment in a test reaches
  // the store with the next action that is dispatched. It must not become undefined, which
  // combineReducers refuses.
  const QEL = combineReducers({ GC, MX: () => workflow } as any);
  // The store comes before the drawing, since the containers read their branches from it.
  StoreManager.init({ QEL }, asynchronousActions);
  const contents = <ExternalWrapper />;
  render(
    [
      <FullScreenPanelContainer key="f">{contents}</FullScreenPanelContainer>,
      <WorkflowPanelContainer key="w">{contents}</WorkflowPanelContainer>,
      <CommandMenuPanelContainer key="c">{contents}</CommandMenuPanelContainer>,
      <ModalContainer key="m" clear>
        <ModalContents />
      </ModalContainer>,
    ],
    page,
  );
});

afterEach(() => {
  // Unmounts the containers while their store is still in place; the next test draws them anew.
  render(null, page);
  vi.restoreAllMocks();
});

describe('what an owner does with a panel', () => {
  const next = { id: 'next', location: 'right', Name: 'Next', icon: 'chevron-right' } as const;

  test.each<Kind>(['Modal', 'WorkflowPanel', 'FullScreenPanel', 'CommandMenuPanel'])(
    'a %s shows the very element it was given, and its buttons, when it calls back',
    (kind) => {
      // The panel is opened with title and button at once, and isShown already tells that the
      // callback ran before open returned.
      const pressed = vi.fn();
      const { surface, contents, isShown } = open(kind, { id: 'p', title: 'Visit', buttons: [next] });
      expect(isShown).toBe(true);
      // Identity is compared, not markup: a copy of the element would lose the listeners and
      // entries that its owner has in it.
      expect(contents.parentElement).toBe(find('p')!.querySelector('.panel-body'));
      expect(find('p')!.querySelector('h2')?.textContent).toBe('Visit');

      const button = document.querySelector<HTMLElement>('.next')!;
      // The listener and the class are put on the button from outside, unknown to the view. The
      // new title then makes the panel draw again, and both have to outlast that.
      button.addEventListener('click', pressed);
      button.classList.add('is-busy');
      // For the kind Modal the creator is addModalTitle; it takes the panel's id and the new
      // title.
      dispatch(resolveName('Library.StoreSurfaces' as string)[`add${kind}Title`]('p', 'Other'));
      expect(find('p')!.querySelector('h2')?.textContent).toBe('Other');
      expect(find('next')).toBe(button);
      expect(button.className).toContain('is-busy');
      button.click();
      expect(pressed).toHaveBeenCalledOnce();

      // The owner's element leaves the document together with the panel.
      surface.remove();
      expect(find('p')).toBeNull();
      expect(contents.isConnected).toBe(false);
    },
  );

  test.each<Kind>(['Modal', 'WorkflowPanel', 'FullScreenPanel'])(
    'a hidden %s keeps its contents for the next time',
    (kind) => {
      const { surface, contents } = open(kind, { id: 'p' });
      // Hiding, unlike removing, leaves the panel and the owner's element in the document.
      surface.hide();
      expect(isVisible('p')).toBe(false);
      surface.show();
      expect(isVisible('p')).toBe(true);
      expect(find('p')!.contains(contents)).toBe(true);
    },
  );

  test('options win over other parameters, what is undefined keeps the default, and null is a value', () => {
    const options = { title: 'Inner', onCloseCallback: undefined };
    const params = { title: 'Outer', name: undefined, id: undefined, buttons: [], options };
    // Nothing is rendered here: the parameters are already merged when the surface has been
    // constructed.
    const { newModal } = createSurface('Modal', params) as unknown as { newModal: SurfacePanel };
    expect(newModal).toMatchObject({ title: 'Inner', name: '', isHidden: true, removeOnClose: true });
    // An undefined id counts as none given, so the panel gets one made for it; with an empty id it
    // couldn't be found in the document.
    expect(newModal.id).not.toBe('');
  });

  test('what waits for a view that is not there keeps out of the next panel', () => {
    const waiting = createSurface('CommandMenuPanel', { id: 'menu' });
    // Rendered but not shown, so these contents are still waiting when the workflow panel opens.
    // The other panel has to receive its own article.
    waiting.render(document.createElement('article'));
    const { contents } = open('WorkflowPanel', { id: 'p' });
    expect(find('p')!.contains(contents)).toBe(true);
    waiting.remove();
    // Removing the surface also clears away the temporary element, even though the panel was never
    // shown.
    expect(document.querySelector('[id^=tempContainer]')).toBeNull();
  });
});

test('a workflow panel whose id is taken shows the one that has it, and its owner hears that it is gone', () => {
  const next = { id: 'next', location: 'right', Name: 'Next' } as const;
  const closed = vi.fn();
  const first = open('WorkflowPanel', { id: 'p', buttons: [next], onCloseCallback: closed });
  first.surface.hide();
  const gone = vi.fn();
  // The second owner's panel never comes to be, so its closing callback must not run;
  // expect.unreachable fails the test if it does.
  const second = createSurface('WorkflowPanel', { id: 'p', onCloseCallback: () => expect.unreachable() });
  second.onDisposeListener!.addCallback(gone);
  second.render(document.createElement('article'), () => second.show());
  // The second owner hears of it through the dispose listener, once, as soon as it tries to render
  // and show.
  expect(gone).toHaveBeenCalledOnce();
  // The panel is visible again with the first owner's contents, and expect.anything() requires
  // that its button is still there, as it doesn't match null.
  expect([isVisible('p'), find('p')!.contains(first.contents), find('next')]).toEqual([
    true,
    true,
    expect.anything(),
  ]);
  // The second surface has the same id but doesn't own the panel, so its removal must leave the
  // panel alone. The cross then calls back the first owner.
  second.remove();
  expect(isVisible('p')).toBe(true);
  cross('p').click();
  expect(closed).toHaveBeenCalledOnce();
});

test('when a workflow ends, its step goes, and a form that somebody else has opened stays', async () => {
  const form = '<form><input></form>';
  // The event has to bubble, as one from a real keystroke does, to be heard above the input.
  const fill = (id: string) =>
    find(id)!
      .querySelector('input')!
      .dispatchEvent(new InputEvent('input', { bubbles: true }));
  // Three cases: a filled panel with an answers object, which is a step of the workflow; a filled
  // one without; and one in which nothing was entered. Only the second may stay.
  open('WorkflowPanel', { id: 'step', answers: { hasAny: false } }, form);
  open('WorkflowPanel', { id: 'form' }, form);
  open('WorkflowPanel', { id: 'untouched' }, form);
  for (const id of ['step', 'form']) fill(id);
  closeWorkflowPanels();
  // Waits, because the form need not be on show at once when closeWorkflowPanels returns.
  await vi.waitFor(() => expect(isVisible('form')).toBe(true));
  expect([find('step'), find('untouched')]).toEqual([null, null]);
});

describe('what the user does', () => {
  test('the cross of a workflow panel ends a nested workflow, and calls back last', () => {
    const log: string[] = [];
    // Each notification is logged as text, so that its members and its place among the other
    // events are checked by one comparison.
    const executed = { _notify: (event: object) => log.push(JSON.stringify(event)) };
    publish('Qel.Cookbook.Action', { Executed: executed });
    const { WorkflowPanelEvents } = resolveName('Qel.Toolkit.UI.Surfaces' as string);
    const note = ({ action }: { action: string }) => log.push(action);
    // One entry in ProcessArr makes the workflow a nested one. It is set before the panels are
    // opened, whose actions carry it into the store.
    workflow = { ProcessArr: [{}], Workflow: { data: { subprocessId: 's1' } } };
    // With removeOnClose false this panel is only hidden when the closing of the other one closes
    // all.
    open('WorkflowPanel', { id: 'kept', removeOnClose: false });
    open('WorkflowPanel', { id: 'p', onCloseCallback: () => log.push('closed') });
    WorkflowPanelEvents.addCallback(note);
    // Nothing was entered anywhere, so no other panel is in use: the event 'remove' goes out, all
    // panels are closed, the parent workflow is told of the cancelling, and only then is the panel
    // removed and its owner called.
    cross('p').click();
    // The events object outlives the test, so the callback has to be taken off again.
    WorkflowPanelEvents.removeCallback(note);
    expect(log).toEqual(['remove', '{"success":false,"action":"cancel","subprocessId":"s1"}', 'closed']);
    expect(find('p')).toBeNull();
    expect(isVisible('kept')).toBe(false);
  });

  test('the cross of a panel that lies over a workflow’s step closes that panel alone, and each calls back its own owner', () => {
    const log: string[] = [];
    const executed = { _notify: () => log.push('cancelled') };
    publish('Qel.Cookbook.Action', { Executed: executed });
    workflow = { ProcessArr: [{}], Workflow: { data: {} } };
    // The answers object marks this panel as a step. Its hasAny is false, but for a shared object
    // that isn't asked: it counts as in use as soon as a panel with other answers, or with none,
    // is closed.
    open('WorkflowPanel', {
      id: 'step',
      answers: { hasAny: false },
      onCloseCallback: () => log.push('step'),
    });
    open('WorkflowPanel', { id: 'hint', onCloseCallback: () => log.push('hint') });
    open('WorkflowPanel', { id: 'plain' });
    // While the step is there, neither of these two closings may hide it or cancel the workflow,
    // although ProcessArr has an entry.
    cross('plain').click();
    cross('hint').click();
    expect([find('plain'), find('hint'), isVisible('step')]).toEqual([null, null, true]);
    // No other panel is left now, and the step's own answers don't count against it, so this
    // closing cancels the workflow before it calls back.
    cross('step').click();
    expect(log).toEqual(['hint', 'cancelled', 'step']);
  });

  test('a way out asks first when something was entered, also on an earlier panel of the same owner', async () => {
    const form = '<form><input id="note"></form>';
    // One object for both panels: what is entered in the first is noted for the owner, not for the
    // panel.
    const answers = { hasAny: false };
    const first = open('WorkflowPanel', { id: 'first', answers }, form);
    find('note')!.dispatchEvent(new InputEvent('input', { bubbles: true }));
    open('WorkflowPanel', { id: 'second', answers }, form);
    // The first panel and its input are gone, but the question must still come, because nothing
    // has been saved by that.
    first.surface.remove();
    // Presses the button with this label in the open question and waits until the question is
    // gone, so that the next step doesn't meet the old dialog.
    const press = async (label: string) => {
      const buttons = [...document.querySelectorAll<HTMLElement>('dialog[open] .button')];
      buttons.find((button) => button.textContent === label)!.click();
      await vi.waitFor(() => expect(document.querySelector('dialog[open]')).toBeNull());
    };
    // The second form is untouched; the question comes from the shared answers alone. 'Go on'
    // leaves the panel, 'Leave' closes it.
    cross('second').click();
    await press('Go on');
    expect(isVisible('second')).toBe(true);
    cross('second').click();
    await press('Leave');
    await vi.waitFor(() => expect(find('second')).toBeNull());

    // A panel without the shared answers and without entries closes at once, with no question.
    open('WorkflowPanel', { id: 'third' }, form);
    cross('third').click();
    expect(find('third')).toBeNull();

    // Of modals only one is shown; what is saved and gone leaves the panel below it alone.
    open('WorkflowPanel', { id: 'below' }, form);
    // The same rule for modals: entries in step1 make the cross of step2 ask, though step1 has
    // been removed.
    const step1 = open('Modal', { id: 'step1', answers }, form);
    find('step1')!
      .querySelector('input')!
      .dispatchEvent(new InputEvent('input', { bubbles: true }));
    open('Modal', { id: 'step2', answers }, form);
    step1.surface.remove();
    cross('step2').click();
    await press('Leave');
    await vi.waitFor(() => expect(find('step2')).toBeNull());
    // Nothing was entered in this panel, and what was left behind in the modals above it must not
    // make it ask.
    cross('below').click();
    expect(find('below')).toBeNull();
  });

  test('the phone’s back button closes what lies on top, asks before entries are lost, and then leaves the app', async () => {
    // The spies let the real calls through; they only count how often the listener is added and
    // removed.
    const [listen, leave] = [
      vi.spyOn(document, 'addEventListener'),
      vi.spyOn(document, 'removeEventListener'),
    ];
    const press = () => document.dispatchEvent(new Event('backbutton'));
    const question = () => document.querySelector<HTMLElement>('dialog[open]');
    open('WorkflowPanel', { id: 'p' }, '<form><input id="note"></form>');
    find('note')!.dispatchEvent(new InputEvent('input', { bubbles: true }));
    open('Modal', { id: 'news' });
    // The modal lies on top and has no entries, so it goes without a question, and the panel with
    // entries below it isn't touched.
    press();
    expect([find('news'), isVisible('p')]).toEqual([null, true]);
    // The focus is put into the panel first, so that Escape is pressed there. It asks just as the
    // back button does.
    find('note')!.focus();
    await userEvent.keyboard('{Escape}');
    expect(question()).not.toBeNull();
    // With the question open, the back button answers it with staying: the dialog goes and the
    // panel remains.
    press();
    await vi.waitFor(() => expect(question()).toBeNull());
    expect(isVisible('p')).toBe(true);
    // The third press asks again, and this time the entries are given up.
    press();
    question()!.querySelector<HTMLElement>('.is-danger')!.click();
    await vi.waitFor(() => expect(find('p')).toBeNull());
    const times = (spy: typeof listen) => spy.mock.calls.filter(([name]) => name === 'backbutton').length;
    // One listener serves all that was opened, and it is removed once nothing is left to close;
    // from then on the button is no longer handled here.
    await vi.waitFor(() => expect([times(listen), times(leave as any)]).toEqual([1, 1]));
  });

  test('a modal with entries makes room for one that opens by itself, and comes back after it', async () => {
    const closed = vi.fn();
    const params = { id: 'form', preventOutsideClose: true, onCloseCallback: closed };
    const { contents } = open('Modal', params, '<form><input id="note"></form>');
    find('note')!.dispatchEvent(new InputEvent('input', { bubbles: true }));
    // Opened by the program and not by the user, so nothing is asked: the form is hidden with its
    // entries instead of being closed.
    open('Modal', { id: 'news' });
    expect([isVisible('form'), isVisible('news')]).toEqual([false, true]);
    // Whoever logs out is still asked.
    expect(openEntries.some(({ hasAny }) => hasAny)).toBe(true);
    // The modal in between has no entries and is removed for good, while the form goes on waiting
    // behind the newest one.
    open('Modal', { id: 'more' });
    expect(find('news')).toBeNull();
    cross('more').click();
    expect(find('more')).toBeNull();
    // The form returns a little after the last modal has closed, with the very element its owner
    // gave.
    await vi.waitFor(() => expect(isVisible('form')).toBe(true));
    expect(find('form')!.contains(contents)).toBe(true);
    // The tap on the cover is refused because of preventOutsideClose, so no question comes up
    // either.
    page.querySelector<HTMLElement>('.modal-cover')!.click();
    expect(isVisible('form')).toBe(true);

    cross('form').click();
    document.querySelector<HTMLElement>('dialog[open] .is-danger')!.click();
    await vi.waitFor(() => expect(find('form')).toBeNull());
    // Being hidden for the other modals was not a closing; the owner is called once, after the
    // user has confirmed.
    expect(closed).toHaveBeenCalledOnce();
  });

  test('a modal that leads back shows the one before it again when it is closed', async () => {
    open('Modal', { id: 'list' });
    // The list has no entries, so without leadsBack it would be removed here and not hidden.
    open('Modal', { id: 'preview', leadsBack: true });
    expect([isVisible('list'), isVisible('preview')]).toEqual([false, true]);
    cross('preview').click();
    await vi.waitFor(() => expect(isVisible('list')).toBe(true));
    // The way back is used up: closing the list now removes it, and the preview doesn't return.
    cross('list').click();
    expect(find('list')).toBeNull();
  });

  test('the keyboard goes into a panel that opens, and back where it was', async () => {
    const opener = page.appendChild(document.createElement('button'));
    opener.focus();
    open('WorkflowPanel', { id: 'p' });
    // The panel itself gets the focus, not a control inside it.
    await vi.waitFor(() => expect(document.activeElement).toBe(find('p')));
    await userEvent.keyboard('{Escape}');
    expect(find('p')).toBeNull();
    await vi.waitFor(() => expect(document.activeElement).toBe(opener));

    // Each step of a workflow is opened from the one before, which is gone by then.
    const first = open('WorkflowPanel', { id: 'first' }, '<button type="button" id="next"></button>');
    await vi.waitFor(() => expect(document.activeElement).toBe(find('first')));
    // The second panel is opened from a button inside the first, so the place to return to
    // disappears when the first is removed.
    find('next')!.focus();
    const second = open('WorkflowPanel', { id: 'second' });
    first.surface.remove();
    await vi.waitFor(() => expect(document.activeElement).toBe(find('second')));
    second.surface.remove();
    // The focus goes back past the lost button to the element from which the first panel was
    // opened.
    await vi.waitFor(() => expect(document.activeElement).toBe(opener));
    // Appended by hand and not drawn by the containers, so unmounting them wouldn't take it away.
    opener.remove();
  });

  test('what lies behind a modal is out of reach of the keyboard until it closes', () => {
    const behind = page.appendChild(document.createElement('button'));
    const isReached = () => {
      // Calling focus on an element that can't take it does nothing, so the active element tells
      // whether it was within reach.
      behind.focus();
      return document.activeElement === behind;
    };
    const { surface } = open('Modal', { id: 'p' }, '<button type="button" id="within"></button>');
    expect(isReached()).toBe(false);
    find('within')!.focus();
    expect(document.activeElement).toBe(find('within'));
    // One takes the place of the other.
    open('Modal', { id: 'q' });
    // The first modal is removed while the second is open; that must not give the page behind back
    // to the keyboard.
    surface.remove();
    expect(isReached()).toBe(false);
    cross('q').click();
    expect(isReached()).toBe(true);
    behind.remove();
  });

  test('a tap beside a modal closes it, unless its owner forbids that; the cross always does', () => {
    // Looked up once, as the same cover serves both modals of this test.
    const cover = page.querySelector<HTMLElement>('.modal-cover')!;
    const closed = vi.fn();
    open('Modal', { id: 'p', preventOutsideClose: true, onCloseCallback: closed });
    cover.click();
    expect(isVisible('p')).toBe(true);
    cross('p').click();
    expect(find('p')).toBeNull();
    open('Modal', { id: 'q', onCloseCallback: closed });
    cover.click();
    expect(find('q')).toBeNull();
    expect(cover.checkVisibility()).toBe(false);
    // One call for the cross of the first modal and one for the tap beside the second; the refused
    // tap adds none.
    expect(closed).toHaveBeenCalledTimes(2);
  });
});

test('panels that were opened twenty times leave nothing behind, and tell what was in them', () => {
  const store = StoreManager.getStore();
  // Watching starts before the first panel is opened, and the elements are counted at the same
  // point, so that both can be compared with the end.
  const watchers = noteWatchers();
  const elements = document.querySelectorAll('*').length;
  const disposed = vi.fn();
  const kinds: Kind[] = ['Modal', 'WorkflowPanel', 'FullScreenPanel', 'CommandMenuPanel'];
  for (let time = 0; time < 20; time++) {
    for (const kind of kinds) {
      const { surface } = open(kind, { id: 'p' });
      surface.onDisposeListener!.addCallback(disposed);
      // Odd rounds are ended by the owner and even ones by the user, ten of each for every kind,
      // as both ways have to clean up.
      if (time % 2) surface.remove();
      else cross('p').click();
    }
  }
  // 20 rounds of 4 kinds make 80 disposals: each surface tells of its end exactly once, whichever
  // way it was closed.
  expect(disposed).toHaveBeenCalledTimes(20 * kinds.length);
  expect(watchers.size).toBe(0);
  expect(document.querySelectorAll('*').length).toBe(elements);
  const { Modal, WorkflowPanel, FullScreenPanel, CommandMenuPanel } = store.getState().QEL.GC;
  const lists = [
    Modal.modals,
    WorkflowPanel.workflowPanels,
    FullScreenPanel.fullScreenPanels,
    CommandMenuPanel.CommandMenuPanels,
  ];
  // The same id was used in every round, so a panel left in a list would also stand in the way of
  // the next one.
  expect(lists).toEqual([[], [], [], []]);
});

test('what happens to one panel draws none of fifty hidden ones', () => {
  const drawn = vi.fn((_panel: Partial<SurfacePanel>) => null);
  // Takes the place of the containers drawn before the test. The view only records the panel it is
  // given, so its calls tell what was drawn.
  render(<WorkflowPanelContainer>{h(drawn, {})}</WorkflowPanelContainer>, page);
  for (let index = 0; index < 50; index++) {
    // Rendered but never shown, which leaves fifty hidden panels in the list.
    createSurface('WorkflowPanel', { id: `hidden${index}` }).render(document.createElement('p'));
  }
  // Forgets the first drawings, which are needed; only what follows is judged.
  drawn.mockClear();
  const { surface } = open('WorkflowPanel', { id: 'p', onCloseCallback: () => {} });
  surface.hide();
  // Closing all reaches the hidden panels too, but changes nothing for them, so they must not be
  // drawn again.
  dispatch(workflowPanelActions.closeAll());
  surface.remove();
  open('Modal', { id: 'm' });
  // How often the one panel is drawn doesn't matter, hence the set. A single hidden id in it would
  // fail the test.
  expect(new Set(drawn.mock.calls.map(([{ id }]) => id))).toEqual(new Set(['p']));
});
