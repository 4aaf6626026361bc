import { getXmlDom } from '../../foundation/util/xml.ts';

/** A map composition holds at least one of these, and an error page none. */
const ELEMENTS = ['Layers', 'MapView', 'AppSettings', 'Layer'];

/** The document of a map composition; null when the text isn't one. */
export function readComposition(text: string): XMLDocument | null {
  const document = getXmlDom(text);
  const holds = (name: string) => document.getElementsByTagName(name).length > 0;
  return !holds('parsererror') && ELEMENTS.some(holds) ? document : null;
}
