import './context-menu.css';

export interface MenuItem {
  /** Its id within the menu. */
  alias?: string;
  text?: string;
  /** The address of an image, or the name of an icon that begins with "fa-". */
  icon?: string;
  /** "group" opens another panel with `items`, "splitLine" is a line between others. */
  type?: string;
  items?: (MenuItem | null)[];
  disable?: boolean;
  width?: number | 'auto';
  /** It takes something away. */
  isDangerous?: boolean;
  action?(this: MenuItemElement, target: HTMLElement | null): void;
}

interface MenuRule {
  name: string;
  disable: boolean;
  items: string[];
}

interface MenuOptions {
  /** Id of the root panel. There is one menu for each. */
  alias?: string;
  width?: number | 'auto';
  /** Taken out of the list as they are added. */
  items?: (MenuItem | null)[];
  /** The menu stays closed when it answers false. */
  onContextMenu?(this: HTMLElement, event: MouseEvent): unknown;
  onShow?(this: HTMLElement, root: MenuRoot): void;
  rule?: MenuRule;
}

export interface MenuItemElement extends HTMLElement {
  data: MenuItem;
  panel: HTMLElement;
  isDisabled: boolean;
}

export interface MenuRoot extends HTMLElement {
  applyrule(rule: MenuRule): void;
  showMenu(event: { pageX: number; pageY: number }, target: HTMLElement): void;
  /** What the element stands for on which the menu was opened. */
  record?: any;
}

const LONG_PRESS = 1000;
/** Pixels that a resting finger may wander. */
const UNREST = 10;
/** Pixels between a finger and the menu that it opens. */
const BESIDE_FINGER = 12;

/** Openings by a finger, which would hide what lies right below it. */
const openedByFinger = new WeakSet<object>();

function make<Element extends HTMLElement = HTMLElement>(className: string, role?: string): Element {
  const element = document.createElement('div');
  element.className = className;
  if (role) element.setAttribute('role', role);
  return element as HTMLElement as Element;
}

const menus = new Map<HTMLElement, Menu>();

/** Whether the next touch beside it only closes a menu. */
export const isMenuOpen = (): boolean => [...menus.values()].some((menu) => menu.isOpen);

/** One menu: a root panel and those that its groups open. */
class Menu {
  readonly root = this.makePanel() as MenuRoot;
  private readonly items = new Map<string, MenuItemElement>();
  private readonly groups = new Map<HTMLElement, MenuItemElement>();
  private open: HTMLElement[] = [];
  private target: HTMLElement | null = null;
  private lastRule = '';

  constructor({ alias = 'cmroot', width = 150, items = [] }: MenuOptions) {
    this.root.id = alias;
    this.root.style.width = typeof width === 'number' ? `${width}px` : width;
    this.root.applyrule = (rule) => this.applyRule(rule);
    this.root.showMenu = (event, target) => {
      this.close();
      this.target = target;
      this.show(this.root, event.pageX, event.pageY, 0, openedByFinger.has(event) ? BESIDE_FINGER : 0);
    };
    this.add(this.root, items);
  }

  private makePanel(): HTMLElement {
    const panel = make('b-m-mpanel', 'menu');
    panel.hidden = true;
    for (const name of ['mousedown', 'click', 'touchstart']) {
      panel.addEventListener(name, (event) => event.stopPropagation());
    }
    panel.addEventListener('contextmenu', (event) => event.preventDefault());
    document.body.append(panel);
    return panel;
  }

  private add(panel: HTMLElement, items: (MenuItem | null)[]): void {
    items.forEach((item, index) => {
      items[index] = null;
      if (!item) return;
      if (item.type === 'splitLine') panel.append(make('b-m-split', 'separator'));
      else panel.append(this.makeItem(panel, item));
    });
  }

  private makeItem(panel: HTMLElement, item: MenuItem): MenuItemElement {
    const { alias = '', text = '', icon, type, disable } = item;
    const element = make<MenuItemElement>('b-m-item', 'menuitem');
    element.title = text;
    Object.assign(element, { data: item, panel, isDisabled: false });
    element.classList.toggle('is-danger', item.isDangerous === true);
    const body = make(type === 'group' ? 'b-m-arrow' : 'b-m-ibody');
    if (icon) body.append(iconOf(icon));
    body.append(text);
    element.append(body);
    if (alias) this.items.set(alias, element);
    element.addEventListener('mouseenter', () => this.enter(element));
    element.addEventListener('mouseleave', () => {
      if (!element.isDisabled && type !== 'group') setState(element, 'b-m-item');
    });
    if (type === 'group') {
      const sub = this.makePanel();
      sub.id = alias;
      sub.style.width = typeof item.width === 'number' ? `${item.width}px` : 'auto';
      this.groups.set(sub, element);
      this.add(sub, item.items ?? []);
    } else {
      const choose = (event: Event) => {
        event.stopPropagation();
        // Or a click would follow on what lies below.
        if (event.cancelable) event.preventDefault();
        this.choose(element);
      };
      element.addEventListener('click', choose);
      element.addEventListener('touchstart', choose, { passive: false });
    }
    if (disable) setDisabled(element, true);
    return element;
  }

  private choose(item: MenuItemElement): void {
    if (item.isDisabled) return;
    try {
      item.data.action?.call(item, this.target);
    } finally {
      this.close();
    }
  }

