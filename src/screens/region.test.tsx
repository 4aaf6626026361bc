/*
 * Checks what lies over what around the legend, and where the keyboard goes when it opens and
 * closes. Only a real browser can tell, so the style sheets are loaded, the window is resized, and
 * the page is asked which element is on top or visible. The tests share one page element; each
 * sets up the store again before it renders, and the page is emptied afterwards.
 */
import './main-screen.css';
import { render } from 'preact';
import { afterEach, expect, test, vi } from 'vitest';
import { page as browser } from 'vitest/browser';
import { StoreManager } from '../foundation/store/store-manager.ts';
import { FullScreenPanelContainer, WorkflowPanelContainer } from '../panels/containers.tsx';
import { FullScreenPanelSurface, WorkflowPanelSurface } from '../panels/surfaces.ts';
import { RecordSet } from '../records/record-set.ts';
import { setupQelStore } from '../start/store-tree.ts';
import * as details from '../state/branches/detail-panel.ts';
import * as legend from '../state/branches/legend-panel.ts';
import { LegendPanel } from './legend/legend-panel.tsx';
import './menus/map-menu.css';

vi.spyOn(console, 'debug').mockImplementation(() => {});
vi.spyOn(console, 'error').mockImplementation(() => {});

const page = document.body.appendChild(document.createElement('main'));
const toggleLegend = () => StoreManager.getStore().dispatch(legend.toggle());

/**
 * The panel is shown only when render reports that it is ready. It is returned because the caller
 * has to remove it.
 */
function openStep(
  answers: object,
  Panel: typeof WorkflowPanelSurface | typeof FullScreenPanelSurface = WorkflowPanelSurface,
) {
  const panel = new Panel({ answers: answers as any, buttons: [] });
  panel.render(document.createElement('p'), () => panel.show());
  return panel;
}

/** Whether a touch in the middle of the legend reaches it. */
function isLegendInReach(): boolean {
  // Both calls use window coordinates. If something covers the middle, that element is found
  // instead and contains() gives false.
  const element = page.querySelector('.width-80')!;
  const { left, top, width, height } = element.getBoundingClientRect();
  return element.contains(document.elementFromPoint(left + width / 2, top + height / 2));
}

afterEach(async () => {
  render(null, page);
  // Sets the window back to the size of a phone, because the next test may not choose one itself.
  await browser.viewport(390, 844);
});

test.each([
  ['beside a tablet’s', 1024, 768],
  ['before a narrow tablet’s', 768, 1024],
  ['before a phone’s', 390, 844],
])('what is opened stands %s step until a map or other work covers it', async (_where, width, height) => {
  await browser.viewport(width, height);
  setupQelStore();
  render(
    <div class="off-canvas-wrap">
      <WorkflowPanelContainer />
      <FullScreenPanelContainer />
      <div class="inner-wrap">
        <div class="wrapper-panel id-wrapper-body">
          <LegendPanel />
        </div>
      </div>
    </div>,
    page,
  );
  // The object itself marks the work: steps that share it belong to one visit. The equal-looking
  // object further down is another one and so counts as other work.
  const visit = { hasAny: false };
  const first = openStep(visit);
  toggleLegend();
  await expect.poll(isLegendInReach).toBe(true);
  // The next step opens before the former one is removed, so the visit is never without a panel,
  // and the legend opened beside it stays.
  const second = openStep(visit);
  first.remove();
  await expect.poll(isLegendInReach).toBe(true);
  // A full-screen step covers the legend without closing it: when an ordinary step of the same
  // visit follows, the legend is in reach again.
  const withMap = openStep(visit, FullScreenPanelSurface);
  second.remove();
  await expect.poll(isLegendInReach).toBe(false);
  const third = openStep(visit);
  withMap.remove();
  await expect.poll(isLegendInReach).toBe(true);
  const other = openStep({ hasAny: false });
  await expect.poll(isLegendInReach).toBe(false);
  other.remove();
  third.remove();
  await expect.poll(isLegendInReach).toBe(true);
  // The back button of the device closes the legend, in the same turn.
  document.dispatchEvent(new Event('backbutton'));
  expect(page.querySelector('.width-80')).toBeNull();
});

test('the legend stays above the card over which it was opened, and makes room for the next one', () => {
  setupQelStore();
  render(<LegendPanel />, page);
  const showCard = () => StoreManager.getStore().dispatch(details.show(new RecordSet(['_QEL_ID'])));
  showCard();
  toggleLegend();
  expect(page.querySelector('.width-80')).not.toBeNull();
  // The same action as before, but now the legend is open, so it gives way.
  showCard();
  expect(page.querySelector('.width-80')).toBeNull();
});

test('the keyboard comes back to where the legend was opened from', async () => {
  setupQelStore();
  render(
    <>
      <button type="button">Layers</button>
      <LegendPanel />
    </>,
    page,
  );
  const opener = page.querySelector('button')!;
  opener.focus();
  toggleLegend();
  const region = await vi.waitUntil(() => page.querySelector<HTMLElement>('.width-80'));
  // Makes the region focusable by script. The focus has to be inside the legend before it closes;
  // otherwise it would still be on the opener, and the last check would prove nothing.
  region.tabIndex = -1;
  region.focus();
  toggleLegend();
  await vi.waitFor(() => expect(document.activeElement).toBe(opener));
});

test.each([
  ['phone', 390, false],
  ['tablet', 768, true],
])(
  'map buttons below the legend of a %s are out of the keyboard’s reach',
  async (_device, width, isInReach) => {
    await browser.viewport(width, 844);
    setupQelStore();
    render(
      <div class="wrapper-panel">
        <nav class="map-buttons">
          <button type="button">Layers</button>
        </nav>
        <div class="panel id-panel-details" />
        <LegendPanel />
      </div>,
      page,
    );
    const opener = page.querySelector('button')!;
    opener.focus();
    toggleLegend();
    // An element with visibility: hidden can't take the focus, so this tells whether the button is
    // within the keyboard's reach.
    const canBeFocused = () => opener.checkVisibility({ visibilityProperty: true });
    await expect.poll(canBeFocused).toBe(isInReach);
    page.querySelector<HTMLElement>('.width-80 button')!.focus();
    toggleLegend();
    // On a phone the button is hidden while the legend is open, so it can take the focus only
    // after it has become visible again; hence the waiting.
    await vi.waitFor(() => expect(document.activeElement).toBe(opener));
  },
);
