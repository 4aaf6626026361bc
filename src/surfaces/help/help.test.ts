/*
 * Runs `Help` and `HelpEnabledControl` together, from the request for an icon to the text on the
 * page. The callbacks added in `beforeEach` close the circle: a request goes to `Help`, its answer
 * makes the control draw an icon, and a tap on the icon goes back to `Help`. The help file arrives
 * only when a test calls `deliver`, so requests can be made before or after it.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { Connections } from '../../foundation/registries/connections.ts';
import { buildApplicationContext, publishApplication } from '../../state/application-context.ts';
import { MenuBalloon } from '../balloon-menu/menu-balloon.ts';
import { Help } from './help.ts';
import { HelpEnabledControl } from './help-control.ts';

/**
 * The first prompt carries an event handler and a script that would both set `window.hacked`;
 * "How" lies inside a group, to show that nested prompts are found.
 */
const FILE = `<Help>
  <Prompt name="Where" type="balloon"><b>Here</b><img src="x" onerror="window.hacked = 1"/><script>window.hacked = 1</script></Prompt>
  <Group><Prompt name="How" type="dialog">Like <i>this</i></Prompt></Group>
  <Prompt name="There" type="balloon">There</Prompt>
  <Prompt name="Never" type="dialog" disabled="TRUE">No</Prompt>
  <Prompt name="Web" type="window" url="help.test/page"/>
  <Prompt name="Print Command Help" type="lightbox">Paper</Prompt>
</Help>`;

const find = (selector: string) => document.querySelector<HTMLElement>(selector);
const iconOf = (name: string) => find(`.contextHelp[title="${name} Help"]`);
let deliver: () => void;

beforeEach(() => {
  vi.restoreAllMocks();
  document.body.innerHTML = '<div id="place"></div><div id="help"></div>';
  const getFile = vi.fn((_params, success) => {
    deliver = () => success(FILE);
  });
  // The setting is matched in any case, and its path is used instead of the one built from the
  // application's name.
  const accountSettings = [{ Name: 'mxdHelpLocation', Property: 'Wren/help.xml' }];
  Connections.MX = { id: 'MX', accountSettings, getFile } as any;
  publishApplication(buildApplicationContext(Connections.MX as any), '');
  // Has to come before any `addHelp`, which drops requests as long as no map is named.
  HelpEnabledControl.init('qelMapDiv');
  // Both objects live as long as the module; callbacks of the previous test would answer a second
  // time.
  HelpEnabledControl.onHelpAdded.clear();
  HelpEnabledControl.onclick.clear();
  Help.onHelpTextFound.clear();
  HelpEnabledControl.onHelpAdded.addCallback((request) => Help.handleOnHelpAdded(request));
  Help.onHelpTextFound.addCallback((request) => HelpEnabledControl.handleOnHelpTextFound(request));
  HelpEnabledControl.onclick.addCallback((click) => Help.handleHelpClicked(click));
  // With entries left over from the previous test, requests would be answered at once instead of
  // waiting for `deliver`.
  Object.assign(Help, { entries: null });
  Help.init('qelMapDiv', 'help');
  expect(getFile.mock.calls[0][0]).toMatchObject({ FILE: 'Wren/help.xml' });
});

test('icons come with the help file, the last one asked for first, and show texts that run nothing', async () => {
  for (const name of ['where', 'How', 'Never', 'Unknown']) {
    HelpEnabledControl.addHelp({ name, surfaceId: 'place' });
  }
  expect(find('.contextHelp')).toBeNull();
  deliver();
  const titles = [...document.querySelectorAll<HTMLElement>('.contextHelp')].map(({ title }) => title);
  // The queue is emptied from its end, hence the reversed order. "Never" is switched off and gets
  // no icon; "Unknown" gets one although it has no text.
  expect(titles).toEqual(['Unknown Help', 'How Help', 'where Help']);

  iconOf('where')!.click();
  const balloon = find('.balloon')!;
  expect(balloon.textContent).toBe('Here');
  iconOf('where')!.click();
  expect(find('.balloon')).toBeNull();
  iconOf('where')!.click();
  // Without `reInit` the closed balloon is opened again, not built anew.
  expect(find('.balloon')).toBe(balloon);
  iconOf('How')!.click();
  expect(find('dialog')!.textContent).toBe('How HelpLike this');
  find('.dialog-close')!.click();
  await vi.waitFor(() => expect(find('dialog')).toBeNull());
  expect((window as any).hacked).toBeUndefined();
  find('.balloon')!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  expect(find('.balloon')).toBeNull();

  const opened = vi.spyOn(window, 'open').mockReturnValue(null);
  HelpEnabledControl.addHelp({ name: 'Web', surfaceId: 'place' });
  iconOf('Web')!.click();
  expect(opened.mock.calls[0][0]).toBe('http://help.test/page');
});

test('an item of a menu has its own help, once, also when the help file comes late', async () => {
  const menu = new MenuBalloon({ surfaceId: 'place' });
  menu.addItem({ text: 'Print', help: { type: 'dialog', value: 'x' } });
  menu.init();
  menu.open();
  menu.close();
  menu.open();
  deliver();
  // The menu was opened twice before the file came, yet one icon must be left.
  expect(document.querySelectorAll('.balloon .contextHelp')).toHaveLength(1);
  menu.close();
  for (let time = 0; time < 2; time++) {
    find('#place')!.click();
    expect(document.querySelectorAll('.balloon .contextHelp')).toHaveLength(1);
    iconOf('Print Command Help')!.click();
    expect(menu.isOpen()).toBe(true);
    // The file says "lightbox", which wins over the item's own "dialog"; the text still lands in a
    // dialog because no lightbox link is registered.
    expect(find('dialog')!.textContent).toContain('Paper');
    find('.dialog-close')!.click();
    await vi.waitFor(() => expect(find('dialog')).toBeNull());
    menu.close();
  }
});

test('of several icons at one place, the balloon stands at the one that was tapped', () => {
  deliver();
  for (const name of ['Where', 'There']) HelpEnabledControl.addHelp({ name, surfaceId: 'place' });
  // Moves one icon far from the other, so that a balloon at the wrong one would fail the distance
  // check.
  iconOf('There')!.style.cssText = 'position: absolute; top: 300px; left: 200px';
  iconOf('There')!.click();
  const distance =
    find('.balloon')!.getBoundingClientRect().top - iconOf('There')!.getBoundingClientRect().bottom;
  expect(find('.balloon')!.textContent).toBe('There');
  expect(Math.abs(distance)).toBeLessThan(30);
});
