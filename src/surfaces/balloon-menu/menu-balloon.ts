/*
 * Builds a menu of items and commands and shows it in a balloon at one of its surfaces. The
 * constructor lays out empty areas; init must then bind the surfaces before a touch or open can
 * show anything. A list pairs the data of an item with its element, positions are indexes into
 * that list, and finding by text or id ends in the methods that work by index. A touch passes from
 * the listeners of an entry to the click methods, which close the menu, announce the command and
 * run the callbacks. The content element outlives the balloons, so items may change at any time.
 */
import './balloon-menu.css';
import { toElements } from '../../cards/templates/markup.ts';
import { COMMAND_EVENT, type CommandNotice } from '../../commands/command-event.ts';
import type { QelEvent } from '../../foundation/events/event.ts';
import { appRegistry } from '../../foundation/registries/application-objects.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { Balloon, readSides } from '../../platform/widgets/balloon.ts';
import { HelpEnabledControl } from '../help/help-control.ts';

type Callback = ((data: unknown) => void) | null;

interface MenuIcon {
  path: string;
  title?: string;
}

/** An item of the menu, or a command below the items. */
export interface MenuItem {
  /** In a table the texts of the cells. */
  text?: string | string[];
  /**
   * Generated when left out. It also becomes the id of the element, so it should be unique in the
   * page.
   */
  id?: string;
  /** Handed to the callbacks. */
  data?: unknown;
  onClick?: Callback;
  /** Whether a touch closes the menu; true unless told otherwise. Commands always close it. */
  hideMenuOnClick?: boolean;
  /**
   * When false, touches and keys do nothing, the element is marked as disabled and it leaves the
   * tab order.
   */
  enabled?: boolean;
  /** False for an item that can't be touched and looks like all others. */
  clickable?: boolean;
  cssClass?: string;
  /** Further attributes, written as in markup. */
  attributes?: string;
  iconLeft?: MenuIcon;
  iconRight?: MenuIcon;
  /** A line between the items. */
  isBreak?: boolean;
  help?: { type: string; value: string };
}

const DEFAULTS = {
  /** Called with the data of each item or command that is touched. */
  selectCallback: null as Callback,
  /** Called with the balloon's box before it shows. */
  preShow: null as ((box: HTMLElement) => void) | null,
  postHide: null as ((balloon: Balloon) => void) | null,
  /** The elements at which the menu opens: themselves, by id, or by class. */
  surface: null as Element | ArrayLike<Element> | null,
  surfaceId: '',
  surfaceClass: '',
  positions: 'top' as string | string[],
  /** Whether the item that was touched last stays marked. */
  selectable: false,
  selected: null as number | null,
  clickAnywhereToClose: true,
  closeWhenOthersOpen: false,
  zIndex: 9997,
  width: 150,
  maxHeaderLength: 30,
  draggable: false,
  /** The event of the surface that opens the menu. */
  trigger: 'click',
  spikeGirth: 10,
  spikeLength: 15,
  cssStyles: { color: 'white' } as Record<string, string>,
  isTable: false,
  headers: null as string[] | null,
  header: null as string | null,
  initCallback: null as (() => void) | null,
};

export type MenuSettings = typeof DEFAULTS;

/**
 * Ties the data of an item to the element made from it. Changing an item replaces the whole entry,
 * so that element and data can't drift apart.
 */
interface Entry {
  params: MenuItem;
  element: HTMLElement;
}

/**
 * Gives the text by which items are compared. The cells of a table row are joined with commas, so
 * ['Owner', 'Names'] is found as "Owner,Names"; a missing text counts as empty.
 */
const keyOf = (text: MenuItem['text']) => String(text ?? '');

/** A menu in a balloon that points at an element of the page. Positions count from 0; lines count as items. */
export class MenuBalloon {
  private readonly settings: MenuSettings;
  private readonly commandEvent: QelEvent<CommandNotice> | undefined;
  private readonly parent = document.createElement('div');
  private readonly content = document.createElement('div');
  private header = document.createElement('div');
  private itemArea: HTMLElement = document.createElement('div');
  private commandArea: HTMLElement = document.createElement('div');
  private items: Entry[] = [];
  /**
   * Surfaces that already have a listener. A second listener on one surface would make a single
   * click open the menu and close it again at once.
   */
  private readonly bound = new Set<Element>();
  private surfaces: Element[];
  private balloon: Balloon | undefined;
  /**
   * True from the first init on. Until then open does nothing, and the selected position is left
   * as configured while the list is being filled.
   */
  private isBound = false;

