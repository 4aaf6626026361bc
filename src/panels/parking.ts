import { getGuid } from '../foundation/util/basics.ts';
import type { SurfaceContainerParameters } from '../surfaces/container.ts';

/** The members that have a value; null is one. */
function givenIn(source: object | undefined | null): Record<string, any> {
  return Object.fromEntries(Object.entries(source ?? {}).filter(([, value]) => value !== undefined));
}

/** The parameters over the defaults of the container's class, and their `options` over both. */
export function withDefaults<Defaults extends object>(
  defaults: Defaults,
  params: SurfaceContainerParameters | undefined,
): Defaults & Record<string, any> {
  return { ...defaults, ...givenIn(params), ...givenIn(params?.options) };
}

/** Lets an element wait in the page, unseen, until the view that shows it takes it over. */
export function park(contents: Element | null | undefined, holderId: string): HTMLElement {
  const holder = document.createElement('div');
  holder.id = holderId;
  holder.style.display = 'none';
  if (contents) holder.append(contents);
  document.body.append(holder);
  return holder;
}

/** The id itself or, while something else in the page bears it, one like it. */
export const freeId = (id: string): string => (document.getElementById(id) ? `${id}_${getGuid()}` : id);
