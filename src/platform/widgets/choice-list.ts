import './choice-list.css';

interface ChoiceListOptions<Item> {
  /** Finds what to offer for the text. It may answer at any time, several times or never. */
  find(text: string, offer: (items: Item[]) => void): void;
  /** Called when the text of the chosen item is in the box. */
  choose(item: Item, event: Event): void;
  zIndex?: number;
}

/** Pixels that stay free beside the list. */
const MARGIN = 8;
const LEAST_WIDTH = 280;

const bound = new WeakMap<HTMLInputElement, ChoiceList<any>>();
let lists = 0;

/**
 * Offers a list of what may be meant while somebody types in a text box. It works by touch, and with the arrow keys, Enter
 * and Escape. A box has one list: a later one takes the place of the earlier.
 */
export class ChoiceList<Item extends { value?: unknown }> {
  private readonly element = document.createElement('ul');
  private readonly listening = new AbortController();
  private items: Item[] = [];
  private active = -1;
  /** Answers for a text that has been changed since aren't shown. */
  private lastQuestion = 0;

  constructor(
    private readonly box: HTMLInputElement,
    private readonly options: ChoiceListOptions<Item>,
  ) {
    bound.get(box)?.remove();
    bound.set(box, this);
    const { element } = this;
    element.className = 'choice-list';
    element.id = `choice-list-${++lists}`;
    element.setAttribute('role', 'listbox');
    element.ariaLabel = 'Suggestions';
    element.style.zIndex = String(options.zIndex ?? '');
    const { signal } = this.listening;
    box.autocomplete = 'off';
    box.setAttribute('role', 'combobox');
    box.setAttribute('aria-autocomplete', 'list');
    box.setAttribute('aria-controls', element.id);
    box.setAttribute('aria-expanded', 'false');
    box.addEventListener('input', () => this.ask(), { signal });
    // Before the box's own handlers, which leave alone what has been answered.
    box.addEventListener('keydown', (event) => this.takeKey(event), { signal, capture: true });
    box.addEventListener('blur', () => this.close(), { signal });
    for (const name of ['resize', 'scroll']) {
      addEventListener(name, () => this.place(), { signal, capture: true, passive: true });
    }
    // The focus, and with it the phone's keyboard, stays where it is.
    element.addEventListener('mousedown', (event) => event.preventDefault());
    element.addEventListener('click', (event) => {
      const line = (event.target as Element).closest('li');
      if (line) this.choose([...element.children].indexOf(line), event);
    });
  }

  get isOpen(): boolean {
    return this.element.isConnected;
  }

  private ask(): void {
    const question = ++this.lastQuestion;
    const text = this.box.value;
    if (!text) {
      this.close();
      return;
    }
    this.options.find(text, (items) => {
      if (question === this.lastQuestion && document.activeElement === this.box) this.show(items);
    });
  }

  private show(items: Item[]): void {
    if (!items.length) {
      this.close();
      return;
    }
    this.items = items;
    this.element.replaceChildren(
      ...items.map(({ value }, i) => {
        const line = document.createElement('li');
        line.id = `${this.element.id}-${i}`;
        line.setAttribute('role', 'option');
        line.textContent = String(value ?? '');
        return line;
      }),
    );
    this.mark(-1);
    if (!this.isOpen) (this.box.closest('dialog') ?? document.body).append(this.element);
    this.box.ariaExpanded = 'true';
    this.place();
  }

  private place(): void {
    if (!this.isOpen) return;
    const { left, bottom, width } = this.box.getBoundingClientRect();
    const room = innerWidth - 2 * MARGIN;
    const ownWidth = Math.min(room, Math.max(width, LEAST_WIDTH));
    const { style } = this.element;
    style.width = `${ownWidth}px`;
    style.left = `${Math.max(MARGIN, Math.min(left, innerWidth - MARGIN - ownWidth))}px`;
    style.top = `${bottom + MARGIN / 2}px`;
    // The phone's keyboard covers the lower part of the page.
    const visible = visualViewport ? visualViewport.offsetTop + visualViewport.height : innerHeight;
    style.maxHeight = `${Math.max(120, visible - bottom - 2 * MARGIN)}px`;
  }

  private takeKey(event: KeyboardEvent): void {
    if (!this.isOpen || event.isComposing) return;
    const { active, items } = this;
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      const step = event.key === 'ArrowDown' ? 1 : -1;
      this.mark(active < 0 && step < 0 ? items.length - 1 : (active + step + items.length) % items.length);
    } else if (event.key === 'Enter' && active >= 0) this.choose(active, event);
    else if (event.key === 'Escape') this.close();
    else return;
    event.preventDefault();
  }

  private mark(position: number): void {
    this.active = position;
    [...this.element.children].forEach((line, i) => {
      line.setAttribute('aria-selected', String(i === position));
      if (i === position) line.scrollIntoView({ block: 'nearest' });
    });
    if (position < 0) this.box.removeAttribute('aria-activedescendant');
    else this.box.setAttribute('aria-activedescendant', `${this.element.id}-${position}`);
  }

  private choose(position: number, event: Event): void {
    const item = this.items[position];
    this.close();
    this.box.value = String(item.value ?? '');
    this.box.blur();
    this.options.choose(item, event);
  }

  /** Closes the list; what is still to come for the present text stays away too. */
  close(): void {
    this.lastQuestion++;
    this.element.remove();
    this.mark(-1);
    this.box.ariaExpanded = 'false';
  }

  /** Takes the list from its box for good. */
  remove(): void {
    this.close();
    this.listening.abort();
  }
}
