import { QelEvent } from '../../foundation/events/event.ts';
import { Qel, resolveName } from '../../foundation/names/names.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { debug } from '../../foundation/util/log.ts';
import { takeBackButton } from '../../platform/shell/back-button.ts';
import type { SurfaceContainer } from '../container.ts';
import { leavePage, PageTransitions, whenAtRest } from '../page-stack/page-transitions.ts';
import { addContextHelp, type ClassicParameters, type Contents, fill, runFrame } from './chrome.ts';

interface PageParameters extends ClassicParameters {
  /** Number of the way in which the page comes. */
  animation: number | string;
}

const DEFAULTS = { removeOnClose: true, animation: 68, mapName: '' };
const WRAPPER = 'page-container';
const FADES_OUT = 69;

/** Activities that the page has places for, and the classes of these places. */
const ACTIVITIES = ['chemical', 'other', 'cultural', 'physical'];

/** The pages of the application, over everything, with an empty page below the first one. */
function findWrapper(): HTMLElement {
  const known = document.getElementById(WRAPPER);
  if (known) return known;
  const wrapper = document.createElement('div');
  wrapper.id = WRAPPER;
  wrapper.className = 'pt-wrapper classic-pages';
  document.body.append(wrapper);
  PageTransitions.bindTriggers(wrapper);
  PageTransitions.addPage(1, wrapper);
  return wrapper;
}

/** Takes the application's pages out when none but the empty one is left. */
function tidy(wrapper: Element): void {
  if (wrapper.classList.contains('classic-pages') && wrapper.childElementCount < 2) wrapper.remove();
}

/** Shows content as a page that takes the place of the one before it. */
export class Page implements SurfaceContainer {
  /** Heard once, however the page was left. */
  readonly onDisposeListener = new QelEvent<void>();
  private readonly params: PageParameters;
  private page: Element | undefined;
  private isDisposed = false;
  private leaveBackButton = () => {};

  constructor(params: ClassicParameters) {
    debug('Summary: Constructing "page" surface container.');
    this.params = { ...DEFAULTS, ...params };
  }

  /**
   * Calls back with the element that holds the contents; with nothing when there is no frame for them. While another page
   * is on its way, this one waits for it.
   */
  render(contents: Contents, callback?: (place?: Element) => void): void {
    this.isDisposed = false;
    runFrame('pagetemplate', this.params, (markup) => {
      if (markup === null) {
        callSafely(callback);
        return;
      }
      const wrapper = findWrapper();
      whenAtRest(wrapper, () => {
        const page = this.isDisposed ? undefined : this.addPage(wrapper, markup);
        const place = page?.querySelector('.details-content') ?? undefined;
        if (place) fill(place, contents);
        if (page) addContextHelp(this.params.contextHelp, page);
        else tidy(wrapper);
        callSafely(callback, place);
      });
    });
  }

  private addPage(wrapper: Element, markup: string): Element | undefined {
    const page = PageTransitions.addPage(Number.POSITIVE_INFINITY, wrapper, {
      fullHtml: markup,
      listener: () => {
        this.dispose();
        queueMicrotask(() => tidy(wrapper));
      },
    });
    if (!page) return undefined;
    this.page = page;
    this.leaveBackButton = takeBackButton(wrapper as HTMLElement, () => this.remove());
    this.show();
    page.querySelector('#close-list-view')?.addEventListener('click', () => this.remove());
    const places = ACTIVITIES.map((activity) => [
      `${activity}Surface`,
      page.querySelectorAll(`.log_${activity}_activity_command`),
    ]);
    const mapName = this.params.mapName || Qel.CommandContext?.mapName;
    resolveName('setupLogActivityToolbar')?.(mapName, Object.fromEntries(places));
    return page;
  }

  show(callback?: () => void): void {
    const { page } = this;
    if (page?.isConnected) {
      PageTransitions.gotoPageNumber(
        PageTransitions.getPageNumber(page),
        this.params.animation,
        page.parentElement,
      );
    }
    callSafely(callback);
  }

  hide(): void {
    this.remove();
  }

  /** Calls nobody back. The page goes as soon as no other one is on its way. */
  remove(): void {
    if (this.page) leavePage(this.page, FADES_OUT);
    this.dispose();
  }

  private dispose(): void {
    if (this.isDisposed) return;
    this.isDisposed = true;
    this.leaveBackButton();
    this.onDisposeListener._notify();
  }
}