  constructor(params: Partial<MenuSettings> = {}) {
    // The copy is shallow, so an object such as cssStyles is shared with the caller or with the
    // defaults. A setting given as undefined replaces its default.
    this.settings = { ...DEFAULTS, ...params };
    this.commandEvent = appRegistry()?.getObjectByName(COMMAND_EVENT);
    this.parent.id = `balloonmenu${getGuid()}`;
    this.content.className = 'balloon-menu';
    this.surfaces = this.findSurfaces();
    // This creates the header element, so it has to come before setHeader; the other way round,
    // the header text would be lost.
    this.clear();
    if (this.settings.header) this.setHeader(this.settings.header);
  }

  /**
   * An element given directly wins over the id, and the id over the class. The class is also tried
   * when no element has the id. Without a match the list is empty and init binds nothing.
   */
  private findSurfaces(): Element[] {
    const { surface, surfaceId, surfaceClass } = this.settings;
    if (surface) return surface instanceof Element ? [surface] : Array.from(surface);
    const byId = surfaceId ? document.getElementById(surfaceId) : null;
    if (byId) return [byId];
    return surfaceClass ? Array.from(document.getElementsByClassName(surfaceClass)) : [];
  }

  /** Lets the surface open the menu. Later calls do nothing, unless `reload` asks for a surface that is new in the page. */
  init(reload?: boolean): void {
    if (this.isBound && reload !== true) return;
    this.isBound = true;
    if (reload) this.surfaces = this.findSurfaces();
    for (const surface of this.surfaces) {
      if (this.bound.has(surface)) continue;
      this.bound.add(surface);
      // With the trigger "click" a further click on the surface closes the open menu. Any other
      // trigger opens it but doesn't close it.
      surface.addEventListener(this.settings.trigger, ({ type }) => {
        if (!this.isOpen()) this.openAt(surface);
        else if (type === 'click') this.close();
      });
    }
    // Turns the configured position into a visible mark, now that the items are expected to be
    // there. If no item stands at it, the selection becomes null.
    this.mark(this.settings.selected);
    this.settings.initCallback?.();
  }

  /**
   * Opens at the first surface that is still in the page; a menu with several surfaces can be
   * opened at the others by their own trigger.
   */
  open(): void {
    const surface = this.surfaces.find(({ isConnected }) => isConnected);
    if (surface && this.isBound) this.openAt(surface);
  }

  private openAt(surface: Element): void {
    if (this.isOpen()) return;
    const { settings } = this;
    // A new balloon is made at each opening, so settings such as width or positions that were
    // changed through attr take effect the next time the menu opens.
    this.balloon = new Balloon({
      content: this.content,
      className: 'is-dark',
      sides: readSides(settings.positions),
      width: settings.width,
      zIndex: settings.zIndex,
      spikeGirth: settings.spikeGirth,
      spikeLength: settings.spikeLength,
      closesOutside: settings.clickAnywhereToClose,
      closesForOthers: settings.closeWhenOthersOpen,
      holder: this.parent,
      onOpen: (box) => {
        if (settings.draggable) makeDraggable(box);
        this.addHelp();
        callSafely(settings.preShow, box);
      },
      // Taking the holder out of the page leaves nothing of a closed menu behind, while the
      // content with its items is kept for the next opening.
      onClose: (balloon) => {
        this.parent.remove();
        callSafely(settings.postHide, balloon);
      },
    });
    Object.assign(this.content.style, settings.cssStyles);
    // The holder goes into the page first, so the balloon doesn't open inside a detached element.
    document.body.append(this.parent);
    this.balloon.open(surface);
  }

  close(): void {
    this.balloon?.close();
  }

  isOpen(): boolean {
    return this.balloon?.isOpen ?? false;
  }

  /**
   * Runs at each opening and empties the places first, so that icons don't pile up. Items that are
   * added or changed while the menu is open get theirs at the next opening. Commands aren't in the
   * list and get none, nor do table rows, which have no place for an icon.
   */
  private addHelp(): void {
    for (const { params, element } of this.items) {
      const surface = element.querySelector('.balloon-menu-help');
      if (!params.help || !surface) continue;
      surface.replaceChildren();
      const { type, value } = params.help;
      const name = `${keyOf(params.text)} Command Help`;
      HelpEnabledControl.addHelp({ defaultPosition: false, surface, name, type, value, reInit: true });
    }
  }

