/*
 * Drives the classic surface containers against a live document and checks what a user would see
 * and what the owner hears. Containers are made through the factory by name, as configurations do
 * it, and most tests go through one helper that draws contents, shows them and counts disposals.
 * The factory's table, the published names and the document body are shared by all tests, so hooks
 * reset the table and the body, and tests that publish a global name take it back themselves.
 * Several checks need real layout, and closings or page changes that end later are waited for.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { publish, publishGlobal, Qel, resolveName } from '../../foundation/names/names.ts';
import { buildApplicationContext, publishApplication } from '../../state/application-context.ts';
import type { SurfaceContainer } from '../container.ts';
import { SurfaceContainerFactory } from '../container-factory.ts';
import '../names.ts';
import { precompiledTemplates } from '../../cards/templates/engine.ts';
import type { ShowMoreResults } from './more-results.ts';

const { surfaceContainers } = SurfaceContainerFactory;
const find = (selector: string) => document.querySelector<HTMLElement>(selector);
const isSeen = (element: Element | null) => element?.checkVisibility({ visibilityProperty: true }) === true;

/** As configurations do it: registered under a name of its own, and asked for by that. */
function make<Kind = SurfaceContainer>(kind: string, params: object): Kind {
  // The key is lower case while the wish below names the kind in its own spelling, so
  // "ClassicUIDialog" is stored as "classicuidialog".
  surfaceContainers[kind.toLowerCase()] = resolveName(`Qel.Toolkit.UI.Surfaces.${kind}` as string);
  let made: unknown;
  const wish = { surfaceContainerType: kind, ...params };
  // The result is read straight after this call, so the helper relies on the factory calling back
  // before it returns.
  new SurfaceContainerFactory().createSurfaceContainer(wish, (container) => {
    made = container;
  });
  return made as Kind;
}

function contentsOf(text: string): HTMLElement {
  const element = document.createElement('p');
  element.textContent = text;
  return element;
}

function open(kind: string, params: object, text = 'Contents') {
  const container = make(kind, params);
  const disposed = vi.fn();
  // Bound before the first render, so that no disposal can slip by uncounted.
  container.onDisposeListener!.addCallback(disposed);
  const contents = contentsOf(text);
  // Showing from within the callback means that the contents have been put in place by then, if
  // there was a frame for them.
  container.render(contents, () => container.show());
  return { container, contents, disposed };
}

beforeEach(() => {
  vi.spyOn(console, 'debug').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
  document.body.replaceChildren();
  publishApplication(buildApplicationContext({ id: 'MX' } as any), '');
});
afterEach(() => {
  vi.restoreAllMocks();
  // Keys are deleted one by one because the table belongs to the factory; a new object here would
  // leave the factory with the old entries.
  for (const kind of Object.keys(surfaceContainers)) delete surfaceContainers[kind];
});

describe('a window', () => {
  const close = () => find('.dialog-close')!.click();

  test('shows what it is given until the user closes it', async () => {
    // Quotes and angle brackets would spoil markup if they got into it unescaped; the title has to
    // come back character for character.
    const { contents, disposed } = open('ClassicUIDialog', { title: 'Parcel "7"', id: '<b>' });
    expect(isSeen(contents)).toBe(true);
    expect(find('.dialog-title')!.textContent).toBe('Parcel "7"');
    close();
    await vi.waitFor(() => expect(disposed).toHaveBeenCalledTimes(1));
    expect(find('dialog')).toBeNull();
  });

  test('that stays is used by the next one, whose predecessor hears that its contents are gone', async () => {
    // The id lets a later container find the window, and keeping it on close leaves it in the
    // document to be found.
    const kept = { containerId: 'kept', removeOnClose: false, retainPosition: true };
    const first = open('ClassicUIDialog', kept, 'One');
    const second = open('ClassicUIDialog', kept, 'Two');
    // The second constructor finds the element "kept" and disposes of the first owner before it
    // takes over, hence one call against none.
    expect([first.disposed.mock.calls.length, second.disposed.mock.calls.length]).toEqual([1, 0]);
    // The first container no longer owns the window, so its removal must neither close it nor
    // notify a second time.
    first.container.remove();
    expect(isSeen(second.contents)).toBe(true);
    // This closing is counted as the owner's own. When its end is heard after the third container
    // has taken over, the count drops from 1 to 0 instead of the third one being removed.
    second.container.remove();
    const third = open('ClassicUIDialog', kept, 'Three');
    // The end of the former closing is still to come, and is none of the third one's.
    await new Promise((resolve) => setTimeout(resolve, 50));
    expect(third.disposed).not.toHaveBeenCalled();
    expect(document.querySelectorAll('dialog')).toHaveLength(1);
    expect(find('#kept')!.textContent).toBe('Three');
    third.container.remove();
    expect(first.disposed).toHaveBeenCalledTimes(1);
    // The window is closed and emptied but stays in the document, since it was not to be removed
    // on close.
    expect([(find('dialog') as HTMLDialogElement).open, find('#kept')!.childElementCount]).toEqual([
      false,
      0,
    ]);
  });

  test('without a frame to draw calls back and stays as it is', () => {
    const frame = precompiledTemplates.get('dialogclassicuitemplate')!;
    precompiledTemplates.delete('dialogclassicuitemplate');
    const { contents } = open('ClassicUIDialog', {});
    // Put back before the expectations, so that a failing one cannot leave later tests without the
    // template.
    precompiledTemplates.set('dialogclassicuitemplate', frame);
    expect([contents.isConnected, (find('dialog') as HTMLDialogElement).open]).toEqual([false, true]);
  });
});

