/*
 * Runs real actions through the panel reducers and checks the branch that results. `branchOf`
 * stands in for the store: it holds one state, feeds it each action in turn and offers short views
 * of the panels. The tables run one scenario over several kinds, so that their rows show where the
 * kinds differ.
 */
import { expect, test } from 'vitest';
import { PANEL_ACTIONS } from './actions.ts';
import {
  COMMAND_MENU_PANEL,
  FULL_SCREEN_PANEL,
  MODAL,
  MODAL_V2,
  type PanelKind,
  WORKFLOW_PANEL,
} from './kinds.ts';
import {
  CommandMenuPanelReducer,
  fullScreenPanelReducer,
  modalReducer,
  modalReducerV2,
  workflowPanelReducer,
} from './reducers.ts';
import type { PanelBranch, SurfacePanel } from './types.ts';

/**
 * The kind objects themselves are the keys, so a lookup needs the very object from kinds.ts, not a
 * copy.
 */
const REDUCERS = new Map([
  [MODAL, modalReducer],
  [MODAL_V2, modalReducerV2],
  [WORKFLOW_PANEL, workflowPanelReducer],
  [FULL_SCREEN_PANEL, fullScreenPanelReducer],
  [COMMAND_MENU_PANEL, CommandMenuPanelReducer],
]);

/** A branch of one kind, and what its panels look like in short. */
function branchOf(kind: PanelKind) {
  const reduce = REDUCERS.get(kind)!;
  const actions = PANEL_ACTIONS.get(kind)!;
  // An undefined state makes the reducer fall back on its own default, an empty list under the
  // kind's list name.
  let state = reduce(undefined, { type: '' });
  const panels = () => state[kind.list] as SurfacePanel[];
  return {
    actions,
    // A getter, since `do` replaces the state: a plain property would keep showing the first one.
    get state(): PanelBranch {
      return state;
    },
    panels,
    list: () => panels().map(({ id, isHidden }) => `${id} ${isHidden ? 'hidden' : 'shown'}`),
    do(...all: { type: string }[]) {
      for (const action of all) state = reduce(state, action);
    },
    // `more` comes last and so overrides the defaults, as with `isHidden: false`. It calls
    // `this.do`, so it must be called on the branch and not be taken out of it.
    create(id: string, more: Partial<SurfacePanel> = {}, onCloseCallback?: () => void) {
      const panel = { id, isHidden: true, removeOnClose: true, pages: [], currentPage: 'wfsID1', ...more };
      this.do(actions.create({ [kind.panelField]: panel, onCloseCallback }));
    },
  };
}

test.each([
  [MODAL, ['one', 'two', 'one again'], 'second'],
  [FULL_SCREEN_PANEL, ['one', 'two', 'one again'], 'second'],
  [WORKFLOW_PANEL, ['one', 'two'], 'first'],
  [COMMAND_MENU_PANEL, ['two', 'one again'], 'second'],
])('a second $name of the same id', (kind, titles, heldCallback) => {
  const callbacks = { first: () => {}, second: () => {} };
  const branch = branchOf(kind);
  branch.create('1', { title: 'one' }, callbacks.first);
  branch.create('2', { title: 'two' }, callbacks.first);
  branch.create('1', { title: 'one again' }, callbacks.second);
  expect(branch.panels().map(({ title }) => title)).toEqual(titles);
  // The cast only satisfies the type checker; the key may be "second" at run time. A workflow
  // panel keeps the first callback, because the ignored creation changes nothing in the branch.
  expect(branch.state.onCloseCallback).toBe(callbacks[heldCallback as 'first']);
});

test.each([
  [MODAL, false],
  [FULL_SCREEN_PANEL, false],
  [WORKFLOW_PANEL, true],
  [COMMAND_MENU_PANEL, true],
])('with one of two shown panels closed, whether a $name counts as open', (kind, isOpen) => {
  const branch = branchOf(kind);
  const { open, close, remove } = branch.actions;
  branch.create('a');
  branch.create('b');
  branch.do(open('a'), open('b'), close('a'));
  expect(branch.state.isOpen).toBe(isOpen);
  expect(branch.list()).toEqual(['a hidden', 'b shown']);
  branch.do(open('a'), remove('a'));
  expect(branch.state.isOpen).toBe(false);
  expect(branch.list()).toEqual(['b shown']);
});

test('closing all drops what is shown and may go, and hides the rest', () => {
  const branch = branchOf(FULL_SCREEN_PANEL);
  branch.create('a', { isHidden: false });
  branch.create('b', { isHidden: false, removeOnClose: false });
  branch.create('c');
  // Panel c is hidden already, so closing all must keep it as the same object, though its
  // `removeOnClose` is true.
  const [, , waiting] = branch.panels();
  branch.do(branch.actions.closeAll());
  expect(branch.list()).toEqual(['b hidden', 'c hidden']);
  expect(branch.panels()[1]).toBe(waiting);
});

test.each([
  [MODAL, undefined],
  [WORKFLOW_PANEL, true],
])('a command takes its slot in the bar of its page: $name', (kind, hasCommands) => {
  const branch = branchOf(kind);
  const { addPage, addCommand } = branch.actions;
  const command = (location: 'left' | 'right', id: string) => ({ location, id });
  // Both `back` and `undo` go to the left slot, so the later `undo` is the one that stays.
  const [back, undo, next] = [command('left', 'back'), command('left', 'undo'), command('right', 'next')];
  branch.create('a');
  branch.do(addPage('a', 'wfsID1'), addPage('a', 'wfsID2'));
  for (const entry of [back, undo, next]) branch.do(addCommand('a', 'wfsID1', 'footerOne', entry));
  // No page is called "none", so this command lands nowhere and no `footerTwo` appears.
  branch.do(addCommand('a', 'none', 'footerTwo', back));
  const page = { wfsId: 'wfsID1', footerOne: { left: undo, right: next } };
  expect(branch.panels()[0]).toMatchObject({ pages: [page, { wfsId: 'wfsID2' }] });
  expect(branch.panels()[0].hasCommands).toBe(hasCommands);
  // Adding a page again drops its commands and moves it to the end.
  branch.do(addPage('a', 'wfsID1'));
  expect(branch.panels()[0].pages).toEqual([{ wfsId: 'wfsID2' }, { wfsId: 'wfsID1' }]);
});

test('actions of another kind leave the very same branch', () => {
  const branch = branchOf(MODAL);
  const before = branch.state;
  branch.do(PANEL_ACTIONS.get(MODAL_V2)!.closeAll(), { type: 'OTHER' });
  expect(branch.state).toBe(before);
});
