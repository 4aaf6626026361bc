/*
 * Keeps the view of the map (center, zoom, size) in its own fields and makes a Leaflet map follow
 * it. The program changes the view through setView, the user through drag and rest, which the
 * gestures call; both ways write the fields first and then hand them to Leaflet in place. Events
 * go out in pairs of start and end: at once for the user, in a microtask for the program. Pixels
 * and locations are converted with the zoom kept here and Leaflet's pixel origin, so the two must
 * agree.
 */
import * as L from 'leaflet';
import 'leaflet/dist/leaflet.css';
import './control.css';
import type { BaseMapSettings } from '../map-control.ts';
import type * as contract from '../types.ts';
import { BaseMap, LabelOverlay, MapTypeId } from './base-map.ts';
import { ControlEvent, Events } from './events.ts';
import { Gestures, type Touchable } from './gestures.ts';
import { Entities, Layers } from './map-contents.ts';
import { latitudeOf, longitudeOf, worldSize, worldX, worldY } from './mercator.ts';
import { createPanes, MIDDLE_OVERLAY_PANE, OVERLAY_PANE, TOP_OVERLAY_PANE } from './panes.ts';
import { Location, LocationRect, Point } from './places.ts';

export const PixelReference = { control: 0, page: 1, viewport: 2 };

const START = { center: new Location(31, -100), zoom: 4 };
const MIN_ZOOM = 1;
const MAX_ZOOM = 21;
const USER_ZOOMED = 1;

/**
 * The drawing library moves its map by shifting one element and redraws all of it when the zoom changes. Here each
 * frame of any movement sets the view anew through these members, which the library uses for its own pinch: tiles are
 * only shifted and scaled, and what stands outside them keeps the map's corner as its origin.
 */
interface MovableMap extends L.Map {
  _move(center: L.LatLng, zoom: number, data: undefined, silent: true): void;
  _moveEnd(zoomChanged: boolean): void;
  _sizeChanged: boolean;
}

/** A record without a geometry may name no place at all: what is no number is left out, and the map keeps its view. */
function usableView({ center, zoom, bounds }: contract.ViewOptions): contract.ViewOptions {
  const areNumbers = (...values: unknown[]): boolean => {
    // Text such as "12" passes too, which is why the values are converted again where the view is
    // built.
    const areUsable = values.every((value) => Number.isFinite(Number(value)));
    if (!areUsable) console.warn(`The map can't show a view of ${values.join(', ')}.`);
    return areUsable;
  };
  return {
    center:
      center && areNumbers(center.latitude, center.longitude)
        ? new Location(Number(center.latitude), Number(center.longitude))
        : undefined,
    zoom: zoom !== undefined && areNumbers(zoom) ? Number(zoom) : undefined,
    bounds:
      bounds && areNumbers(bounds.getNorth(), bounds.getWest(), bounds.getSouth(), bounds.getEast())
        ? bounds
        : undefined,
  };
}

export class LeafletMap implements contract.ControlMap, Touchable {
  readonly layers: Layers;
  readonly entities: Entities;
  readonly viewchange = new ControlEvent();

  private readonly surface = document.createElement('div');
  private readonly canvas: MovableMap;
  private readonly baseMap: BaseMap;
  private readonly gestures: Gestures;
  private readonly sizes: ResizeObserver;
  private readonly maxZoom: number;
  private readonly options: contract.MapOptions = {};

  private width = 0;
  private height = 0;
  private center: contract.Location = START.center;
  private zoom = START.zoom;
  private mapTypeId = MapTypeId.mercator;
  private labelOverlay: number = LabelOverlay.visible;
  /** Bounds to be shown as soon as the map has a size. */
  private boundsToShow?: contract.LocationRect;
  /** Where the map stands on the page; known until the next frame. */
  private pagePosition?: contract.PixelPoint;
  /** The kind of motion under way, from "viewchangestart" to "viewchangeend". */
  private motion?: Pick<contract.ViewChangeEvent, 'cause' | 'point'>;
  /** Whether a change by the program waits to be announced. */
  private hasNews = false;

