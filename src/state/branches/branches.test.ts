/*
 * Feeds the branch reducers with actions from their own creators and compares the states that come
 * out. Most cases go through run, which starts at the initial state and freezes every result, so a
 * reducer that writes into its old state fails. Others check identity: an action without effect
 * has to give back the very same state object, and the legend has to hold the caller's own layer.
 */
import { describe, expect, test } from 'vitest';
import { addCardList, cardListReducer, removeCardList } from './card-list.ts';
import { configReducer, setConfig } from './config.ts';
import * as detailPanel from './detail-panel.ts';
import * as legend from './legend-panel.ts';
import { MODE, mainContainerReducer, setMode, toggleSlideMenu } from './main-container.ts';
import { addMenuItems, createMenu, menuReducer, removeMenuItems } from './menu.ts';
import * as search from './search-toolbar.ts';
import * as sidePanel from './side-panel.ts';

/** Runs actions from the initial state on; frozen states show that none is changed in place. */
function run(reducer: (state: any, action: any) => any, ...actions: object[]): any {
  // Inner objects are frozen before their holder, and arrays are covered as well. Records carried
  // by an action, such as sites, get frozen too once a state holds them. The recursion keeps no
  // list of what it has visited, so a state must not contain cycles.
  const freeze = (value: any): any => {
    for (const inner of Object.values(value)) if (inner && typeof inner === 'object') freeze(inner);
    return Object.freeze(value);
  };
  // No reducer is expected to know INIT, so together with the undefined state it brings out the
  // initial state. Modules run in strict mode, where writing to a frozen object throws instead of
  // passing silently.
  return [{ type: 'INIT' }, ...actions].reduce(
    (state: any, action) => freeze(reducer(state, action)),
    undefined,
  );
}

const sites = { name: 'sites' } as any;
const notes = { name: 'notes' } as any;
const hit = { value: '12 Elm St' };

// Each row holds a title, a reducer, its actions in order and the whole final state. The
// comparison is toEqual, which treats a property that is undefined like one that is missing, so
// "options: undefined" doesn't prove that the key exists. The panel id "constructor" is chosen
// because plain objects inherit that name: it must work as an ordinary key.
test.each([
  [
    'closing the detail panel keeps its connection',
    detailPanel.detailPanelReducer,
    [detailPanel.show(sites, 'LOCAL', { title: 'Site' }), detailPanel.close()],
    { status: 'DETAILPANEL_CLOSE', recordSet: null, connectionId: 'LOCAL', options: null },
  ],
  [
    'clearing it leaves it drawn',
    detailPanel.detailPanelReducer,
    [detailPanel.show(sites), detailPanel.clear()],
    { status: 'DETAILPANEL_CLEAR', recordSet: null, connectionId: undefined, options: null },
  ],
  [
    'ending the search keeps the suggestions',
    search.searchToolbarReducer,
    [search.setAutocompleteResult([hit]), search.disableSearch()],
    { recordArray: [hit], selectedRecord: null, isSearching: false },
  ],
  [
    'a filter ends the search unless it says otherwise itself',
    search.searchToolbarReducer,
    [search.enableSearch(), search.setFilter({ apnFilter: true }), search.setFilter({ isSearching: true })],
    { recordArray: [], selectedRecord: null, isSearching: true, apnFilter: true },
  ],
  [
    'a second configuration is laid over the first',
    configReducer,
    [setConfig({ login: 'ada', ConnectionId: 'MX' }), setConfig({ ConnectionId: 'LOCAL' })],
    { login: 'ada', ConnectionId: 'LOCAL' },
  ],
  [
    'a configuration may write yes as a text, one entry without a list, and an empty list as an empty text',
    configReducer,
    [
      setConfig({
        syncParams: { syncOnStartup: 'True', syncCycleTime: '60' },
        localCacheTables: {
          tableName: 'Notes',
          resource: 'a/Notes',
          optional: 'false',
          ignoreSyncErrors: '',
        },
        menusToLoad: { menuType: 'Card' },
        layersToLoad: '',
      } as any),
    ],
    {
      syncParams: { syncOnStartup: true, syncCycleTime: '60' },
      localCacheTables: [{ tableName: 'Notes', resource: 'a/Notes', optional: false }],
      menusToLoad: [{ menuType: 'Card' }],
      layersToLoad: [],
    },
  ],
  [
    'choosing a mode takes the menu in',
    mainContainerReducer,
    [toggleSlideMenu(), setMode(MODE.SEARCH)],
    { mode: 'MODE_SEARCH', menuIsShown: false },
  ],
  [
    'a known card list changes in its place',
    cardListReducer,
    [
      addCardList(sites, 'MX', 'Site'),
      addCardList(notes, 'MX', 'Note'),
      addCardList(notes, 'LOCAL', 'Site', { a: 1 }),
    ],
    {
      sections: [
        { id: 'Site', recordSet: notes, connectionId: 'LOCAL', options: { a: 1 } },
        { id: 'Note', recordSet: notes, connectionId: 'MX', options: {} },
      ],
    },
  ],
  [
    'a side panel is closed by its id',
    sidePanel.sidePanelReducer,
    [
      sidePanel.show(sites, 'MX', 'Site'),
      sidePanel.show(notes, 'MX', 'constructor'),
      sidePanel.close('Site'),
    ],
    { panels: { constructor: { recordSet: notes, connectionId: 'MX', options: undefined } } },
  ],
])('%s', (_name, reducer, actions, expected) => {
  expect(run(reducer as any, ...actions)).toEqual(expected);
});