  private enter(item: MenuItemElement): void {
    if (item.isDisabled) return;
    this.close(item.panel);
    const sub = [...this.groups].find(([, group]) => group === item)?.[0];
    if (sub) {
      const { left, top, width } = item.getBoundingClientRect();
      this.show(sub, left + window.scrollX, top + window.scrollY, width);
    }
    setState(item, 'b-m-ifocus');
  }

  /** Beside an item of that width, on the other side where there is no room. A finger hides what is below it. */
  private show(panel: HTMLElement, left: number, top: number, itemWidth: number, gap = 0): void {
    panel.hidden = false;
    const { offsetWidth: width, offsetHeight: height } = panel;
    const room = document.body.clientWidth || window.innerWidth;
    const isRight = left + itemWidth + gap + width <= room;
    const above = top - height - gap + (itemWidth > 0 ? 25 : 0);
    const isBelow = gap > 0 ? above < 0 : top + height <= document.documentElement.clientHeight;
    const x = isRight ? left + itemWidth + gap : Math.max(0, left - width - gap);
    panel.style.left = `${gap > 0 && !isRight ? Math.max(0, Math.min(left, room - width - gap)) : x}px`;
    panel.style.top = `${isBelow ? top + gap : Math.max(0, above)}px`;
    this.open.push(panel);
  }

  get isOpen(): boolean {
    return this.open.length > 0;
  }

  /** Closes the panels that were opened after the given one, or all. */
  close(until?: HTMLElement): void {
    while (this.open.length > 0 && this.open[this.open.length - 1] !== until) {
      const panel = this.open.pop()!;
      panel.hidden = true;
      const group = this.groups.get(panel);
      if (group) setState(group, 'b-m-item');
    }
  }

  private applyRule({ name, disable, items }: MenuRule): void {
    if (name && name === this.lastRule) return;
    for (const item of this.items.values()) setDisabled(item, !disable);
    for (const alias of items) {
      const item = this.items.get(alias);
      if (item) setDisabled(item, disable);
    }
    this.lastRule = name;
  }
}

function iconOf(icon: string): HTMLElement {
  if (icon.startsWith('fa-')) {
    const sign = document.createElement('i');
    sign.className = `fa ${icon}`;
    sign.ariaHidden = 'true';
    return sign;
  }
  const image = document.createElement('img');
  image.src = icon;
  image.alt = '';
  image.width = 16;
  return image;
}

function setState(item: HTMLElement, state: 'b-m-item' | 'b-m-ifocus' | 'b-m-idisable'): void {
  item.classList.remove('b-m-item', 'b-m-ifocus', 'b-m-idisable');
  item.classList.add(state);
}

function setDisabled(item: MenuItemElement, isDisabled: boolean): void {
  item.isDisabled = isDisabled;
  item.ariaDisabled = String(isDisabled);
  item.firstElementChild?.toggleAttribute('disabled', isDisabled);
  setState(item, isDisabled ? 'b-m-idisable' : 'b-m-item');
}

let isListening = false;

/** A touch anywhere else closes all menus, as does a turn of the phone: what they were opened for lies elsewhere then. */
function listenOnce(): void {
  if (isListening) return;
  isListening = true;
  const closeAll = () => {
    for (const menu of menus.values()) menu.close();
  };
  document.addEventListener('mousedown', closeAll);
  document.addEventListener('touchstart', closeAll, { passive: true });
  addEventListener('resize', closeAll);
}

/** A finger that rests on the element opens its menu, as the right button of a mouse does. */
function watchLongPress(element: HTMLElement): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let start = { x: 0, y: 0 };
  const stop = () => clearTimeout(timer);
  element.addEventListener(
    'touchstart',
    (event) => {
      stop();
      if (event.touches.length !== 1) return;
      const { pageX, pageY, clientX, clientY } = event.touches[0];
      start = { x: pageX, y: pageY };
      timer = setTimeout(() => {
        const opening = new MouseEvent('contextmenu', { bubbles: true, cancelable: true, clientX, clientY });
        openedByFinger.add(opening);
        element.dispatchEvent(opening);
      }, LONG_PRESS);
    },
    { passive: true },
  );
  element.addEventListener(
    'touchmove',
    ({ touches }) => {
      const [{ pageX, pageY }] = touches;
      if (touches.length !== 1 || Math.hypot(pageX - start.x, pageY - start.y) > UNREST) stop();
    },
    { passive: true },
  );
  for (const name of ['touchend', 'touchcancel']) element.addEventListener(name, stop);
}

/**
 * Gives elements a menu, which opens on a long press or a right click. Where the page has one with that id already, its items
 * serve these elements too. Gives the elements back.
 */
export function contextmenu<Elements extends Iterable<HTMLElement>>(
  elements: Elements,
  options: MenuOptions,
): Elements {
  const known = document.getElementById(options.alias ?? 'cmroot');
  let menu = known && menus.get(known);
  if (!menu) {
    menu = new Menu(options);
    menus.set(menu.root, menu);
  }
  const { root } = menu;
  for (const element of elements) {
    watchLongPress(element);
    element.addEventListener('contextmenu', (event) => {
      event.preventDefault();
      if (options.onContextMenu?.call(element, event) === false) return;
      options.onShow?.call(element, root);
      root.showMenu(event, element);
    });
  }
  if (options.rule) root.applyrule(options.rule);
  listenOnce();
  return elements;
}
