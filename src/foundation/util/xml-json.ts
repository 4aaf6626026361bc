import type { ServerJSON, ServerResult, ServerRow } from '../connection/types.ts';
import { encodeXmlName, getNodeXml, getXmlDom } from './xml.ts';

/** A member's name as a name that XML accepts, which can't begin with a digit. */
function xmlNameOf(memberName: string): string {
  const name = encodeXmlName(memberName);
  return /^[A-Za-z_]/.test(name) ? name : `_${name}`;
}

/** The members of a list, or of an object whose names are positions; nothing for any other object. */
function listItems(value: object | null): unknown[] | undefined {
  if (Array.isArray(value)) return value;
  const names = Object.keys(value ?? {});
  return names.every((name) => /^\s*[+-]?\d/.test(name)) ? Object.values(value ?? {}) : undefined;
}

function fillElement(
  document: XMLDocument,
  element: Element,
  source: Record<string, any>,
  useAttributes: boolean,
): void {
  const appendChild = (name: string, value: unknown) => {
    const child = element.appendChild(document.createElement(name));
    if (value == null || typeof value === 'object') fillElement(document, child, value ?? {}, true);
    else child.textContent = String(value);
  };
  for (const [memberName, value] of Object.entries(source)) {
    if (value === undefined || typeof value === 'function') continue;
    const name = xmlNameOf(memberName);
    if (typeof value === 'object') {
      for (const item of listItems(value) ?? [value]) appendChild(name, item);
    } else if (useAttributes) element.setAttribute(name, String(value));
    else appendChild(name, value);
  }
}

/**
 * Writes an object into an element, by default the document's own: lists as repeated children, objects as children,
 * anything else as attributes, or as children for the members of the top object when `useAttributes` is false.
 */
export function json2xml(
  document: XMLDocument,
  source: Record<string, any>,
  element?: Element | boolean | null,
  useAttributes = true,
): Element {
  const target = element && typeof element === 'object' ? element : document.documentElement;
  fillElement(document, target, source ?? {}, typeof element === 'boolean' ? element : useAttributes);
  return target;
}

/** Applies an XSLT 1.0 stylesheet to an XML text. */
export function transformXml(xml: string, stylesheet: string, params?: Record<string, any> | null): string {
  const processor = new XSLTProcessor();
  processor.importStylesheet(getXmlDom(stylesheet));
  for (const [name, value] of Object.entries(params ?? {})) processor.setParameter(null, name, value);
  return getNodeXml(processor.transformToDocument(getXmlDom(xml)));
}

export function parseXml(xml: string): XMLDocument {
  return getXmlDom(xml);
}

/** The joined text of all elements below the node that match the selector. */
export function nodeVal(node: ParentNode | null | undefined, selector: string): string {
  return [...(node?.querySelectorAll(selector) ?? [])].map((element) => element.textContent).join('');
}

/** A 32-bit hash of the value's text. */
export function getHashCode(value: unknown): number {
  const text = String(value);
  let hash = 0;
  for (let index = 0; index < text.length; index++) {
    hash <<= 1;
    if (hash < 0) hash |= 1;
    hash ^= text.charCodeAt(index);
  }
  return hash;
}

/** One record set of an answer; one that isn't chained has only the first. */
export function getRecordSet(index: number, answer: ServerJSON | null | undefined): ServerResult | null {
  const results = answer?.Response?.Results;
  if (!results) return null;
  if (!results.RecordSet) return index === 0 ? results : null;
  return results.RecordSet[index] ?? null;
}

/** The first row of a record set. */
export function getFirstRow(recordSet: ServerResult | null | undefined): ServerRow | null {
  const rows = recordSet?.Data?.Row;
  return (Array.isArray(rows) && rows.length > 0 ? rows[0] : (rows as ServerRow)) ?? null;
}

/** The row at a position; a single row stands at 0. */
export function getRowAt(recordSet: ServerResult | null | undefined, index: number): ServerRow | null {
  const rows = recordSet?.Data?.Row;
  if (Array.isArray(rows) && rows.length > 0) return rows[index];
  return index === 0 ? ((rows as ServerRow) ?? null) : null;
}

/** Where the transformer file of a resource's surface lies; empty unless the resource is a folder and a layer. */
export function surfaceTransformerPathGenerator(
  resourceName?: string | null,
  appName?: string | null,
  surface?: string | null,
): string {
  if (!resourceName || !appName || !surface) return '';
  const parts = ['/', '\\']
    .map((separator) => resourceName.split(separator))
    .find(({ length }) => length === 2);
  if (!parts) return '';
  const [folder, layer] = parts;
  return `${folder}/Transformers/RecordTransformer_${folder}_${layer}_${appName}_${surface}.xml`;
}

/** A plain record as XML text: the root `record` with one element per member. */
export function transformToXML(record: Record<string, any>): string {
  return getNodeXml(json2xml(getXmlDom('<record></record>'), record, false));
}