  constructor(
    private readonly root: HTMLElement,
    settings: BaseMapSettings,
    options: contract.MapCreationOptions = {},
  ) {
    this.maxZoom = options.maxZoom ?? MAX_ZOOM;
    this.surface.className = 'map-control';
    root.append(this.surface);
    // Leaflet's own input handling is off, since the gestures move the map through drag. Its watch
    // for resizing is off too: resized does that together with the waiting bounds.
    this.canvas = L.map(this.surface, {
      attributionControl: settings.attribution !== '',
      zoomControl: false,
      dragging: false,
      touchZoom: false,
      scrollWheelZoom: false,
      doubleClickZoom: false,
      boxZoom: false,
      keyboard: false,
      fadeAnimation: false,
      trackResize: false,
      minZoom: MIN_ZOOM,
      maxZoom: this.maxZoom,
      center: [START.center.latitude, START.center.longitude],
      zoom: START.zoom,
    }) as MovableMap;
    createPanes(this.canvas);
    this.baseMap = new BaseMap(this.canvas, settings);
    this.layers = new Layers(this, this.canvas);
    this.entities = new Entities(this, this.canvas);
    // Must come before changeView, which can fit bounds only when the size is known. In a hidden
    // element the size stays 0, and the bounds wait for resized.
    this.readSize();
    this.setOptions(options);
    // Set directly and not through setMapType, so that the first type isn't announced as a change.
    this.mapTypeId = options.mapTypeId ?? MapTypeId.road;
    this.labelOverlay = Number(options.labelOverlay ?? LabelOverlay.visible);
    this.baseMap.show(this.mapTypeId, this.labelOverlay);
    this.changeView(options);
    this.place(false);
    if (options.showScalebar !== false) L.control.scale({ updateWhenIdle: true }).addTo(this.canvas);
    if (options.showZoomButtons !== false) this.addZoomButtons();
    this.gestures = new Gestures(this, this.surface);
    this.sizes = new ResizeObserver(() => this.resized());
    this.sizes.observe(root);
  }

  dispose(): void {
    // A second call finds the surface gone from the page and does nothing.
    if (!this.surface.parentNode) return;
    this.sizes.disconnect();
    this.gestures.dispose();
    this.canvas.remove();
    this.surface.remove();
  }

  // What the program does

  /** The new view can be read at once; it is announced when the running code is done, several changes as one. */
  setView(options: contract.ViewOptions): void {
    this.setMapType(options);
    const { center, zoom } = this;
    this.changeView(options);
    // Compares the values, since withinWorld makes a new object even for the same place. Bounds
    // that still wait for a size change nothing here, so they are announced by resized later.
    const isSame =
      this.zoom === zoom &&
      this.center.latitude === center.latitude &&
      this.center.longitude === center.longitude;
    // A call that changes only the type or the labels, or nothing, ends here and leaves a gesture
    // under way alone.
    if (isSame) return;
    this.gestures.stop();
    this.place(false);
    this.announceLater();
  }

  setOptions({ disableZooming, disablePanning }: contract.MapOptions): void {
    if (disableZooming !== undefined) this.options.disableZooming = disableZooming;
    if (disablePanning !== undefined) this.options.disablePanning = disablePanning;
  }

  /**
   * What the options leave out keeps its current value through the defaults.
   */
  private setMapType({
    mapTypeId = this.mapTypeId,
    labelOverlay = this.labelOverlay,
  }: contract.ViewOptions): void {
    const oldMapTypeId = this.mapTypeId;
    this.mapTypeId = mapTypeId;
    this.labelOverlay = Number(labelOverlay);
    this.baseMap.show(this.mapTypeId, this.labelOverlay);
    // Switching only the labels is drawn but not announced.
    if (mapTypeId === oldMapTypeId) return;
    // Handlers run when the running code is done, and so find the center and zoom that the same
    // call of setView has set.
    queueMicrotask(() => {
      const event: contract.MapTypeChangedEvent = {
        oldMapTypeId,
        newMapTypeId: mapTypeId,
        labelOverlay: this.labelOverlay,
        targetType: 'map',
        target: this,
      };
      Events.invoke(this, 'maptypechanged', event);
    });
  }

  private changeView(options: contract.ViewOptions): void {
    const { center, zoom, bounds } = usableView(options);
    // Bounds win over a center and a zoom given along with them.
    if (bounds) {
      if (this.hasSize()) this.fit(bounds);
      else this.boundsToShow = bounds;
      return;
    }
    if (!center && zoom === undefined) return;
    // A center or zoom that comes later replaces bounds still waiting for a size. Without this
    // line, the first resize would overrule it.
    this.boundsToShow = undefined;
    if (center) this.center = this.withinWorld(worldX(center.longitude), worldY(center.latitude), center);
    // The program gets whole levels: 4.6 becomes 5. Setting only a center also rounds the zoom
    // that a pinch has left, such as 7.4 to 7.
    this.zoom = this.limitZoom(Math.round(zoom ?? this.zoom));
  }

