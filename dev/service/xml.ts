/** A small XML reader for the documents that the service gets and keeps. */
export interface XmlElement {
  name: string;
  attributes: Record<string, string>;
  /** Elements and texts in their order. */
  children: (XmlElement | string)[];
}

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

const decodeXml = (text: string) =>
  text.replace(/&(#x[0-9a-f]+|#\d+|\w+);/gi, (whole, entity: string) => {
    if (entity[0] !== '#') return Object.hasOwn(ENTITIES, entity) ? ENTITIES[entity] : whole;
    const code =
      entity[1].toLowerCase() === 'x' ? Number.parseInt(entity.slice(2), 16) : Number(entity.slice(1));
    return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : whole;
  });

export const encodeXml = (text: string) =>
  text.replace(/[&<>"']/g, (sign) => `&${Object.keys(ENTITIES).find((name) => ENTITIES[name] === sign)};`);

const MARKUP =
  /<!--[\s\S]*?-->|<\?[\s\S]*?\?>|<!\[CDATA\[([\s\S]*?)\]\]>|<![^>]*>|<\/([^\s>]+)\s*>|<([^\s/>]+)((?:\s+[^\s=>/]+\s*=\s*(?:"[^"]*"|'[^']*'))*)\s*(\/?)>/g;

/** The root element; an error that says what is wrong for a text that is no document. */
export function readXml(text: string): XmlElement {
  const root: XmlElement = { name: '', attributes: {}, children: [] };
  const open = [root];
  let end = 0;
  for (const match of text.matchAll(MARKUP)) {
    const parent = open[open.length - 1];
    const between = text.slice(end, match.index);
    if (between.includes('<')) throw new Error('The document is not well-formed');
    if (between) parent.children.push(decodeXml(between));
    end = match.index + match[0].length;
    const [, data, closing, name, attributes, isEmpty] = match;
    if (data !== undefined) parent.children.push(data);
    else if (closing !== undefined) {
      if (parent.name !== closing || open.length === 1) throw new Error(`Unexpected end of "${closing}"`);
      open.pop();
    } else if (name !== undefined) {
      const element: XmlElement = { name, attributes: Object.create(null), children: [] };
      for (const [, key, quotedValue] of attributes.matchAll(/([^\s=]+)\s*=\s*("[^"]*"|'[^']*')/g)) {
        element.attributes[key] = decodeXml(quotedValue.slice(1, -1));
      }
      parent.children.push(element);
      if (!isEmpty) open.push(element);
    }
  }
  if (open.length > 1) throw new Error(`"${open[open.length - 1].name}" is not closed`);
  const elements = elementsOf(root);
  if (elements.length !== 1 || text.slice(end).trim()) throw new Error('A document has one root element');
  return elements[0];
}

export const elementsOf = (element: XmlElement, name?: string) =>
  element.children.filter(
    (child): child is XmlElement => typeof child !== 'string' && (name === undefined || child.name === name),
  );

export const textOf = (element: XmlElement | undefined): string =>
  element?.children.map((child) => (typeof child === 'string' ? child : textOf(child))).join('') ?? '';

type Json = string | null | Json[] | { [member: string]: Json };

/**
 * The JSON form in which the service hands out XML files: attributes and child elements side by side, repeated names
 * as lists, a leaf without attributes as its trimmed text, other text under "value".
 */
function xmlToJson(element: XmlElement): { [member: string]: Json } {
  const members = new Map<string, Json[]>();
  const add = (name: string, value: Json) => members.set(name, [...(members.get(name) ?? []), value]);
  const asText = (text: string) => text.trim() || (text ? '' : null);
  for (const [name, value] of Object.entries(element.attributes)) add(name, asText(value));
  for (const child of element.children) {
    if (typeof child === 'string') {
      if (child.trim()) add('value', child.trim());
    } else if (Object.keys(child.attributes).length === 0 && child.children.length === 0)
      add(child.name, null);
    else if (
      Object.keys(child.attributes).length === 0 &&
      child.children.length === 1 &&
      typeof child.children[0] === 'string'
    ) {
      add(child.name, asText(child.children[0]));
    } else add(child.name, xmlToJson(child));
  }
  return Object.fromEntries(
    [...members].map(([name, values]) => [name, values.length === 1 ? values[0] : values]),
  );
}

/** A whole document in JSON form: its root element under its name. */
export function documentToJson(text: string): { [member: string]: Json } {
  return xmlToJson({ name: '', attributes: {}, children: [readXml(text)] });
}
