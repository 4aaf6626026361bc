/*
 * Draws a record's card into an element of the page that it looks up by selector. The frame is
 * drawn once, on construction; each rendering fills it, replaces the listeners and, unless told
 * otherwise, shows the card. Listeners also sit on elements outside the card, so one abort signal
 * per rendering ties them together and ends them on the next rendering or on removal. Without a
 * host nothing is drawn, but callbacks and events still come.
 */
import { toElements } from '../../cards/templates/markup.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { Qel, resolveName } from '../../foundation/names/names.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { debug, error } from '../../foundation/util/log.ts';
import { ShowInSurfaceCommand } from '../commands/show-in-surface.ts';
import type { SurfaceContainer } from '../container.ts';
import {
  addContextHelp,
  type ClassicParameters,
  type Contents,
  fill,
  findBySelector,
  onTouch,
  runFrame,
} from './chrome.ts';

interface SummaryParameters extends ClassicParameters {
  /** Shows the summary as soon as it is drawn. */
  autoOpen: boolean;
  templateName: string;
  /** Selector of the element that the summary lives in. */
  selector?: string;
  /** The record's fields. */
  record?: Record<string, any>;
  surfaceType?: string;
  resourceName?: string;
}

type Finished = (isDone: true) => void;

const DEFAULTS = { animation: 1, removeOnClose: true, autoOpen: true, templateName: 'summaryTemplate' };

/** Where the window with the whole record opens, and under which id the next one finds it. */
const POP_OUT = {
  options: {
    dialogClass: 'identify_results_section',
    width: 'none',
    minHeight: 'none',
    position: { my: 'left top', at: 'right top', of: '#identify_results_section' },
  },
  containerId: 'SubjectSummary',
};

/** Shows a record as a card in an element of the page. */
export class Summary implements SurfaceContainer {
  readonly opened = new QelEvent<void>();
  readonly closed = new QelEvent<void>();
  /**
   * Notified on each removal, with no check for an earlier one, unlike the window and the page,
   * which notify once.
   */
  readonly onDisposeListener = new QelEvent<void>();
  private readonly params: SummaryParameters;
  private readonly host: HTMLElement | null;
  private place: Element | null = null;
  /** Takes away what was bound to the card and to the rest of the page when it was rendered last. */
  private listeners = new AbortController();

  constructor(params: ClassicParameters) {
    debug('Summary: Constructing "summary" surface container.');
    this.params = { ...DEFAULTS, ...params };
    const { selector, templateName } = this.params;
    this.host = findBySelector(selector);
    if (!this.host) {
      error(`Summary: there is no element "${selector}"`);
      return;
    }
    debug(`summary : ${selector} found.`);
    // Without a template the host is emptied and no place for contents is found; rendering then
    // skips the filling but still shows the host.
    runFrame(templateName.toLowerCase(), this.params, (markup) => {
      this.host!.replaceChildren(toElements(markup ?? ''));
      this.place = this.host!.querySelector('.summary-content');
    });
  }

  render(contents: Contents, callback?: Finished): void {
    const { host, place, params } = this;
    if (host) {
      if (place) fill(place, contents);
      addContextHelp(params.contextHelp, host);
      // Must come before anything is bound again; otherwise a second rendering would answer each
      // click twice.
      this.listeners.abort();
      this.listeners = new AbortController();
      onTouch(host, 'js-close_card', () => this.remove(), this.listeners.signal);
      this.setUpPopOut(host);
      this.setUpSystems(host);
    }
    if (params.autoOpen) this.show(callback);
    else callSafely(callback, true);
  }

