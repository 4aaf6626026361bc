/**
 * What the client asks of a web map control, in the shape of the provider's version 8 control, so that the
 * provider's own namespace fits as it is. Only `src/map/` and the layers and overlays built on it use it.
 */

export interface Location {
  latitude: number;
  longitude: number;
}

/** A rectangle in degrees around its centre. */
export interface LocationRect {
  center: Location;
  width: number;
  height: number;
  getNorth(): number;
  getSouth(): number;
  getEast(): number;
  getWest(): number;
}

/** A position in pixels, x to the right and y downwards. */
export interface PixelPoint {
  x: number;
  y: number;
}

/** One tile of the web-mercator pyramid. */
export interface TileId {
  x: number;
  y: number;
  zoom: number;
  quadKey: string;
}

export interface TileSourceOptions {
  /** Gives the address of a tile (a data address too); the empty text leaves the tile out. */
  uriConstructor: (tile: TileId) => string;
  /** Tiles outside these levels are not asked for. */
  minZoom?: number;
  maxZoom?: number;
  bounds?: LocationRect;
}

/** Made from `TileSourceOptions`, and only handed on. */
export type TileSource = object;

export interface TileLayerOptions {
  mercator: TileSource;
  /** Milliseconds after which a tile counts as failed. */
  downloadTimeout?: number;
  opacity?: number;
  visible?: boolean;
  zIndex?: number;
}

export interface TileLayer {
  getVisible(): boolean;
  setVisible(visible: boolean): void;
  getZIndex(): number;
  setZIndex(zIndex: number): void;
  /** Asks once more for the tiles that could not be had. A control without this does so by itself, or not at all. */
  askAgain?(): void;
}

/**
 * A layer that brings a page element of its own. Subclasses make the element in `onAdd`; when `onLoad` runs, it
 * stands in the page. Its (0, 0) is the map's top-left corner, and it doesn't follow the view by itself.
 */
export interface CustomOverlay {
  onAdd?(): void;
  onLoad?(): void;
  onRemove?(): void;
  setHtmlElement(element: HTMLElement): void;
  getMap(): ControlMap | null | undefined;
}

export interface CustomOverlayOptions {
  /** False puts the overlay above the map's labels. */
  beneathLabels?: boolean;
  /** Above the labels, but not above shapes and pins. The provider's control doesn't know this. */
  beneathPins?: boolean;
}

export interface PushpinOptions {
  /** CSS colour of the standard pin. */
  color?: string;
  /** Address of an image in place of the standard pin; the empty text gives an element without content. */
  icon?: string;
  width?: number;
  height?: number;
  /** The pixel of the pin, from its top-left corner, that sits on the location. */
  anchor?: PixelPoint;
  /** Class name of the pin's page element. */
  typeName?: string;
  zIndex?: number;
  visible?: boolean;
}

export interface Pushpin {
  getLocation(): Location;
  setLocation(location: Location): void;
  setOptions(options: PushpinOptions): void;
}

export interface LineOptions {
  strokeColor?: string;
  strokeThickness?: number;
  strokeDashArray?: number[];
  visible?: boolean;
}

export interface AreaOptions extends LineOptions {
  fillColor?: string;
}

export interface Polyline {
  setLocations(locations: Location[]): void;
  setOptions(options: LineOptions): void;
}

export interface Polygon {
  setLocations(locations: Location[]): void;
  setOptions(options: AreaOptions): void;
}

export type Entity = Pushpin | Polyline | Polygon;

export interface EntityCollection {
  add(entity: Entity): void;
  remove(entity: Entity): void;
  indexOf(entity: Entity): number;
}

export type ControlLayer = TileLayer | CustomOverlay;

/** `insert` and `remove` may be replaced on a map; callers always go through the members of `map.layers`. */
export interface LayerCollection {
  insert(layer: ControlLayer): void;
  remove(layer: ControlLayer): void;
  /** -1 for a layer that isn't on the map. */
  indexOf(layer: ControlLayer): number;
}

/** What a handler of a pointer event gets. Callers may raise such events with objects of their own. */
export interface MapPointerEvent {
  /** Pixel position relative to the CENTRE of the map. */
  getX(): number;
  getY(): number;
  location?: Location;
  /** True for the secondary button and for a long press. */
  isSecondary?: boolean;
  /** The page event behind it, when the control tells it. */
  originalEvent?: any;
  /** Set by a handler: the control leaves out its own reaction (a handled press doesn't pan). */
  handled?: boolean;
  pageX?: number;
  pageY?: number;
}

/**
 * What a handler of "viewchangestart", "viewchange" and "viewchangeend" gets: cause 1 when the user zooms; no
 * cause but a pixel point when the user pans; neither when the program changed the view.
 */
export interface ViewChangeEvent {
  target: ControlMap;
  cause?: number;
  point?: PixelPoint;
  handled?: boolean;
}

/** What a handler of "maptypechanged" gets; raised only when the type itself changes. */
export interface MapTypeChangedEvent {
  oldMapTypeId: string;
  newMapTypeId: string;
  labelOverlay?: LabelOverlayValue;
  targetType: 'map';
  target: ControlMap;
}