describe('a summary', () => {
  const record = { _QEL_ID: '7', _DESCRIPTOR: 'The "Mill"' };

  // Runs after the outer hook, which empties the body. The host must exist before a summary is
  // made, because the constructor looks it up.
  beforeEach(() => {
    document.body.innerHTML = '<div id="host"></div>';
  });

  test('lives in its place, and tells of its coming and going unless it is asked not to', () => {
    const summary = make<any>('Summary', { selector: '#host', record });
    const heard: string[] = [];
    for (const name of ['opened', 'closed', 'onDisposeListener']) {
      summary[name].addCallback(() => heard.push(name));
    }
    const done = vi.fn();
    summary.render(contentsOf('Contents'), done);
    expect(find('#host')!.textContent).toMatch(/The "Mill"\s+Contents/);
    expect(isSeen(find('.js-popout_card'))).toBe(false);
    // A false in the callback's place silences the events, so after both calls only the "opened"
    // from rendering has been heard.
    summary.hide(false);
    summary.show(false);
    expect([heard, done.mock.calls]).toEqual([['opened'], [[true]]]);
    summary.render(contentsOf('Contents'));
    find('.js-close_card')!.click();
    expect(heard).toEqual(['opened', 'opened', 'closed', 'onDisposeListener']);
    // Silent removal skips "closed" but still notifies of disposal, even for a summary that was
    // already removed; the four earlier entries are cut off by the slice.
    summary.remove(false);
    expect(heard.slice(4)).toEqual(['onDisposeListener']);
    expect(find('#host')!.childElementCount).toBe(0);
  });

  test('offers a window with the whole record where there is room for one', () => {
    const context = Qel.CommandContext;
    vi.spyOn(context, 'appVersion', 'get').mockReturnValue('desktop' as any);
    // The pop-out command asks for the surface type "Details", so the window is registered under
    // that name too.
    surfaceContainers.details = resolveName('Qel.Toolkit.UI.Surfaces.ClassicUIDialog' as string);
    open('Summary', { selector: '#host', record });
    find('.js-popout_card')!.click();
    expect(find('#SubjectSummary')!.closest('dialog')!.textContent).toContain('The "Mill"');
  });

  test('switches the systems of its layer where the deployment has some', () => {
    let active = false;
    const toggle = vi.fn((_records, done) => {
      active = !active;
      done();
    });
    class EditSystems {
      isEnabled = () => true;
      getState = () => ({ active });
      exec = toggle;
    }
    publish('Qel.Toolkit.Commands.EditSystems', EditSystems);
    const summary = make('Summary', { selector: '#host' });
    // The frame was drawn when the summary was made, so the switch can be added now; rendering
    // then looks for it.
    find('.summary-content')!.insertAdjacentHTML(
      'beforebegin',
      '<div class="js-system_toggle"><input type="checkbox" id="system_switch"></div>',
    );
    document.body.insertAdjacentHTML('beforeend', '<a class="js-click" selector="#system_switch"></a>');
    summary.render(contentsOf(''));
    // Rendering twice shows that the earlier listeners are taken off. If they stayed, one click on
    // the link would reach the box twice and run the command four times, ending switched off.
    summary.render(contentsOf(''));
    find('.js-click')!.click();
    publish('Qel.Toolkit.Commands.EditSystems', undefined);
    expect((find('#system_switch') as HTMLInputElement).checked).toBe(true);
    summary.remove();
    // The link stands outside the host and outlives the summary, yet must not reach the command
    // any more.
    find('.js-click')!.click();
    expect(toggle).toHaveBeenCalledTimes(1);
  });
});