  // Settings.

  /** Reads a setting by its name, sets one, or lays an object over all. */
  attr(name: string | Partial<MenuSettings>, ...value: [unknown?]): unknown {
    // The value is a rest parameter so that setting undefined can be told from reading. Setting
    // returns null, and so does reading an unknown name; hasOwn keeps inherited names such as
    // toString out. Nothing is redrawn here: a new isTable, for instance, needs a clear to rebuild
    // the areas.
    const settings: Record<string, unknown> = this.settings;
    if (typeof name !== 'string') Object.assign(settings, name);
    else if (value.length > 0) Object.assign(settings, { [name]: value[0] });
    else return Object.hasOwn(settings, name) ? settings[name] : null;
    return null;
  }

  getSurfaceId(): string {
    return this.settings.surfaceId;
  }

  /**
   * The direct element is dropped because it would win over the id. The new surface is looked up
   * by the next init with reload; surfaces bound earlier keep their listeners.
   */
  setSurfaceId(id: string): void {
    this.settings.surfaceId = id;
    this.settings.surface = null;
  }

  getSurfaceClass(): string {
    return this.settings.surfaceClass;
  }

  /** The element that the open menu lies in. */
  getBalloonParent(): HTMLElement {
    return this.parent;
  }

  /**
   * Cuts so that the dots fit within the limit: with a limit of 10, the 11 letters of
   * "Description" become "Descrip...", and the whole text goes into the title. A table has no such
   * header, so the call does nothing there.
   */
  setHeader(text: string): void {
    const { isTable, maxHeaderLength } = this.settings;
    if (isTable) return;
    const isLong = text.length > maxHeaderLength;
    this.header.textContent = isLong ? `${text.slice(0, maxHeaderLength - 3)}...` : text;
    this.header.title = isLong ? text : '';
    this.header.hidden = false;
  }

  // Items.

  /** Empties the menu, its header and its commands too. */
  clear(): void {
    this.items = [];
    // The constructor also comes through here, and the configured selection must survive that.
    // After init the marked item is gone with the others, so the selection is reset.
    this.settings.selected = this.isBound ? null : this.settings.selected;
    this.header = document.createElement('div');
    this.header.className = 'balloon-menu-header';
    this.header.hidden = true;
    const { isTable, headers } = this.settings;
    const table = document.createElement('table');
    // The two table bodies keep items and commands apart in one table. createTHead later puts the
    // headers in front of both.
    this.itemArea = isTable ? table.createTBody() : document.createElement('div');
    this.commandArea = isTable ? table.createTBody() : document.createElement('div');
    this.commandArea.className = 'balloon-menu-commands';
    if (isTable && headers) {
      const row = document.createElement('tr');
      row.append(...headers.map((text) => withText('th', text)));
      table.createTHead().append(row);
    }
    this.content.replaceChildren(...(isTable ? [table] : [this.header, this.itemArea, this.commandArea]));
  }

  addItem(item: MenuItem): void {
    this.insertItem(item, this.items.length);
  }

  insertItem(item: MenuItem, position?: number): void {
    const isInside = typeof position === 'number' && position < this.items.length;
    // A negative position means the front. A missing one, or one at or past the end, means the
    // end.
    const index = isInside ? Math.max(position, 0) : this.items.length;
    const entry = this.makeEntry(item, (own) => this.clickItem(own));
    // The neighbour is looked up while the list still has its old order, so the element has to be
    // placed before the splice below.
    if (isInside) this.items[index].element.before(entry.element);
    else this.itemArea.append(entry.element);
    this.keepSelection(() => this.items.splice(index, 0, entry));
  }

  /**
   * Commands stay outside the list of items: they have no position, can't be found by text or id,
   * and go away only with clear.
   */
  addCommand(command: MenuItem): void {
    this.commandArea.append(this.makeEntry(command, (own) => this.clickCommand(own)).element);
  }

  /**
   * Copies the given item and fills in an id and, for missing data, an empty array, so callbacks
   * don't receive undefined. The click handler decides whether the entry acts as an item or as a
   * command.
   */
  private makeEntry(item: MenuItem, click: (entry: Entry) => void): Entry {
    const params = { ...item, id: item.id ?? getGuid(), data: item.data ?? [] };
    const entry: Entry = { params, element: makeElement(params, this.settings.isTable) };
    const run = () => {
      const { enabled, clickable, isBreak } = entry.params;
      // The elements are plain divs or rows, which the browser doesn't disable by itself, so each
      // touch is checked here.
      if (enabled !== false && clickable !== false && !isBreak) click(entry);
    };
    this.listen(entry, run);
    return entry;
  }

