/*
 * Draws the results it is told of as a strip in a given element and turns clicks there into
 * events. New results go through a template whose markup is then rendered and bound, while an
 * empty or missing list clears the element and calls the owner back. The chosen index is kept
 * between drawings, so the mark is set again each time.
 */
import { QelEvent } from '../../foundation/events/event.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { type ClassicParameters, type Contents, fill, findBySelector, onTouch, runFrame } from './chrome.ts';

interface ResultsParameters extends ClassicParameters {
  templateName: string;
  /** Path of a template that is tried first. */
  templatePath?: string;
  /** The element that shows the strip, or its selector. */
  surface?: string | Element | ArrayLike<Element>;
  results?: unknown[];
}

type Finished = (isDone: true) => void;

/**
 * Counts among siblings from zero, so the third link gives 2; an element that is missing or has no
 * parent gives -1.
 */
const positionOf = (element: Element | null | undefined) =>
  Array.from(element?.parentElement?.children ?? []).indexOf(element!);

/** A strip with the further results of a selection. Whoever has selected tells it what there is. */
export class ShowMoreResults {
  readonly resultSelected = new QelEvent<{ index: number }>();
  readonly showListSelected = new QelEvent<{ index: number }>();
  readonly viewAllSelected = new QelEvent<void>();
  private readonly params: ResultsParameters;
  private readonly surface: HTMLElement | null;
  /**
   * No label has position -1, so nothing is marked until a result becomes active.
   */
  private activeIndex = -1;

  /** @param nothingToShow is called whenever there is nothing to show. */
  constructor(
    params: ClassicParameters,
    private readonly nothingToShow?: () => void,
  ) {
    this.params = { templateName: 'mobileshowmoreresults', ...params };
    const { surface } = this.params;
    if (typeof surface === 'string') this.surface = findBySelector(surface);
    else this.surface = (surface instanceof Element ? surface : (surface?.[0] ?? null)) as HTMLElement | null;
  }

  resultsAdded(event?: { results?: unknown[] }): void {
    const { params } = this;
    // Stored in the parameters because the template is filled from them, and compared by identity
    // below to recognise an outdated drawing.
    params.results = event?.results;
    if (!params.results?.length) {
      this.surface?.replaceChildren();
      callSafely(this.nothingToShow);
      return;
    }
    const take = (markup: string | null) => {
      // Results that have come meanwhile have a strip of their own.
      if (params.results !== event?.results) return;
      // A missing template is treated like an empty list, though the element keeps what it showed.
      if (markup === null) callSafely(this.nothingToShow);
      else this.render(markup);
    };
    runFrame(params.templateName, params, take, params.templatePath);
  }

  activeResultChanged({ index }: { index: number }): void {
    this.activeIndex = index;
    this.surface?.querySelectorAll('.command_name').forEach((label, position) => {
      label.classList.toggle('selected', position === index);
    });
  }

  render(contents: Contents, callback?: Finished): void {
    const { surface } = this;
    if (surface) {
      fill(surface, contents);
      this.activeResultChanged({ index: this.activeIndex });
      for (const entry of surface.querySelectorAll('.title_section a')) {
        entry.addEventListener('click', (event) => {
          event.preventDefault();
          const chosen = { index: positionOf(entry) };
          // Listeners hear of the choice before the label is marked.
          this.resultSelected._notify(chosen);
          this.activeResultChanged(chosen);
        });
      }
      const asList = surface.querySelector('#resultsToListCommand');
      asList?.addEventListener('click', () => {
        // The position is that of the command's parent, since the command sits inside an entry of
        // its own.
        this.showListSelected._notify({ index: positionOf(asList.parentElement) });
      });
      onTouch(surface, 'js-close_card', () => surface.replaceChildren());
      onTouch(surface, 'js-viewAll', () => this.viewAllSelected._notify());
    }
    // Called even when there is no element to draw in, so a caller waiting for the end is not left
    // hanging.
    callSafely(callback, true);
  }

  show(_event?: unknown, callback?: Finished): void {
    this.surface?.classList.remove('hide');
    callSafely(callback, true);
  }

  hide(_event?: unknown, callback?: Finished): void {
    this.surface?.classList.add('hide');
    callSafely(callback, true);
  }
}
