import { getNodeValue } from '../../foundation/util/xml.ts';

/** A step names an element, and with "[n]" at its end the n-th of that name, from 0. */
const STEP = /^(.+?)(?:\[([^\]]*)\])?$/;

function elementAt(parent: Element, step: string): Element | undefined {
  const [, name, index] = STEP.exec(step) ?? [];
  return name ? parent.getElementsByTagName(name)[Number.parseInt(index, 10) || 0] : undefined;
}

/**
 * The text at a path such as `Styles/Style[1]/text()` or `Locate/@mode`. Each step looks among all descendants of the
 * element before it. Null when the path leads nowhere.
 */
export function settingAt(settings: Element | null | undefined, path: string): string | null {
  const steps = path.split('/');
  const wanted = steps.pop()!;
  let element: Element | null | undefined = settings;
  for (const step of steps) element = element && elementAt(element, step);
  if (!element) return null;
  if (wanted === 'text()') return getNodeValue(element);
  return wanted.startsWith('@') ? element.getAttribute(wanted.slice(1)) : null;
}