  private listen({ element }: Entry, run: () => void): void {
    element.addEventListener('click', run);
    element.addEventListener('keydown', ({ key, target }) => {
      // Keys pressed inside a child, such as a help icon, bubble up to here and must not set off
      // the item.
      if (target === element && (key === 'Enter' || key === ' ')) run();
    });
  }

  /** Changes the list; the marked item stays the same one, wherever it stands then. */
  private keepSelection(change: () => void): void {
    const { selected } = this.settings;
    const marked = selected == null || !this.isBound ? undefined : this.items[selected];
    change();
    if (marked) this.mark(this.items.indexOf(marked));
  }

  removeItem(item: string | number): void {
    this.removeItemByIndex(typeof item === 'number' ? item : this.indexOfText(item));
  }

  removeItemById(id: string): void {
    this.removeItemByIndex(this.indexOfId(id));
  }

  removeItemByIndex(position: number): void {
    const entry = this.items[position];
    // The lookups by text and id give -1 when nothing matches, which ends here without a change.
    if (!entry) return;
    entry.element.remove();
    this.keepSelection(() => this.items.splice(position, 1));
  }

  changeItem(text: string, params: Partial<MenuItem>): boolean {
    return this.changeItemByIndex(this.indexOfText(text), params);
  }

  changeItemById(id: string, params: Partial<MenuItem>): boolean {
    return this.changeItemByIndex(this.indexOfId(id), params);
  }

  /**
   * Merges the new values over the old ones and builds a new element, because looks and listeners
   * depend on them. The id stays unless a new one is given. Returns false when there is no such
   * item.
   */
  changeItemByIndex(position: number, params: Partial<MenuItem>): boolean {
    const former = this.items[position];
    if (!former) return false;
    const entry = this.makeEntry({ ...former.params, ...params }, (own) => this.clickItem(own));
    // Being hidden and being marked are kept on the element and not in the item's data, so both
    // have to be carried over to the new one.
    entry.element.hidden = former.element.hidden;
    former.element.replaceWith(entry.element);
    this.items[position] = entry;
    if (position === this.settings.selected) this.mark(position);
    return true;
  }

  /**
   * Enabling also makes an item clickable that had been set to clickable false; disabling leaves
   * that setting alone.
   */
  private enable(position: number, enabled: boolean): void {
    this.changeItemByIndex(position, enabled ? { enabled, clickable: true } : { enabled });
  }

  disableItem(text: string): void {
    this.enable(this.indexOfText(text), false);
  }

  disableItemById(id: string): void {
    this.enable(this.indexOfId(id), false);
  }

  disableItemByIndex(position: number): void {
    this.enable(position, false);
  }

  enableItem(text: string): void {
    this.enable(this.indexOfText(text), true);
  }

  enableItemById(id: string): void {
    this.enable(this.indexOfId(id), true);
  }

  enableItemByIndex(position: number): void {
    this.enable(position, true);
  }

  showItem(position: number): void {
    if (this.items[position]) this.items[position].element.hidden = false;
  }

  /**
   * The item keeps its position and stays in getItems, so the indexes of the others don't shift.
   */
  hideItem(position: number): void {
    if (this.items[position]) this.items[position].element.hidden = true;
  }

  getItems(): MenuItem[] {
    return this.items.map(({ params }) => params);
  }

  /** Does what a touch would do, or only marks the item. A position without an item takes the mark away. */
  selectItem(position: number, fireEvent = true): void {
    const entry = this.items[position];
    // Going through the element applies the same checks as a real touch, so a disabled item
    // neither fires nor gets the mark. It works on a closed menu too.
    if (entry && fireEvent) entry.element.click();
    else this.mark(entry ? position : null);
  }

  /** Of several items with one text, the last. */
  private indexOfText(text: string): number {
    return this.items.findLastIndex(({ params }) => keyOf(params.text) === keyOf(text));
  }

  private indexOfId(id: string): number {
    return this.items.findIndex(({ params }) => params.id === id);
  }

  /**
   * Does nothing unless the menu is selectable. Otherwise it stores the position, or null where no
   * item stands, and brings the checked state of all items in line with it.
   */
  private mark(position: number | null): void {
    if (!this.settings.selectable) return;
    this.settings.selected = position != null && this.items[position] ? position : null;
    this.items.forEach(({ element }, index) => {
      if (index === this.settings.selected) element.ariaChecked = 'true';
      else element.removeAttribute('aria-checked');
    });
  }