/** What the control tells of a map. */
export interface ControlMapEvents {
  viewchangestart(event: ViewChangeEvent): void;
  viewchange(event: ViewChangeEvent): void;
  viewchangeend(event: ViewChangeEvent): void;
  mapresize(event: { target: ControlMap }): void;
  maptypechanged(event: MapTypeChangedEvent): void;
  mousedown(event: MapPointerEvent): void;
  mousemove(event: MapPointerEvent): void;
  mouseout(event: MapPointerEvent): void;
  mouseover(event: MapPointerEvent): void;
  mouseup(event: MapPointerEvent): void;
  click(event: MapPointerEvent): void;
  dblclick(event: MapPointerEvent): void;
  rightclick(event: MapPointerEvent): void;
}

export type HandlerId = unknown;
export type EventHandler = (event: any) => void;

/** Any object can be a target, and any name an event. */
export interface MapEvents {
  addHandler(target: object, eventName: string, handler: EventHandler): HandlerId;
  /** The handler runs once. */
  addOne(target: object, eventName: string, handler: EventHandler): HandlerId;
  /** The handler runs at most once per interval (milliseconds). */
  addThrottledHandler(target: object, eventName: string, handler: EventHandler, interval: number): HandlerId;
  removeHandler(id: HandlerId): void;
  invoke(target: object, eventName: string, event?: unknown): void;
}

export type LabelOverlayValue = number | string;

export interface ViewOptions {
  center?: Location;
  zoom?: number;
  /** Shown whole; takes the place of centre and zoom. */
  bounds?: LocationRect;
  mapTypeId?: string;
  labelOverlay?: LabelOverlayValue;
}

/** What can be set on a living map. */
export interface MapOptions {
  disableZooming?: boolean;
  disablePanning?: boolean;
}

export interface MapCreationOptions extends ViewOptions, MapOptions {
  credentials?: string;
  enableInertia?: boolean;
  allowHidingLabelsOfRoad?: boolean;
  disableStreetsideAutoCoverage?: boolean;
  maxZoom?: number;
  enableClickableLogo?: boolean;
  showDashboard?: boolean;
  showMapTypeSelector?: boolean;
  showZoomButtons?: boolean;
  showScalebar?: boolean;
}

/** One map. The root element is the one it was made in, and its id is the map's name. */
export interface ControlMap {
  entities: EntityCollection;
  layers: LayerCollection;
  /** The event object behind "viewchange"; further events of the map are made with its constructor. */
  viewchange?: object;
  setView(options: ViewOptions): void;
  setOptions(options: MapOptions): void;
  getCenter(): Location;
  /** With a fraction while the map zooms. */
  getZoom(): number;
  getBounds(): LocationRect;
  getMapTypeId(): string;
  getLabelOverlay(): LabelOverlayValue;
  getWidth(): number;
  getHeight(): number;
  getRootElement(): HTMLElement;
  /** Left edge of the map on the page, the page's scroll included. */
  getPageX(): number;
  getPageY(): number;
  /** Null before the map has a size. The reference is a value of `PixelReference`, the map's centre when absent. */
  tryLocationToPixel(location: Location, reference?: number): PixelPoint | null;
  tryPixelToLocation(point: PixelPoint, reference?: number): Location | null;
  dispose(): void;
}

export interface SpatialMath {
  /** Vertices of a regular polygon around a location, the radius in metres. */
  getRegularPolygon(center: Location, radius: number, vertices: number): Location[];
}

/** The control's namespace: its classes, enumerations and events. */
export interface MapControl {
  Map: new (element: HTMLElement, options?: MapCreationOptions) => ControlMap;
  Location: new (latitude: number, longitude: number) => Location;
  LocationRect: {
    new (center: Location, width: number, height: number): LocationRect;
    fromEdges(north: number, west: number, south: number, east: number): LocationRect;
  };
  Point: new (x: number, y: number) => PixelPoint;
  TileSource: new (options: TileSourceOptions) => TileSource;
  TileLayer: new (options: TileLayerOptions) => TileLayer;
  CustomOverlay: new (options?: CustomOverlayOptions) => CustomOverlay;
  Pushpin: new (location: Location, options?: PushpinOptions) => Pushpin;
  Polyline: new (locations: Location[], options?: LineOptions) => Polyline;
  Polygon: new (locations: Location[], options?: AreaOptions) => Polygon;
  Events: MapEvents;
  /** The map types by name: "mercator" (blank), "road" and "aerial". */
  MapTypeId: Record<string, any>;
  /** The label overlays by name: "hidden" and "visible". */
  LabelOverlay: Record<string, any>;
  /** What a pixel position is relative to: the map's corner, the page's corner, the map's centre. */
  PixelReference: { control: number; page: number; viewport: number };
  /** Loads a module of the control on demand, such as the one that brings `SpatialMath`. */
  loadModule(name: string, loaded: () => void): void;
  SpatialMath?: SpatialMath;
}
