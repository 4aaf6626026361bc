import { faultOf, getXmlDom } from '../../foundation/util/xml.ts';

/** A map composition holds at least one of these, and an error page none. */
const ELEMENTS = ['Layers', 'MapView', 'AppSettings', 'Layer'];

/** The document of a map composition; null when the text isn't one. */
export function readComposition(text: string): XMLDocument | null {
  const document = getXmlDom(text);
  const holds = (name: string) => document.getElementsByTagName(name).length > 0;
  return !holds('parsererror') && ELEMENTS.some(holds) ? document : null;
}

/** What keeps the content of a file from being a map composition; nothing when it is one. */
export function compositionFault(content: unknown): string | undefined {
  if (typeof content !== 'string') return 'It is no text.';
  const composition = readComposition(content);
  if (composition?.querySelector('Layer, AppSettings')) return undefined;
  if (composition) return 'It is empty.';
  const fault = faultOf(getXmlDom(content));
  return fault ? `It is no valid XML: ${fault}.` : 'It is no map composition.';
}