  /**
   * The mark is set first, so callbacks that read the selection see the new one. Closing comes
   * before the callbacks, so a menu that a callback opens again stays open. The event goes out
   * with the full item, then the menu's callback runs, then the item's own.
   */
  private clickItem(entry: Entry): void {
    const { params } = entry;
    this.mark(this.items.indexOf(entry));
    if (params.hideMenuOnClick !== false) this.close();
    this.commandEvent?._notify({ command: params, source: this.settings.surfaceId });
    callSafely(this.settings.selectCallback, params.data);
    callSafely(params.onClick, params.data);
  }

  /**
   * Differs from an item: it sets no mark, the menu's callback runs before the event, and the
   * event carries just the id.
   */
  private clickCommand({ params }: Entry): void {
    this.close();
    callSafely(this.settings.selectCallback, params.data);
    this.commandEvent?._notify({ command: { id: params.id }, source: this.settings.surfaceId });
    callSafely(params.onClick, params.data);
  }
}

function withText(tag: string, text: unknown): HTMLElement {
  const element = document.createElement(tag);
  // Set as text, so markup in a caption shows as letters: '<b>Names</b>' appears with its tags.
  element.textContent = keyOf(text as string);
  return element;
}

function makeIcon({ path, title = '' }: MenuIcon): HTMLElement {
  return Object.assign(document.createElement('img'), { src: path, title, alt: title });
}

function makeElement(item: MenuItem, isTable: boolean): HTMLElement {
  // A line gets neither the item class nor an id. In a table it falls through and becomes an
  // ordinary row, which ignores touches.
  if (item.isBreak && !isTable) return document.createElement('hr');
  const element = document.createElement(isTable ? 'tr' : 'div');
  // Lets the markup parser read the attributes from a throwaway div and copies them over. A class
  // given there is kept and added to, while id, role and tabindex are overwritten below.
  const given = toElements(`<div ${item.attributes ?? ''}></div>`).firstElementChild;
  for (const { name, value } of given?.attributes ?? []) element.setAttribute(name, value);
  // The filter is needed because classList.add throws on an empty string, which split yields for a
  // missing class.
  element.classList.add('balloon-menu-item', ...(item.cssClass ?? '').split(/\s+/).filter(Boolean));
  element.classList.toggle('is-still', item.clickable === false);
  element.id = item.id ?? '';
  element.role = isTable ? null : 'menuitem';
  element.tabIndex = item.enabled === false || item.clickable === false ? -1 : 0;
  if (item.enabled === false) element.ariaDisabled = 'true';

  const texts = Array.isArray(item.text) ? item.text : [keyOf(item.text)];
  // Outside a table several texts become one caption with spaces between: ['Owner', 'Names'] reads
  // "Owner Names".
  const cells = isTable ? texts.map((text) => withText('td', text)) : [withText('span', texts.join(' '))];
  if (item.iconLeft) (isTable ? cells[0] : element).prepend(makeIcon(item.iconLeft));
  element.append(...cells);
  if (item.iconRight) (isTable ? cells[cells.length - 1] : element).append(makeIcon(item.iconRight));
  if (item.help && !isTable) {
    const place = document.createElement('span');
    place.className = 'balloon-menu-help';
    element.append(place);
  }
  return element;
}

/** Lets a finger move the box. It goes back to its place when the menu opens again. */
function makeDraggable(box: HTMLElement): void {
  box.addEventListener('pointerdown', (start) => {
    // The place at the start of the drag is the base for all moves. A box at 100 that is grabbed
    // at 120 and dragged to 150 ends up at 100 + 150 - 120 = 130.
    const { offsetLeft, offsetTop } = box;
    const drag = ({ clientX, clientY }: PointerEvent) => {
      box.style.left = `${offsetLeft + clientX - start.clientX}px`;
      box.style.top = `${offsetTop + clientY - start.clientY}px`;
    };
    // One signal removes the move and end listeners together. They sit on the window, so the drag
    // goes on when the pointer leaves the box.
    const end = new AbortController();
    addEventListener('pointermove', drag, { signal: end.signal });
    for (const name of ['pointerup', 'pointercancel']) {
      addEventListener(name, () => end.abort(), { signal: end.signal });
    }
  });
}
