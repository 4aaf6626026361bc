import { StoreManager } from '../foundation/store/store-manager.ts';
import { getGuid } from '../foundation/util/basics.ts';
import { warn } from '../foundation/util/log.ts';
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

/** Whether the page keeps that part of the store. Where it doesn't, the log says why nothing shows. */
export function isKept(path: string): boolean {
  const isThere = StoreManager.get(path) !== null;
  if (!isThere) warn(`The store has no "${path}", so what belongs there can't show.`);
  return isThere;
}

/**
 * Calls back once the entry is no longer in the list that stands at that path of the store, whoever took it out; at once
 * when it isn't there, and never where nobody keeps such a list. Gives the function that ends the watching.
 */
export function whenGone<Entry>(
  path: string,
  isEntry: (entry: Entry) => boolean,
  callback: () => void,
): () => void {
  let isOver = false;
  // The subscription calls back before there is a way out of it.
  let endWatching: (() => void) | null = null;
  const stop = () => {
    isOver = true;
    endWatching?.();
  };
  endWatching = StoreManager.subscribe(path, (entries: Entry[] | null) => {
    if (isOver || entries?.some(isEntry)) return;
    stop();
    callback();
  });
  if (isOver || !isKept(path)) stop();
  return stop;
}