  private fit(bounds: contract.LocationRect): void {
    const west = worldX(bounds.getWest());
    const east = worldX(bounds.getEast());
    const north = worldY(bounds.getNorth());
    const south = worldY(bounds.getSouth());
    // How many times larger than at level 0 the world may be drawn with the bounds still inside.
    // The tighter of the two directions decides. Bounds of a single point give Infinity, which
    // limitZoom turns into the highest level.
    const fitting = Math.min(this.width / (east - west), this.height / (south - north)) / worldSize(0);
    // Each level doubles the size: a factor of 10 gives 3.32, so level 3. The tiny addition keeps
    // an exact fit, such as a factor of 8, from falling to level 2 when rounding errors yield
    // slightly less than 3.
    this.zoom = this.limitZoom(Math.floor(Math.log2(fitting) + 1e-9));
    // The middle is taken on the drawn map, not between the latitudes: bounds from 0 to 60 degrees
    // north are centered at about 35.3, not at 30.
    this.center = this.withinWorld((west + east) / 2, (north + south) / 2);
  }

  private announceLater(): void {
    if (this.hasNews) return;
    this.hasNews = true;
    queueMicrotask(() => {
      // Reset before the handlers run, so that a handler that calls setView gets an announcement
      // of its own.
      this.hasNews = false;
      const event = { target: this };
      // A motion of the user has announced its start already. This announcement closes it, and
      // clearing the motion keeps rest from sending a second end.
      if (!this.motion) Events.invoke(this, 'viewchangestart', event);
      this.motion = undefined;
      this.surface.classList.remove('is-zooming');
      this.viewchange.invoke(event);
      Events.invoke(this, 'viewchangeend', event);
    });
  }

  // What the user does

  canPan(): boolean {
    return this.options.disablePanning !== true;
  }

  canZoom(): boolean {
    return this.options.disableZooming !== true;
  }

  limitZoom(zoom: number): number {
    return Math.min(this.maxZoom, Math.max(MIN_ZOOM, zoom));
  }

  /**
   * Moves the view so that the place now under "from" comes to lie under "to" at the new zoom.
   * Both are pixels from the map's corner. As each call changes the center, "from" refers to the
   * view that the last call left. With the zoom unchanged, going from x 400 to 300 moves the
   * center 100 pixels east. One level closer at a fixed point 200 pixels right of the middle moves
   * it by 100 pixels of the old zoom.
   */
  drag(from: contract.PixelPoint, to: contract.PixelPoint, zoom = this.zoom): void {
    const oldSize = worldSize(this.zoom);
    // Limited before the center is computed. With the unlimited zoom, the map would slide away
    // under the fingers at the last level.
    const limited = this.limitZoom(zoom);
    const newSize = worldSize(limited);
    const x = worldX(this.center.longitude) + (from.x - this.width / 2) / oldSize;
    const y = worldY(this.center.latitude) + (from.y - this.height / 2) / oldSize;
    // Once a motion has zoomed, it counts as zooming until it ends, also in frames that only shift
    // the map.
    const zoomed = limited !== this.zoom || this.motion?.cause === USER_ZOOMED;
    this.center = this.withinWorld(
      x - (to.x - this.width / 2) / newSize,
      y - (to.y - this.height / 2) / newSize,
    );
    this.zoom = limited;

    const isStart = !this.motion;
    this.motion = zoomed ? { cause: USER_ZOOMED } : { point: new Point(to.x, to.y) };
    const event = { target: this, ...this.motion };
    this.surface.classList.toggle('is-zooming', zoomed);
    if (isStart) Events.invoke(this, 'viewchangestart', event);
    // Comes before "viewchange", whose handlers convert locations and need the pixel origin of the
    // new view.
    this.place(true);
    this.viewchange.invoke(event);
  }

  lean(across: number, down: number): void {
    // Uses the style "translate", which adds to the "transform" by which Leaflet places this pane.
    // The center stays as it is, so conversions don't know of the shift.
    this.canvas.getPane('mapPane')!.style.translate = across || down ? `${across}px ${down}px` : '';
  }

