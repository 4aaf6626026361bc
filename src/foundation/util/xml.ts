/** Reading, writing and escaping XML, on the page's own parser and serialiser. */

type MaybeNode = Node | null | undefined;

/** A document parsed from the text; nothing where there is no parser (in a worker). Malformed text doesn't fail. */
export function getXmlDom(xml: string): XMLDocument {
  if (typeof DOMParser === 'undefined') return undefined as unknown as XMLDocument;
  return new DOMParser().parseFromString(xml, 'text/xml');
}

/** What keeps a text from being XML, and where; undefined for a whole document. */
export function faultOf(document: XMLDocument): string | undefined {
  const fault = document.querySelector('parsererror');
  return (fault?.querySelector('div') ?? fault)?.textContent?.trim();
}

/** The first immediate child with exactly that name. */
export function getChildNodeByName(node: MaybeNode, name: string): Element | null {
  for (let child = node?.firstChild; child; child = child.nextSibling) {
    if (child.nodeName === name) return child as Element;
  }
  return null;
}

/** All immediate children with exactly that name. */
export function getChildNodesByName(node: MaybeNode, name: string): Element[] {
  const found: Element[] = [];
  for (let child = node?.firstChild; child; child = child.nextSibling) {
    if (child.nodeName === name) found.push(child as Element);
  }
  return found;
}

/** The node as XML text, itself included. */
export function getNodeXml(node: Node): string;
export function getNodeXml(node: MaybeNode): string | null;
export function getNodeXml(node: MaybeNode): string | null {
  return node ? new XMLSerializer().serializeToString(node) : null;
}

/** The joined text of everything below the node. */
export function getNodeValue(node: Node): string;
export function getNodeValue(node: MaybeNode): string | null;
export function getNodeValue(node: MaybeNode): string | null {
  if (!node) return null;
  return (isDocument(node) ? node.documentElement?.textContent : node.textContent) ?? '';
}

/** What stands between the node's tags: markup, or plain text when it holds nothing else. */
export function getNodeInnerXml(node: Node): string;
export function getNodeInnerXml(node: MaybeNode): string | null;
export function getNodeInnerXml(node: MaybeNode): string | null {
  if (!node) return null;
  const children = [...node.childNodes];
  if (children.length === 0 || (children.length === 1 && isText(children[0]))) return getNodeValue(node);
  return children.map((child) => getNodeXml(child)).join('');
}

/** Replaces the node's content by the value's text. */
export function setNodeValue(node: MaybeNode, value?: unknown): void {
  if (node) node.textContent = value == null ? '' : String(value);
}

export function encodeHtmlValue(value: unknown): string {
  return String(value).replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}

const HTML_ENTITIES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&apos;',
  '/': '&#x2F;',
};

