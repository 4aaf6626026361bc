/*
 * Draws a pin as an HTML element and keeps it at a location by a CSS transform. showOn(),
 * setLocation() and setOptions() all end in place(), which asks the map for the pixel and does
 * nothing while the pin is on no map. The map doesn't move the pin by itself, so its owner has to
 * call place() when the view changes.
 */
import type * as contract from '../types.ts';

const STANDARD = { color: '#1f6feb', width: 26, height: 34 };

/** Pixels. */
export const PIN_SIZE = [STANDARD.width, STANDARD.height] as const;

/** A drop whose tip stands on the location. The colour is set as a style, never as markup. */
export function standardPin(color = STANDARD.color): SVGSVGElement {
  const name = 'http://www.w3.org/2000/svg';
  const svg = document.createElementNS(name, 'svg');
  // The drawing's units match the standard size of 26 by 34; its tip is at (13, 33), half way
  // across at the bottom.
  svg.setAttribute('viewBox', '0 0 26 34');
  const drop = document.createElementNS(name, 'path');
  drop.setAttribute('d', 'M13 33C9 26 1.5 20 1.5 12.5a11.5 11.5 0 0 1 23 0C24.5 20 17 26 13 33z');
  drop.style.cssText = 'stroke: #fff; stroke-width: 1.5';
  drop.style.fill = color;
  const dot = document.createElementNS(name, 'circle');
  dot.setAttribute('cx', '13');
  dot.setAttribute('cy', '12.5');
  dot.setAttribute('r', '4.5');
  dot.style.fill = '#fff';
  svg.append(drop, dot);
  return svg;
}

export class Pushpin implements contract.Pushpin {
  readonly element = document.createElement('div');
  private options: contract.PushpinOptions = {};
  private map?: contract.ControlMap;
  /** The icon or the colour that the element shows. */
  private content?: string;

  constructor(
    private location: contract.Location,
    options: contract.PushpinOptions = {},
  ) {
    // Left and top stay at zero, because place() measures its shift from the pane's corner.
    // Without pointer events the pin lets presses through to what lies beneath it.
    this.element.style.cssText = 'position: absolute; left: 0; top: 0; pointer-events: none';
    this.setOptions(options);
  }

  showOn(map: contract.ControlMap | undefined, pane?: HTMLElement): void {
    this.map = map;
    // No pane means that the pin is taken off. The map is set before this, since place() below
    // reads it.
    if (pane) pane.append(this.element);
    else this.element.remove();
    this.place();
  }

  /** Puts the pin where its location is now; run with every change of the view. */
  place(): void {
    // Without a map, or when the map has no pixel for the location, the pin keeps its last
    // transform.
    const pixel = this.map?.tryLocationToPixel(this.location, 0);
    if (!pixel) return;
    const { width, height } = this.size();
    // The default anchor is the middle of the bottom edge. A standard pin at pixel (100, 200) has
    // the anchor (13, 34) and is shifted by (87, 166).
    const anchor = this.options.anchor ?? { x: width / 2, y: height };
    this.element.style.transform = `translate(${pixel.x - anchor.x}px, ${pixel.y - anchor.y}px)`;
  }

  getLocation(): contract.Location {
    return this.location;
  }

  setLocation(location: contract.Location): void {
    this.location = location;
    this.place();
  }

  /** What stays unnamed stays as it is, also what a caller has put into the pin's element. */
  setOptions(options: contract.PushpinOptions): void {
    // An option that is named but undefined overwrites the earlier value, and so brings back the
    // default.
    this.options = { ...this.options, ...options };
    const { icon, color = STANDARD.color, typeName, zIndex, visible = true } = this.options;
    const { width, height } = this.size();
    const { style } = this.element;
    this.element.className = typeName ?? '';
    style.width = `${width}px`;
    style.height = `${height}px`;
    style.zIndex = zIndex === undefined ? '' : String(zIndex);
    style.display = visible ? '' : 'none';
    // An empty icon still counts as an icon here, so the colour isn't drawn; drawing() then
    // returns nothing and leaves the element empty for a caller to fill.
    const content = icon ?? color;
    // Replacing the children only when icon or colour changes keeps a caller's own content through
    // other changes, such as of zIndex.
    if (content !== this.content) {
      this.content = content;
      this.element.replaceChildren(...this.drawing(icon, color));
    }
    // Size and anchor may have changed, and both enter into the position.
    this.place();
  }

  private drawing(icon: string | undefined, color: string): Element[] {
    if (icon === undefined) return [standardPin(color)];
    if (!icon) return [];
    const image = document.createElement('img');
    image.alt = '';
    image.style.cssText = 'width: 100%; height: 100%';
    image.src = icon;
    return [image];
  }

  private size(): { width: number; height: number } {
    const { width = STANDARD.width, height = STANDARD.height } = this.options;
    return { width, height };
  }
}