  /**
   * Ends the user's motion: place(false) lets Leaflet finish the move, and the end event carries
   * the cause or point of the last frame. Without a motion nothing happens, so extra calls do no
   * harm.
   */
  rest(): void {
    const { motion } = this;
    if (!motion) return;
    this.motion = undefined;
    this.surface.classList.remove('is-zooming');
    this.place(false);
    Events.invoke(this, 'viewchangeend', { target: this, ...motion });
  }

  announce(
    eventName: string,
    originalEvent: MouseEvent,
    at: contract.PixelPoint,
    isSecondary = false,
  ): () => boolean {
    const page = this.getPagePosition();
    const event: contract.MapPointerEvent & Record<string, unknown> = {
      eventName,
      target: this,
      targetType: 'map',
      location: this.tryPixelToLocation(at, PixelReference.control) ?? undefined,
      pageX: page.x + at.x,
      pageY: page.y + at.y,
      isPrimary: !isSecondary,
      isSecondary,
      originalEvent,
      handled: false,
      // Counted from the middle of the map: 500 on a map 800 wide gives 100.
      getX: () => at.x - this.width / 2,
      getY: () => at.y - this.height / 2,
    };
    Events.invoke(this, eventName, event);
    // Read only when the caller asks, so a mark that a handler sets after the event also counts.
    return () => event.handled === true;
  }

  positionOf(event: MouseEvent): contract.PixelPoint {
    const page = this.getPagePosition();
    // Not from the page's scroll, since asking for that lays the page out.
    return { x: event.pageX - page.x, y: event.pageY - page.y };
  }

  isOnOverlay({ target }: Event): boolean {
    if (!(target instanceof Node)) return false;
    const panes = [OVERLAY_PANE, MIDDLE_OVERLAY_PANE, TOP_OVERLAY_PANE];
    return panes.some((pane) => this.canvas.getPane(pane)!.contains(target));
  }

  // What can be read

  getCenter(): contract.Location {
    return this.center;
  }

  getZoom(): number {
    return this.zoom;
  }

  /** Never more than the world, also where the map shows more. */
  getBounds(): contract.LocationRect {
    const northwest = this.tryPixelToLocation({ x: 0, y: 0 }, PixelReference.control);
    const southeast = this.tryPixelToLocation({ x: this.width, y: this.height }, PixelReference.control);
    // Without a size both corners fall back to the center, and the bounds shrink to a point.
    const { latitude: north, longitude: west } = northwest ?? this.center;
    const { latitude: south, longitude: east } = southeast ?? this.center;
    return LocationRect.fromEdges(north, Math.max(-180, west), south, Math.min(180, east));
  }

  getMapTypeId(): string {
    return this.mapTypeId;
  }

  getLabelOverlay(): number {
    return this.labelOverlay;
  }

  getWidth(): number {
    return this.width;
  }

  getHeight(): number {
    return this.height;
  }

  getRootElement(): HTMLElement {
    return this.root;
  }

  getPageX(): number {
    return this.getPagePosition().x;
  }

  getPageY(): number {
    return this.getPagePosition().y;
  }

  /** Hot: overlays convert every vertex they draw. */
  tryLocationToPixel(location: contract.Location, reference = PixelReference.viewport): Point | null {
    if (!this.hasSize()) return null;
    const size = worldSize(this.zoom);
    // The origin belongs to the view last given to Leaflet, the size to the zoom kept here.
    // Whoever changes the zoom must call place before anything is converted.
    const origin = this.canvas.getPixelOrigin();
    const point = new Point(
      worldX(location.longitude) * size - origin.x,
      worldY(location.latitude) * size - origin.y,
    );
    this.addOffset(point, reference, 1);
    return point;
  }

  tryPixelToLocation({ x, y }: contract.PixelPoint, reference = PixelReference.viewport): Location | null {
    if (!this.hasSize()) return null;
    const size = worldSize(this.zoom);
    const origin = this.canvas.getPixelOrigin();
    // A copy, because addOffset changes the point it gets.
    const point = new Point(x, y);
    this.addOffset(point, reference, -1);
    return new Location(latitudeOf((point.y + origin.y) / size), longitudeOf((point.x + origin.x) / size));
  }