/** For a value that is put into markup, between tags or in a quoted attribute. */
export function htmlEscape(value: unknown): string {
  return String(value).replace(/[&<>"'/]/g, (character) => HTML_ENTITIES[character]);
}

/** For the text of an element. */
export function encodeXmlValue(value: unknown): string {
  return encodeHtmlValue(String(value).replaceAll('&', '&amp;'));
}

/** For an attribute in quotes of either kind. */
export function encodeXmlAttributeValue(value: unknown): string {
  return encodeXmlValue(value).replaceAll("'", '&apos;').replaceAll('"', '&quot;');
}

/** Characters that no document may hold; pasted text sometimes does, and all of it would be unreadable. */
export const NOT_IN_XML = /[^\t\n\r\u{20}-\u{D7FF}\u{E000}-\u{FFFD}\u{10000}-\u{10FFFF}]/gu;

const NAME_START =
  'A-Z_a-z\\u{C0}-\\u{D6}\\u{D8}-\\u{F6}\\u{F8}-\\u{2FF}\\u{370}-\\u{37D}\\u{37F}-\\u{1FFF}\\u{200C}\\u{200D}\\u{2070}-\\u{218F}' +
  '\\u{2C00}-\\u{2FEF}\\u{3001}-\\u{D7FF}\\u{F900}-\\u{FDCF}\\u{FDF0}-\\u{FFFD}\\u{10000}-\\u{EFFFF}';
const NAME = new RegExp(
  `^[${NAME_START}][${NAME_START}\\-.0-9\\u{B7}\\u{300}-\\u{36F}\\u{203F}\\u{2040}]*$`,
  'u',
);

/** Whether an element or attribute may be called so. Browsers write others too, and the whole document is unreadable. */
export const isXmlName = (name: string): boolean => NAME.test(name);

/** Writes the value of a field as an attribute. A field whose name XML can't hold is left out. */
export function setField(row: Element, name: string, value: unknown): void {
  if (isXmlName(name)) row.setAttribute(name, String(value).replace(NOT_IN_XML, ''));
}

/** For the name of an element or attribute. */
export function encodeXmlName(value: unknown): string {
  return String(value).replace(/[^A-Za-z0-9_]/g, '_');
}

function isDocument(node: Node): node is Document {
  return node.nodeType === Node.DOCUMENT_NODE;
}

function isText(node: Node): boolean {
  return node.nodeType === Node.TEXT_NODE;
}

/** A text, an element still to be converted, or nothing. */
type XmlValue = string | Element | null;

/** A child element without attributes that holds only text is that text; an empty one is nothing. */
function simplified(element: Element): XmlValue {
  if (element.attributes.length > 0) return element;
  if (!element.firstChild) return null;
  return element.childNodes.length === 1 && isText(element.firstChild)
    ? element.firstChild.nodeValue
    : element;
}

function converted(value: XmlValue): unknown {
  if (!value) return null;
  return typeof value === 'string' ? value.trim() : objectOf(value);
}

function objectOf(node: Node): Record<string, any> {
  const groups = new Map<string, XmlValue[]>();
  const collect = (name: string, value: XmlValue) => {
    const group = groups.get(name);
    if (group) group.push(value);
    else groups.set(name, [value]);
  };
  for (const attribute of (node as Element).attributes ?? []) collect(attribute.name, attribute.value);
  for (let child = node.firstChild; child; child = child.nextSibling) {
    if (child.nodeType === Node.ELEMENT_NODE) collect(child.nodeName, simplified(child as Element));
    else if (isText(child) && child.nodeValue?.trim()) collect('value', child.nodeValue);
  }

  const result: Record<string, any> = {};
  for (const [name, values] of groups) {
    if (name === '__proto__') continue;
    result[name] = values.length === 1 ? converted(values[0]) : values.map(converted);
  }
  return result;
}

/**
 * Turns a node into a plain object with one member, named after the node. Attributes and child elements become
 * members, repeated ones lists, leaves trimmed texts, and text beside them the member `value`.
 */
export function XML2JSON(node?: MaybeNode): Record<string, any> {
  return node ? { [node.nodeName]: objectOf(node) } : {};
}

/**
 * The other form in which XML becomes an object: the element's own value, without its name around it. A leaf without
 * attributes is its text; text beside attributes or children becomes the member `text`. Child elements are named by their
 * tags, unless the caller names them in another way.
 */
export function xmlToObject(
  element: Element,
  nameOf: (element: Element) => string = ({ nodeName }) => nodeName,
): string | Record<string, any> {
  const members = new Map<string, unknown[]>();
  const collect = (name: string, value: unknown) => {
    if (name === '__proto__') return;
    const values = members.get(name);
    if (values) values.push(value);
    else members.set(name, [value]);
  };
  for (const attribute of element.attributes) collect(attribute.name, attribute.value);
  for (const child of element.children) collect(nameOf(child), xmlToObject(child, nameOf));
  const text = [...element.childNodes]
    .filter((node) => isText(node) || node.nodeType === Node.CDATA_SECTION_NODE)
    .map((node) => node.nodeValue)
    .join('')
    .trim();
  if (members.size === 0) return text;
  if (text) collect('text', text);
  return Object.fromEntries(
    [...members].map(([name, values]) => [name, values.length === 1 ? values[0] : values]),
  );
}