test('the legend holds the layers themselves, one for each id', () => {
  const layer = { id: 'parcels', visible: false };
  // The reducer is called directly, since run would freeze the layer along with the state that
  // holds it.
  const state = legend.legendReducer(undefined, legend.updateLayer(layer));
  const again = legend.legendReducer(state, legend.updateLayer(layer));
  // Two updates with the same id leave one entry.
  expect(Object.values(again.qelLayers)).toEqual([layer]);
  // toBe asks for the same object and not an equal one: a reducer that copied the layer would pass
  // the line above and fail here.
  expect(again.qelLayers.parcels).toBe(layer);
});

// The ids "toString" and "constructor" exist on every plain object by inheritance. A reducer that
// looked them up without asking for own keys would believe it had found something and build a new
// state.
test.each([
  ['removing a layer that the legend lacks', legend.legendReducer, legend.removeLayer({ id: 'toString' })],
  ['removing a card list that is not there', cardListReducer, removeCardList('Site')],
  ['closing a panel that is not open', sidePanel.sidePanelReducer, sidePanel.close('constructor')],
  [
    'removing an item of a missing section',
    menuReducer,
    removeMenuItems({ id: 'a', List: 'none' }, 'Settings'),
  ],
  ['a foreign action', menuReducer, { type: 'SET_CONFIG' }],
])('%s gives the same state back', (_name, reducer, action) => {
  // With no actions given, this is the frozen initial state.
  const state = run(reducer as any);
  // Equal content is not enough. Code that compares states by reference would take a new object
  // for a change.
  expect((reducer as any)(state, action)).toBe(state);
});

describe('menus', () => {
  const tools = {
    isSection: true,
    Id: 'Tools',
    Label: 'Tools',
    children: [{ id: 'draw' }, { id: 'measure' }],
  };

  test('items gather in their sections, and a section keeps what its header declares', () => {
    // The second createMenu drops "old" and starts the menu afresh. The header without an Id opens
    // no section, "help" and "about" name no List and share one section, "print" joins Tools, and
    // "draw" leaves it.
    const { menus, params } = run(
      menuReducer,
      createMenu({ id: 'old' }, 'Settings'),
      createMenu([tools, { isSection: true, Label: 'No id' }, { id: 'help' }], 'Settings', { wide: true }),
      addMenuItems({ id: 'print', List: 'Tools' }, 'Settings'),
      addMenuItems({ id: 'about' }, 'Settings'),
      removeMenuItems({ id: 'draw', List: 'Tools' }, 'Settings'),
    ).Settings;
    // Sections are lists in the order in which they came up, so the result has Tools first and the
    // unnamed items second.
    const ids = Object.values<any>(menus).map((section) => section.map(({ id }: any) => id));
    expect(ids).toEqual([
      ['measure', 'print'],
      ['help', 'about'],
    ]);
    // Label sits on the list itself as an extra property, which a plain spread or filter would
    // lose. It must survive both the adding of "print" and the removal of "draw".
    expect(menus.Tools.Label).toBe('Tools');
    expect(params).toEqual({ wide: true });
  });

  test('a declared section replaces the one of the same name, in its place', () => {
    const state = run(
      menuReducer,
      createMenu([tools, { id: 'x', List: 'Other' }], 'Settings'),
      addMenuItems({ isSection: true, Id: 'Tools', Label: 'New', children: [{ id: 'undo' }] }, 'Settings'),
    );
    // Tools keeps the first place although it was declared anew after Other existed.
    expect(Object.keys(state.Settings.menus)).toEqual(['Tools', 'Other']);
    // Index, length and Label are checked on one object because a section is a list with
    // properties of its own. Length 1 shows that "draw" and "measure" are gone and not merged with
    // "undo".
    expect(state.Settings.menus.Tools).toMatchObject({ 0: { id: 'undo' }, length: 1, Label: 'New' });
  });
});
