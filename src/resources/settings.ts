import { isTrue } from '../foundation/util/texts.ts';
import { encodeXmlAttributeValue, encodeXmlValue, NOT_IN_XML } from '../foundation/util/xml.ts';
import type { QelMap } from '../map/object/types.ts';
import type { ResourceReference } from './resource-reference.ts';

/** One setting of a reference: how it is read from the `Resource` element, and how it is written there. */
export interface Setting {
  /** Name of the child element. */
  element: string;
  /** Runs when there is such an element, the first of which it gets. */
  read?(reference: ResourceReference, element: Element, elements: ElementIndex): void;
  /** The element's text; empty when the setting isn't saved. */
  write?(reference: ResourceReference, map: QelMap | undefined): string;
}

/**
 * The elements below a `Resource` element, by name. What a style document and the parameters of a processor consist of
 * is theirs alone, whatever the names.
 */
export class ElementIndex {
  private readonly byName = new Map<string, Element[]>();

  constructor(root: Element) {
    this.collect(root);
  }

  private collect(parent: Element): void {
    for (const element of parent.children) {
      const name = element.nodeName;
      const others = this.byName.get(name);
      if (others) others.push(element);
      else this.byName.set(name, [element]);
      if (name !== 'Style' && name !== 'RecordProcessors') this.collect(element);
    }
  }

  all(name: string): Element[] {
    return this.byName.get(name) ?? [];
  }
}

function xmlText(value: unknown): string {
  return String(value).replace(NOT_IN_XML, '');
}

/** A parser makes blanks of line breaks in attributes, and drops carriage returns anywhere, unless they are escaped. */
const escaped = (character: string) => `&#${character.charCodeAt(0)};`;

export function attribute(name: string, value: unknown): string {
  return ` ${name}='${encodeXmlAttributeValue(xmlText(value)).replace(/[\t\n\r]/g, escaped)}'`;
}

/** The attribute, unless the value is empty. */
export function optionalAttribute(name: string, value: unknown): string {
  return value ? attribute(name, value) : '';
}

export function textElement(name: string, value: unknown, attributes = ''): string {
  return `<${name}${attributes}>${encodeXmlValue(xmlText(value)).replaceAll('\r', escaped)}</${name}>`;
}

/** For expressions, which stay readable this way. */
export function cdataElement(name: string, value: unknown, attributes = ''): string {
  return `<${name}${attributes}><![CDATA[${xmlText(value).replaceAll(']]>', ']]]]><![CDATA[>')}]]></${name}>`;
}

/** Makes a value of an element's text; undefined leaves the field as it is. */
export type Parser = (text: string) => unknown;

const isFalse = (value: unknown) => String(value).toLowerCase() === 'false';

export const asText = (text: string) => text;
export const trueOrFalse = (text: string) => (isTrue(text) ? true : isFalse(text) ? false : undefined);
/** Any other text than "true" is false. */
export const trueElseFalse = (text: string) => isTrue(text);
export const onlyTrue = (text: string) => isTrue(text) || undefined;
export const onlyFalse = (text: string) => (isFalse(text) ? false : undefined);
/** Keeps the text itself, when it says "true". */
export const textOfTrue = (text: string) => (isTrue(text) ? text : undefined);
/** The whole number with which the text begins. */
export const leadingNumber = (text: string) => {
  const number = Number.parseInt(text, 10);
  return Number.isNaN(number) ? undefined : number;
};
export const wholeNumber = (text: string) => (Number.isNaN(Number(text)) ? undefined : leadingNumber(text));

/** Whether a value is written. */
export type Condition = (value: any) => boolean;

export const whenSet: Condition = (value) => value != null && value !== '' && value !== false;
/** False is written too. */
export const whenGiven: Condition = (value) => value != null;
export const whenTrue: Condition = isTrue;
export const whenFalse: Condition = isFalse;
export const whenNotZero: Condition = (value) => whenSet(value) && Number(value) !== 0;
export const never: Condition = () => false;

/** A setting that is one field and the text of one element. */
export function plain(
  element: string,
  field: keyof ResourceReference,
  parse: Parser,
  isWritten: Condition,
): Setting {
  return {
    element,
    read(reference, { textContent }) {
      const value = textContent ? parse(textContent) : undefined;
      if (value !== undefined) (reference as { [name: string]: any })[field] = value;
    },
    write: (reference) => (isWritten(reference[field]) ? textElement(element, reference[field]) : ''),
  };
}
