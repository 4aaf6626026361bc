/*
 * Puts content into a framed card and shows it in a balloon that points at a configured host
 * element on the map. The constructor finds and hides the host and fetches the frame; render then
 * positions the host, fills the frame and prepares a balloon, and show opens it. So render has to
 * come before show, or there is nothing to open. Hiding is the same as removing: it closes the
 * balloon, hides the host, resets the map's shape and tells the listeners.
 */
import { toElements } from '../../cards/templates/markup.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { Qel, resolveName } from '../../foundation/names/names.ts';
import { ApplicationObjectNames, registryOf } from '../../foundation/registries/application-objects.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { debug } from '../../foundation/util/log.ts';
import { Balloon as BalloonTip, readSides } from '../../platform/widgets/balloon.ts';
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

interface BalloonParameters extends ClassicParameters {
  /** Selector of the element that the balloon points at. */
  selector: string;
  /** Where that element is put, in pixels. */
  pos: { absX?: number; absY?: number };
  /** Sides on which the balloon may open; without any, the one with the most room. */
  directions?: string | string[];
}

/** Shows content in a balloon at a place of the map. */
export class Balloon implements SurfaceContainer {
  /** Heard once for each removal. */
  readonly onDisposeListener = new QelEvent<void>();
  private readonly params: BalloonParameters;
  private readonly host: HTMLElement | null;
  private readonly container = document.createElement('div');
  /**
   * Where the contents go. It is the bare container until the frame has arrived, and stays so if
   * there is no template.
   */
  private place: Element = this.container;
  private tip: BalloonTip | undefined;

  constructor(params: ClassicParameters) {
    debug('Balloon: Constructing "balloon" surface container.');
    this.params = { selector: '', pos: {}, ...params };
    this.params.mapName ||= Qel.CommandContext?.mapName;
    this.host = findBySelector(this.params.selector);
    this.host?.classList.add('hide');
    runFrame('mapselectballoon', this.params, (markup) => {
      if (markup === null) {
        debug('Balloon: Container template not found.');
        return;
      }
      this.container.replaceChildren(toElements(markup));
      this.place = this.container.querySelector('.balloon-content') ?? this.container;
      this.container.querySelector('#summary')?.classList.add('mapBalloonContent');
      onTouch(this.container, 'js-close_card', () => this.hide());
    });
  }

  render(contents: Contents, callback?: () => void): void {
    const { host, params } = this;
    // Closes the balloon of an earlier rendering without telling the listeners, since the surface
    // itself lives on.
    this.tip?.close();
    if (host) {
      host.replaceChildren();
      host.classList.remove('hide');
      // Left and top have no effect on a static element; a host that is already positioned keeps
      // its own way.
      if (getComputedStyle(host).position === 'static') host.style.position = 'absolute';
      const { absX = 0, absY = 0 } = params.pos;
      Object.assign(host.style, { left: `${absX}px`, top: `${absY}px` });
    }
    fill(this.place, contents);
    // Prepared here but opened by show. A touch on the map outside doesn't close it; the cross in
    // the frame does.
    this.tip = new BalloonTip({
      content: this.container,
      sides: readSides(params.directions),
      width: 500,
      spikeGirth: 15,
      spikeLength: 25,
      closesOutside: false,
    });
    addContextHelp(params.contextHelp, this.container);
    callSafely(callback);
  }

  show(callback?: () => void): void {
    // Without a host there is nothing to point at, so nothing opens, but the callback still runs.
    if (this.host) {
      this.host.classList.remove('hide');
      this.tip?.open(this.host);
    }
    callSafely(callback);
  }

  hide(callback?: () => void): void {
    this.remove(callback);
  }

  remove(callback?: () => void): void {
    const { tip } = this;
    // Cleared before closing, so a second remove, or one set off by the closing itself, finds no
    // balloon and doesn't notify again.
    this.tip = undefined;
    tip?.close();
    this.host?.replaceChildren();
    this.host?.classList.add('hide');
    const map = registryOf(this.params.mapName)?.getObjectByName(ApplicationObjectNames.MAP);
    callSafely(resolveName('resetBalloonAndShape'), map);
    callSafely(callback);
    // Heard after the callback, and just when something had been rendered. Rendering again after a
    // removal makes a new balloon, whose removal is told anew.
    if (tip) this.onDisposeListener._notify();
  }
}