test('a page covers the others until the user goes back', async () => {
  const places = vi.fn();
  publishGlobal('setupLogActivityToolbar', places);
  const first = open('Page', { title: 'First', animation: 1 });
  // The name can go at once because the first page, with none before it, is drawn within the call
  // above.
  publishGlobal('setupLogActivityToolbar', undefined);
  expect(Object.keys(places.mock.calls[0][1])).toEqual([
    'chemicalSurface',
    'otherSurface',
    'culturalSurface',
    'physicalSurface',
  ]);
  expect(find('.pt-page-moveFromRight')).not.toBeNull();
  // It waits for the first one, which is still on its way.
  const second = open('Page', { title: 'Second' });
  // The second page comes in the default way, which fades it in; once no element has that class,
  // it has arrived.
  await vi.waitFor(() => expect(isSeen(second.contents) && !find('.pt-page-fadeIn')).toBe(true));
  expect([isSeen(first.contents), isSeen(second.contents)]).toEqual([false, true]);
  // A hit test, because an element can count as visible while another one lies over it.
  expect(
    second.contents.contains(document.elementFromPoint(20, second.contents.getBoundingClientRect().top + 5)),
  ).toBe(true);
  expect(first.contents.closest('.pt-page')!.textContent).toMatch(/First\s+Contents/);

  // Each page has a control with this id, so the search is confined to the second page.
  second.contents.closest('.pt-page')!.querySelector<HTMLElement>('#close-list-view')!.click();
  // Disposal is heard at once, whereas the element leaves only when its way out has ended.
  expect(second.disposed).toHaveBeenCalledTimes(1);
  await vi.waitFor(() => expect(second.contents.isConnected).toBe(false));
  expect(isSeen(first.contents)).toBe(true);
  document.dispatchEvent(new Event('backbutton'));
  // With the last page gone only the empty one is left, and then the wrapper is removed as well.
  await vi.waitFor(() => expect(find('#page-container')).toBeNull());
  expect([first, second].map(({ disposed }) => disposed.mock.calls.length)).toEqual([1, 1]);
});

test('a balloon points at its place on the map, and resets the map when it goes', () => {
  const reset = vi.fn();
  publishGlobal('resetBalloonAndShape', reset);
  document.body.innerHTML = '<div id="host">old</div>';
  const params = { selector: '#host', pos: { absX: 150, absY: 300 }, title: 'Parcel' };
  const { container, contents, disposed } = open('Balloon', params);
  const box = contents.closest('.balloon')!.getBoundingClientRect();
  expect([isSeen(contents), find('#summary')!.className]).toEqual([true, 'mapBalloonContent']);
  expect(box.left).toBeGreaterThanOrEqual(0);
  expect(box.right).toBeLessThanOrEqual(innerWidth);
  // The balloon must lie wholly above or wholly below the height of its place, 300, so that it
  // does not cover it.
  expect(box.bottom <= 300 || box.top >= 300).toBe(true);
  const next = contentsOf('Next');
  container.render(next, () => container.show());
  expect([contents.isConnected, isSeen(next)]).toEqual([false, true]);
  find('.js-close_card')!.click();
  publishGlobal('resetBalloonAndShape', undefined);
  expect([find('.balloon'), isSeen(find('#host')), disposed.mock.calls.length]).toEqual([null, false, 1]);
  expect(reset).toHaveBeenCalledTimes(1);
});

test('more results stand in a strip, from which one is chosen', () => {
  const nothing = vi.fn();
  document.body.innerHTML = '<div id="strip"></div>';
  const Strip: typeof ShowMoreResults = resolveName('Qel.Toolkit.UI.Surfaces.ShowMoreResults' as string);
  const strip = new Strip({ surface: '#strip' }, nothing);
  const chosen: unknown[] = [];
  strip.resultSelected.addCallback((event) => chosen.push(event));
  strip.viewAllSelected.addCallback((event) => chosen.push(event));
  // The first title looks like markup and must appear as plain text.
  strip.resultsAdded({ results: ['<i>a', 'b', 'c'].map((title) => ({ title })) });
  const entries = [...document.querySelectorAll<HTMLElement>('#strip a')];
  expect(entries.map(({ textContent }) => textContent)).toEqual(['<i>a', 'b', 'c']);
  entries[2].click();
  find('.js-viewAll')!.click();
  expect(chosen).toEqual([{ index: 2 }, undefined]);
  expect([...document.querySelectorAll('.selected')].map((label) => label.textContent)).toEqual(['c']);
  strip.resultsAdded({ results: [] });
  expect([find('#strip')!.innerHTML, nothing.mock.calls.length]).toEqual(['', 1]);
});

test('opened and closed fifty times, they leave nothing behind', async () => {
  // Without animations the pages need not play out their ways. The style element is in place
  // before the first count, so it does not disturb the comparison.
  document.body.innerHTML = '<div id="host"></div><style>.pt-page { animation: none !important }</style>';
  const count = () => document.querySelectorAll('*').length;
  const before = count();
  let disposed = 0;
  for (let time = 0; time < 50; time++) {
    for (const kind of ['ClassicUIDialog', 'Summary', 'Balloon', 'Page']) {
      const { container } = open(kind, { selector: '#host' });
      container.onDisposeListener!.addCallback(() => {
        disposed += 1;
      });
      container.remove();
    }
  }
  // Pages may still be leaving after the loop, so the number of elements is awaited, not read
  // once.
  await vi.waitFor(() => expect(count()).toBe(before));
  // Fifty rounds of four kinds, each disposal heard exactly once.
  expect(disposed).toBe(200);
});
