import './classic.css';
import { compileTemplate, precompiledTemplates } from '../../cards/templates/engine.ts';
import { toElements } from '../../cards/templates/markup.ts';
import { Templates } from '../../cards/templates/templates.ts';
import { Qel } from '../../foundation/names/names.ts';
import type { SurfaceContainerParameters } from '../container.ts';
import { HelpEnabledControl } from '../help/help-control.ts';
import type { HelpRequest } from '../help/help-requests.ts';

/** A place in a container that gets a help icon. */
interface HelpItem {
  /** Elements, or a selector of some within the container. */
  surface: string | ArrayLike<Element>;
  params?: Partial<HelpRequest>;
}

export interface ClassicParameters extends SurfaceContainerParameters {
  /** The map whose registry is asked. */
  mapName?: string;
  contextHelp?: HelpItem[];
}

/** What a container shows: an element, markup, or the several parts of a surface. */
export type Contents = string | Node | { content: Node }[];

const CROSS =
  '<button type="button" class="icon-button js-close_card" aria-label="Close"><i class="fa fa-times" aria-hidden="true"></i></button>';

/**
 * The frames of the classic containers. A frame is told apart by the name of its template, and its parts by the ids and
 * classes that the containers look for.
 */
const FRAMES = {
  dialogclassicuitemplate: '<div id="dialog-surface-content"></div>',
  summarytemplate: `<section class="classic-card">
    <header class="title-block card-section">
      <h2 class="block-left">{{#if record._DESCRIPTOR}}{{record._DESCRIPTOR}}{{else}}{{title}}{{/if}}</h2>
      <div class="block-right">
        <button type="button" class="icon-button js-popout_card" aria-label="Open in a window"><i class="fa fa-external-link" aria-hidden="true"></i></button>
        ${CROSS}
      </div>
    </header>
    <div class="summary-content"></div>
  </section>`,
  pagetemplate: `<section class="classic-page">
    <header class="title-block">
      <button type="button" id="close-list-view" class="icon-button pt-trigger" data-goto="-1" data-animation="69" data-remove="true" aria-label="Back"><i class="fa fa-chevron-left" aria-hidden="true"></i></button>
      <h2 class="block-left">{{title}}</h2>
    </header>
    <div class="details-content"></div>
  </section>`,
  mapselectballoon: `<div id="summary">
    <header class="title-block card-section"><h2 class="block-left">{{title}}</h2><div class="block-right">${CROSS}</div></header>
    <div class="balloon-content"></div>
  </div>`,
  mobileshowmoreresults: `<div class="classic-results">
    <div class="title_section">{{#each results}}<a href="#" class="button"><span class="command_name">{{#if record._DESCRIPTOR}}{{record._DESCRIPTOR}}{{else}}{{title}}{{/if}}</span></a>{{/each}}</div>
    <button type="button" class="button js-viewAll">View all</button>
    ${CROSS}
  </div>`,
};

for (const [name, text] of Object.entries(FRAMES)) precompiledTemplates.set(name, compileTemplate(text));

/** Calls back with the markup of a frame; with nothing when there is no such template. */
export function runFrame(
  name: string,
  params: ClassicParameters,
  callback: (markup: string | null) => void,
  path?: unknown,
): void {
  Templates.runTemplate(name, path ?? null, params, params.mapName || Qel.CommandContext?.mapName, callback);
}

export function fill(element: Element, contents: Contents): void {
  if (Array.isArray(contents)) element.replaceChildren(...contents.map(({ content }) => content));
  else element.replaceChildren(typeof contents === 'string' ? toElements(contents) : contents);
}

/** Asks for the help icons of a container. What is found nowhere in it goes to the fallback, where there is one. */
export function addContextHelp(
  items: HelpItem[] | undefined,
  root: ParentNode,
  fallback?: Element | null,
): void {
  for (const { surface: wish, params } of items ?? []) {
    const found = typeof wish === 'string' ? root.querySelectorAll(wish) : wish;
    const surface = found.length === 0 && fallback ? [fallback] : found;
    const type = surface[0]?.getAttribute('data-type') ?? '';
    const value = surface[0]?.getAttribute('data-value') ?? '';
    HelpEnabledControl.addHelp({ surface, type, value, ...params });
  }
}

/** What happens at a touch of each element of the class. */
export function onTouch(
  root: ParentNode,
  className: string,
  work: (event: Event) => void,
  signal?: AbortSignal,
): void {
  for (const element of root.querySelectorAll(`.${className}`)) {
    element.addEventListener('click', work, { signal });
  }
}

/** The first element that a configured selector means; none where the text isn't a selector. */
export function findBySelector(selector: unknown): HTMLElement | null {
  try {
    return selector && typeof selector === 'string' ? document.querySelector<HTMLElement>(selector) : null;
  } catch {
    return null;
  }
}