  /** From the map's corner to another reference, or back with the sign -1. */
  private addOffset(point: Point, reference: number, sign: number): void {
    // The viewport has its origin in the middle: on a map of 800 by 600, the corner becomes -400,
    // -300.
    if (reference === PixelReference.viewport) {
      point.x -= (sign * this.width) / 2;
      point.y -= (sign * this.height) / 2;
    } else if (reference === PixelReference.page) {
      const page = this.getPagePosition();
      point.x += sign * page.x;
      point.y += sign * page.y;
    }
  }

  // How it is drawn

  private place(inMotion: boolean): void {
    const center = L.latLng(this.center.latitude, this.center.longitude);
    this.canvas._move(center, this.zoom, undefined, true);
    // The mark "pinch" makes Leaflet's grid layers scale the tiles they have. Without it, they
    // load those of the new view, which is wanted only at rest.
    this.canvas.fire('zoom', inMotion ? { pinch: true } : undefined);
    this.canvas.fire('move');
    // Reports a changed zoom even after a mere shift, so that Leaflet fires both "zoomend" and
    // "moveend".
    if (!inMotion) this.canvas._moveEnd(true);
    this.entities.place();
  }

  /** A place of the mercator square as a location on the globe. A known location keeps its exact values. */
  private withinWorld(x: number, y: number, known?: contract.Location): contract.Location {
    // Converting there and back would alter the last digits. A longitude of exactly 180 is kept
    // too, where wrapping would make it -180.
    if (known && x >= 0 && x <= 1 && y > 0 && y < 1) return new Location(known.latitude, known.longitude);
    const latitude = latitudeOf(Math.min(1, Math.max(0, y)));
    // Beyond the date line the map goes on from the other side: an x of 1.25 becomes 0.25, and
    // -0.25 becomes 0.75.
    return new Location(latitude, longitudeOf(x - Math.floor(x)));
  }

  private hasSize(): boolean {
    return this.width > 0 && this.height > 0;
  }

  private readSize(): boolean {
    const { clientWidth, clientHeight } = this.surface;
    if (clientWidth === this.width && clientHeight === this.height) return false;
    this.width = clientWidth;
    this.height = clientHeight;
    // Leaflet remembers its size until this is set, and would go on placing the center by the old
    // one.
    this.canvas._sizeChanged = true;
    return true;
  }

  private resized(): void {
    this.pagePosition = undefined;
    if (!this.readSize()) return;
    // The first size after the map was hidden: bounds that changeView has put aside can be fitted
    // now. The view changes only here, so it is also announced here.
    if (this.boundsToShow && this.hasSize()) {
      this.fit(this.boundsToShow);
      this.boundsToShow = undefined;
      this.announceLater();
    }
    // The center stays and the corner moves, so the pixel origin has to be computed anew.
    this.place(false);
    Events.invoke(this, 'mapresize', { target: this });
  }

  /** Asking the page for it may lay the page out, so it is asked once a frame at most. */
  private getPagePosition(): contract.PixelPoint {
    if (!this.pagePosition) {
      const { left, top } = this.surface.getBoundingClientRect();
      this.pagePosition = { x: left + window.scrollX, y: top + window.scrollY };
      // Scrolling or a new layout may move the map afterwards without any notice, so the position
      // isn't kept longer.
      requestAnimationFrame(() => {
        this.pagePosition = undefined;
      });
    }
    return this.pagePosition;
  }

  private addZoomButtons(): void {
    const buttons = new L.Control({ position: 'topright' });
    buttons.onAdd = () => {
      const bar = L.DomUtil.create('div', 'leaflet-bar');
      for (const [text, label, step] of [
        ['+', 'Zoom in', 1],
        ['−', 'Zoom out', -1],
      ] as const) {
        const button = L.DomUtil.create('a', '', bar);
        button.href = '#';
        button.role = 'button';
        button.textContent = text;
        button.title = label;
        button.ariaLabel = label;
        button.addEventListener('click', (event) => {
          event.preventDefault();
          // At the last level changeView limits the step, and setView finds the same view and does
          // nothing.
          this.setView({ zoom: Math.round(this.zoom) + step });
        });
      }
      // Keeps a press on the buttons from reaching the surface, where it could begin a gesture.
      bar.addEventListener('pointerdown', (event) => event.stopPropagation());
      return bar;
    };
    buttons.addTo(this.canvas);
  }
}
