import { getClass } from '../foundation/util/basics.ts';
import { error } from '../foundation/util/log.ts';
import {
  encodeXmlAttributeValue,
  encodeXmlValue,
  getChildNodeByName,
  getNodeInnerXml,
  getNodeValue,
  getXmlDom,
  NOT_IN_XML,
} from '../foundation/util/xml.ts';

/** A value that writes itself to a text; an object of its class, made without arguments, reads the text again. */
interface StorableValue {
  getClassName(): string;
  serialize(): string;
  deserialize?(text: string): void;
}

interface RecentItem {
  key: unknown;
  value?: string | StorableValue;
}

const encode = (text: unknown) => encodeXmlValue(String(text).replace(NOT_IN_XML, ''));

/** What was used last, the newest first. When it is full, what was used longest ago falls out. */
export class RecentList {
  private readonly items: RecentItem[];
  private readonly limit: number;

  /** @param xml what `toXml` has written. */
  constructor(xml?: string | null, limit?: number) {
    this.limit = typeof limit === 'number' ? limit : 10;
    this.items = xml && typeof xml === 'string' ? readItems(xml, this.limit) : [];
  }

  /** The list itself and no copy. */
  getList(): RecentItem[] {
    return this.items;
  }

  getSize(): number {
    return this.items.length;
  }

  getMaxSize(): number {
    return this.limit;
  }

  /** Puts the key in front. Without a value it keeps the one it has. */
  used(key: unknown, value?: RecentItem['value']): void {
    const index = this.items.findIndex((item) => item.key === key);
    const item = index < 0 ? { key } : this.items.splice(index, 1)[0];
    if (value != null) item.value = value;
    this.items.unshift(item);
    if (this.items.length > this.limit) this.items.pop();
  }

  remove(key: unknown): void {
    const index = this.items.findIndex((item) => item.key === key);
    if (index >= 0) this.items.splice(index, 1);
  }

  toXml(): string {
    const items = this.items.map(
      ({ key, value }) => `<MRUItem><Key>${encode(key)}</Key>${valueToXml(value)}</MRUItem>`,
    );
    return `<MRUList>${items.join('')}</MRUList>`;
  }
}

function valueToXml(value: RecentItem['value']): string {
  if (value == null) return '';
  if (typeof value !== 'object') return `<Value>${encode(value)}</Value>`;
  const name = encodeXmlAttributeValue(value.getClassName());
  return `<Value Class='${name}' >${encode(value.serialize())}</Value>`;
}

function readItems(xml: string, limit: number): RecentItem[] {
  const elements = Array.from(getXmlDom(xml).getElementsByTagName('MRUItem')).slice(0, limit);
  return elements.flatMap((element) => {
    const key = getNodeValue(getChildNodeByName(element, 'Key'));
    if (key === null) return [];
    try {
      return [{ key, value: readValue(getChildNodeByName(element, 'Value')) }];
    } catch (failure) {
      error(`The recent item "${key}" can't be read: ${(failure as Error).message}`);
      return [];
    }
  });
}

function readValue(element: Element | null): RecentItem['value'] {
  if (!element) return undefined;
  const className = element.getAttribute('Class')?.split(',')[0].trim();
  if (!className || className.toLowerCase() === 'string') return getNodeValue(element);
  const ValueClass = getClass(className);
  if (!ValueClass) throw new Error(`there is no class "${className}"`);
  const value = new ValueClass();
  // Older lists hold markup as it is.
  value.deserialize(element.firstElementChild ? getNodeInnerXml(element) : getNodeValue(element));
  return value;
}
