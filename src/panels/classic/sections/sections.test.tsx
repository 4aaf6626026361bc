/*
 * Checks the section panel from its surface to the page, with a real store and the real view
 * between them. The surface class is resolved by its registered name, and what it dispatches is
 * read back from both the store and the DOM. Each test starts with a fresh store, and the view is
 * unmounted after it.
 */
import { render } from 'preact';
import { combineReducers } from 'redux';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { resolveName } from '../../../foundation/names/names.ts';
import { asynchronousActions } from '../../../foundation/store/store.ts';
import { StoreManager } from '../../../foundation/store/store-manager.ts';
import type { SurfaceContainer } from '../../../surfaces/container.ts';
import '../../names.ts';
import { sectionPanelReducer } from './reducer.ts';
import { SectionPanelContainer } from './sections-view.tsx';

const page = document.body.appendChild(document.createElement('main'));
const find = (selector: string) => page.querySelector<HTMLElement>(selector);
const panels = () => StoreManager.get('QEL.GC.SectionPanel')!.panels;
const make = (params: object): SurfaceContainer =>
  new (resolveName('Qel.Toolkit.UI.Surfaces.Panel' as string))(params);

function contentsOf(id: string): HTMLElement {
  const element = document.createElement('div');
  element.id = id;
  element.innerHTML = `<b class="title">Title &amp; of ${id}</b>`;
  return element;
}

beforeEach(() => {
  vi.spyOn(console, 'debug').mockImplementation(() => {});
  const GC = combineReducers({ SectionPanel: sectionPanelReducer } as any);
  StoreManager.init({ QEL: combineReducers({ GC } as any) }, asynchronousActions);
  render(<SectionPanelContainer />, page);
});
afterEach(() => render(null, page));

test('a panel shows the section that was rendered last, and each only once', () => {
  const panel = make({ panelId: '', location: 0, isCollapsed: false });
  // An empty panelId and a location of 0 fall back to the defaults, while false for isCollapsed is
  // kept.
  expect(panels()).toMatchObject([{ id: 'DetailPanel', location: 'details', isCollapsed: false }]);
  const [one, two] = [contentsOf('one'), contentsOf('two')];
  const shown = vi.fn();
  for (const contents of [one, two, one]) panel.render(contents, shown);
  // Rendering one again removes its section and adds it at the end: one, two, one leaves two, one.
  expect(panels()[0].sections.map(({ id }: any) => id)).toEqual(['two_section', 'one_section']);
  expect(shown).toHaveBeenCalledTimes(3);
  expect([one, two].map((each) => each.checkVisibility())).toEqual([true, false]);
  expect(find('h2')!.textContent).toBe('Title & of one');
  find('#close_button_DetailPanel')!.click();
  expect(find('#DetailPanel')!.ariaHidden).toBe('true');
});

test('a panel gives way to the next one of its name, which its late end does not touch', () => {
  const disposed = vi.fn();
  const first = make({});
  first.onDisposeListener!.addCallback(disposed);
  first.render(contentsOf('x'));
  first.render(contentsOf('x'));
  expect(disposed).not.toHaveBeenCalled();
  make({}).render(contentsOf('x'));
  // By now the second surface owns the panel. The first was disposed when its section object was
  // replaced, so this must neither remove the panel nor notify again.
  first.remove();
  expect([disposed.mock.calls.length, find('#DetailPanel #x')?.checkVisibility()]).toEqual([1, true]);
});

test('opened and closed fifty times, it leaves nothing behind', () => {
  const count = () => document.querySelectorAll('*').length;
  // Counted with the empty view in place, so only what the panels add can make a difference.
  const before = count();
  const disposed = vi.fn();
  for (let time = 0; time < 50; time++) {
    const panel = make({});
    panel.onDisposeListener!.addCallback(disposed);
    // Removes the panel from within its own render, before the section is made active.
    panel.render(contentsOf('x'), () => panel.remove());
  }
  expect([count(), disposed.mock.calls.length, panels().length]).toEqual([before, 50, 0]);
});