  private setUpPopOut(host: HTMLElement): void {
    const { record, surfaceType, resourceName, title } = this.params;
    const context = Qel.CommandContext;
    // A record with the id "7" is offered a window on "desktop" but not on "mobile"; an empty or
    // missing id rules it out everywhere.
    const isOffered = Boolean(record?._QEL_ID) && context.appVersion !== 'mobile';
    for (const control of host.querySelectorAll('.js-popout_card')) {
      control.classList.toggle('hide', !isOffered);
    }
    if (!isOffered) return;
    // The fixed container id together with keeping the window on close lets the next pop-out use
    // the same window. Retaining the position then drops the placement in the options, so the
    // window stays where the user left it.
    const command = new ShowInSurfaceCommand(
      {
        SurfaceType: 'Details',
        SurfaceName: surfaceType,
        ResourceName: resourceName,
        KeyFields: '_QEL_ID',
        KeyValues: record!._QEL_ID,
        Fields: '*',
        Options: JSON.stringify({
          ...POP_OUT,
          title: record!._DESCRIPTOR || title || '',
          MaxHeight: 700,
          removeOnClose: false,
          retainPosition: true,
        }),
      },
      context,
    );
    onTouch(host, 'js-popout_card', () => command.exec(), this.listeners.signal);
  }

  /** Where the deployment has systems that can be switched on and off, the card gets a switch for those of its layer. */
  private setUpSystems(host: HTMLElement): void {
    // Looked up at each rendering, so a command published after construction is still found.
    const EditSystems: any = resolveName('Qel.Toolkit.Commands.EditSystems');
    const toggle = host.querySelector('.js-system_toggle');
    const systems = { resource: this.params.resourceName, systems: /[^*]/ };
    const command = EditSystems && toggle ? new EditSystems(systems, Qel.CommandContext) : null;
    const isEnabled = command?.isEnabled() === true;
    host.classList.toggle('has-toggle', isEnabled);
    if (!isEnabled) {
      toggle?.classList.toggle('hide');
      return;
    }
    const { signal } = this.listeners;
    // Searches the whole document, since these links may stand outside the card.
    for (const control of document.querySelectorAll('.js-click')) {
      const selector = control.getAttribute('selector');
      if (!selector) continue;
      const pass = () => {
        // The targets are looked up at the time of the click, so elements added after rendering
        // are reached too.
        for (const target of document.querySelectorAll<HTMLElement>(selector)) target.click();
      };
      control.addEventListener('click', pass, { signal });
    }
    const boxes = host.querySelectorAll<HTMLInputElement>('[id="system_switch"]');
    const update = () => {
      // The command's state decides, not the click: a box that the browser has just ticked is
      // unticked again if the state is not active.
      for (const box of boxes) box.checked = command.getState().active === true;
    };
    for (const box of boxes) box.addEventListener('click', () => command.exec(null, update), { signal });
    // Brings the boxes in line with the present state before the first click.
    update();
  }

  show(callback?: Finished | boolean, notify?: boolean): void {
    this.finish(callback, notify, () => this.host?.classList.remove('hide'), this.opened);
  }

  hide(callback?: Finished | boolean, notify?: boolean): void {
    this.finish(callback, notify, () => this.host?.classList.add('hide'), this.closed);
  }

  remove(callback?: Finished | boolean, notify?: boolean): void {
    // A false in either argument silences the removal: the card is not hidden first and "closed"
    // is not heard, but disposal is.
    const isTold = callback === false ? false : notify;
    if (isTold !== false) this.hide();
    this.listeners.abort();
    this.host?.replaceChildren();
    // Called here and not passed to the hiding above, so it runs after the card is gone, and also
    // when the removal is silent.
    if (typeof callback === 'function') callSafely(callback, true);
    this.onDisposeListener._notify();
  }

  /** The flag may stand in the callback's place. */
  private finish(
    callback: Finished | boolean | undefined,
    notify: boolean | undefined,
    work: () => void,
    event: QelEvent<void>,
  ): void {
    // The order is fixed: the class changes, then the callback runs, then the event is heard. With
    // a callback and a false flag, the callback runs but no event follows.
    work();
    if (typeof callback === 'function') callSafely(callback, true);
    if (callback !== false && notify !== false) event._notify();
  }
}
