/** Reading a style document by the names of its elements and attributes, whatever their namespace prefix. */

import { faultOf } from '../../foundation/util/xml.ts';

export function readStyleDocument(source: string | Document): Document {
  const document = typeof source === 'string' ? new DOMParser().parseFromString(source, 'text/xml') : source;
  const fault = faultOf(document);
  if (fault) throw new Error(`The style is no valid XML: ${fault}`);
  return document;
}

export function childrenOf(parent: Element, name: string): Element[] {
  return [...parent.children].filter((child) => child.localName === name);
}

/** The first element of that name in the order of the document. */
export function findElement(parent: Document | Element, name: string): Element | undefined {
  return parent.getElementsByTagNameNS('*', name)[0];
}

/** The first child of that name; the style can't be compiled without it. */
export function requiredChild(parent: Element, name: string): Element {
  const [child] = childrenOf(parent, name);
  if (!child) throw new Error(`The style's "${parent.localName}" has no "${name}"`);
  return child;
}

export function textOf(element: Element): string {
  return (element.textContent ?? '').trim();
}

/** The element's attributes in their order, without declarations of namespaces. */
export function attributesOf(element: Element): [name: string, value: string][] {
  return [...element.attributes]
    .filter(({ name }) => name !== 'xmlns' && !name.startsWith('xmlns:'))
    .map(({ localName, value }) => [localName, value]);
}

export function attributeOf(element: Element, name: string): string | null {
  return attributesOf(element).find(([attribute]) => attribute === name)?.[1] ?? null;
}
