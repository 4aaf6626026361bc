/** How elements of a form definition become objects. Attributes and child elements are members alike. */

export type Member = string | ElementMembers | Member[];

export interface ElementMembers {
  [name: string]: any;
}

/** Names that every object carries can't be told from what a file says. */
export const isRefusedName = (name: string) => name in Object.prototype;

/** What a member says that is read as a text, also where its element has attributes of its own, or stands there several times. */
export function textIn(member: unknown): string | undefined {
  if (member == null) return undefined;
  if (Array.isArray(member)) return member.map(textIn).join(' ');
  return typeof member === 'object' ? (textIn((member as { text?: unknown }).text) ?? '') : String(member);
}

/** Attributes that only declare a namespace say nothing of their element. */
const NAMESPACES = 'http://www.w3.org/2000/xmlns/';

const memberName = (name: string) => name.replaceAll('-', '_');

function textOf(element: Element): string {
  let text = '';
  for (const node of element.childNodes) {
    if (node.nodeType === Node.TEXT_NODE || node.nodeType === Node.CDATA_SECTION_NODE) {
      text += (node.nodeValue ?? '').trim();
    }
  }
  return text;
}

/** An element without attributes and children is its text. A name that occurs again makes a list. */
export function membersOf(element: Element): string | ElementMembers {
  const text = textOf(element);
  const attributes = [...element.attributes].filter(({ namespaceURI }) => namespaceURI !== NAMESPACES);
  if (attributes.length === 0 && element.children.length === 0) return text;

  const members: ElementMembers = {};
  for (const { name, value } of attributes) {
    if (!isRefusedName(memberName(name))) members[memberName(name)] = value;
  }
  const children = new Map<string, Member[]>();
  for (const child of element.children) {
    const name = memberName(child.localName);
    if (isRefusedName(name)) continue;
    const earlier = children.get(name);
    if (!earlier || (earlier.length === 1 && earlier[0] === '')) children.set(name, [membersOf(child)]);
    else earlier.push(membersOf(child));
  }
  for (const [name, values] of children) members[name] = values.length === 1 ? values[0] : values;
  if (text) members.text = text;
  return members;
}
