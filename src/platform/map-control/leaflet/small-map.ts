/*
 * Wraps a Leaflet map that shows features, tiles and pictures, and on which the user can place a
 * pin or sketch a line or area. A ResizeObserver drives its sizing: a box asked for too early
 * waits in boxToShow, and findPlaced tells resized() which point to keep in view. MapSketch
 * reports its points through a callback, and ViewPicture asks for a new picture after each move.
 * Places come and go with x as longitude and y as latitude, while Leaflet takes latitude first.
 * dispose() ends it all.
 */
import * as L from 'leaflet';
import { silenceLimit } from '../../line/limits.ts';
import 'leaflet/dist/leaflet.css';
import './small-map.css';
import { Retry } from '../../line/retry.ts';
import type { BaseMapSettings } from '../map-control.ts';
import type {
  FeatureGroup,
  FeatureStyle,
  MapBox,
  MapPlace,
  Sketch,
  SketchOptions,
  SmallMap,
  SmallMapOptions,
  TilePictures,
  ViewPictures,
} from '../small-map.ts';
import { tapMiddle } from '../taps.ts';
import { BaseMap, LabelOverlay, MapTypeId } from './base-map.ts';
import { LABEL_PANE } from './panes.ts';
import { PIN_SIZE, standardPin } from './pushpin.ts';
import { TileGrid } from './tiles.ts';

const MAX_ZOOM = 21;
/** Pixels that stay free above and beside what the user has placed: what to do next may stand on the map, and a pin has its height. */
const AROUND_PLACED = { above: 80 + PIN_SIZE[1], beside: PIN_SIZE[0] };

/** A map with the drawing library's own gestures, on the road map. Features are drawn on one canvas: there may be many. */
export class LeafletSmallMap implements SmallMap {
  private readonly map: L.Map;
  private readonly baseMap: BaseMap;
  private readonly sizes: ResizeObserver;
  private readonly pictures: ViewPicture[] = [];
  /** Waits for the map to get a size. */
  private boxToShow: L.LatLngBounds | undefined;
  /** Where the user has placed something last. */
  private findPlaced: () => L.LatLng | undefined = () => undefined;

  constructor(
    private readonly element: HTMLElement,
    settings: BaseMapSettings,
    { minZoom = 0, maxZoom = MAX_ZOOM, zoomsByWheel = true }: SmallMapOptions = {},
  ) {
    element.classList.add('small-map');
    element.role = 'group';
    element.ariaLabel = 'Map';
    // trackResize is off because the observer below follows the element's own size, which can
    // change without the window's.
    this.map = L.map(element, {
      attributionControl: settings.attribution !== '',
      minZoom,
      maxZoom,
      preferCanvas: true,
      scrollWheelZoom: zoomsByWheel,
      trackResize: false,
      zoomControl: false,
    });
    this.map.on('keydown', ({ originalEvent: { key, target } }) => {
      // Only when the map element itself has the focus; Enter on something inside it is left
      // alone.
      if (key === 'Enter' && target === element) tapMiddle(element);
    });
    // Between Leaflet's own panes for tiles (200) and for vector shapes (400), so that features
    // cover the labels.
    this.map.createPane(LABEL_PANE).style.zIndex = '350';
    this.baseMap = new BaseMap(this.map, settings);
    this.baseMap.show(MapTypeId.road, LabelOverlay.visible);
    this.sizes = new ResizeObserver(() => this.resized());
    this.sizes.observe(element);
  }

  private resized(): void {
    // A waiting box goes first: it sets the view anew, so there is no point to hold on to.
    const placed = this.boxToShow ? undefined : this.findPlaced();
    // Asked before invalidateSize(), while the bounds are still those of the old size. A point
    // that the user had already moved out of view isn't brought back.
    const isSeen = placed && this.map.getBounds().contains(placed);
    this.map.invalidateSize({ animate: false });
    if (this.boxToShow) this.fit(this.boxToShow);
    // A phone that is turned keeps the middle of the map, and may lose what lay above it.
    if (!placed || !isSeen) return;
    // Leaves 114 pixels free above the point (80 and the pin's height of 34), and 26 at the sides
    // and below.
    const { above, beside } = AROUND_PLACED;
    this.map.panInside(placed, {
      animate: false,
      paddingTopLeft: [beside, above],
      paddingBottomRight: [beside, beside],
    });
  }

  showBox({ xMin, yMin, xMax, yMax }: MapBox): void {
    this.fit(L.latLngBounds([yMin, xMin], [yMax, xMax]));
  }

  /**
   * Shows the bounds now, or keeps them for resized() while the element has no area, as when it is
   * hidden: no zoom can be worked out for a size of zero. A later box replaces one that waits.
   */
  private fit(bounds: L.LatLngBounds): void {
    const hasSize = this.element.clientWidth > 0 && this.element.clientHeight > 0;
    this.boxToShow = hasSize ? undefined : bounds;
    if (hasSize) this.map.fitBounds(bounds, { animate: false });
  }

  showImagery(): void {
    this.baseMap.show(MapTypeId.aerial, LabelOverlay.visible);
  }

  addFeatures({ stroke, radius, width = 2, fill }: FeatureStyle): FeatureGroup {
    // Starts empty, and add() and clear() work on this one layer, so each group is cleared apart
    // from the others. Without a fill the two fill options are left out altogether.
    const group = L.geoJSON(undefined, {
      interactive: false,
      style: { color: stroke, weight: width, ...(fill && { fillColor: fill, fillOpacity: 1 }) },
      pointToLayer: (_feature, place) => L.circleMarker(place, { interactive: false, radius }),
    }).addTo(this.map);
    return {
      add: (feature) => group.addData(feature as GeoJSON.Feature),
      clear: () => group.clearLayers(),
    };
  }

  addTiles({ addressOf, minZoom, maxZoom, maxNativeZoom, zIndex }: TilePictures): void {
    // Tiles are asked for up to the lower of the two limits. With a maxNativeZoom of 17 and a
    // maxZoom of 20 the supply ends at 17, and enlarged is true.
    const supply = {
      addressOf,
      minZoom,
      maxZoom: Math.min(maxZoom, maxNativeZoom),
      denser: false,
      enlarged: maxNativeZoom < maxZoom,
      transparent: true,
      downloadTimeout: silenceLimit('sharpGround'),
    };
    new TileGrid(supply, { zIndex }).addTo(this.map);
  }

  addPictures(pictures: ViewPictures): void {
    this.pictures.push(new ViewPicture(this.map, pictures));
  }

  /**
   * Such a pin isn't reported to findPlaced, so a change of size doesn't keep it in view.
   */
  addPin(place: MapPlace): void {
    this.makePin(place, { interactive: false });
  }

  /**
   * Calls moved after each click on the map and at the end of each drag, but not for the place
   * given at the start.
   */
  addMovablePin(place: MapPlace | undefined, moved: (place: MapPlace) => void): void {
    const tell = ({ lng, lat }: L.LatLng) => moved({ x: lng, y: lat });
    const make = (first: MapPlace) => {
      const made = this.makePin(first, { draggable: true });
      made.on('dragend', () => tell(made.getLatLng()));
      return made;
    };
    let pin = place && make(place);
    // Reads the variable at each call, so it also finds a pin that the first click makes later.
    // Whichever of addMovablePin() and addSketch() ran last decides what resized() keeps in view.
    this.findPlaced = () => pin?.getLatLng();
    this.map.on('click', ({ latlng }) => {
      // The first click makes the pin if there was none; later clicks move the same one, which
      // keeps its drag handler.
      pin ??= make({ x: latlng.lng, y: latlng.lat });
      pin.setLatLng(latlng);
      tell(latlng);
    });
  }

  private makePin({ x, y }: MapPlace, options: L.MarkerOptions): L.Marker {
    const [width, height] = PIN_SIZE;
    return L.marker([y, x], {
      ...options,
      keyboard: false,
      icon: L.divIcon({
        className: 'small-map-pin',
        html: standardPin() as unknown as HTMLElement,
        iconSize: [width, height],
        iconAnchor: [width / 2, height],
      }),
    }).addTo(this.map);
  }

  addSketch(options: SketchOptions): Sketch {
    // Two quick taps set two points.
    this.map.doubleClickZoom.disable();
    const sketch = new MapSketch(this.map, options);
    this.findPlaced = () => sketch.last;
    return sketch;
  }

  dispose(): void {
    // Stopped first, so that no change of size reaches a map that has been removed.
    this.sizes.disconnect();
    for (const picture of this.pictures) picture.dispose();
    this.map.remove();
    this.element.classList.remove('small-map');
  }
}

/** Pixels of a corner that a finger can take hold of. */
const CORNER_SIZE = 48;
const SKETCH_LOOKS = {
  color: '#12211d',
  weight: 4,
  fillColor: '#ffb000',
  fillOpacity: 0.28,
  interactive: false,
};

/** Points on the map with the line or area between them. */
class MapSketch implements Sketch {
  private readonly path: L.Polyline | L.Polygon;
  /**
   * In the order in which they were set, which is also the order of the line's points.
   */
  private readonly corners: L.Marker[] = [];

  constructor(
    private readonly map: L.Map,
    private readonly options: SketchOptions,
  ) {
    this.path = (options.isArea ? L.polygon([], SKETCH_LOOKS) : L.polyline([], SKETCH_LOOKS)).addTo(map);
    // The given places are drawn without a call of changed, which is kept for what the user does.
    for (const { x, y } of options.places) this.addCorner(L.latLng(y, x));
    this.redraw();
    map.on('click', ({ latlng }) => {
      this.addCorner(latlng);
      this.tell();
    });
  }

  /**
   * While a corner is dragged only the drawing follows; the callback hears of it once, at the end.
   * Leaflet centres an icon of known size on its place, so the point lies in the middle of the
   * corner.
   */
  private addCorner(place: L.LatLng): void {
    const icon = L.divIcon({ className: 'small-map-corner', iconSize: [CORNER_SIZE, CORNER_SIZE] });
    const corner = L.marker(place, { draggable: true, keyboard: false, icon }).addTo(this.map);
    corner.on('drag', () => this.redraw());
    corner.on('dragend', () => this.tell());
    this.corners.push(corner);
  }

  get last(): L.LatLng | undefined {
    return this.corners.at(-1)?.getLatLng();
  }

  /**
   * With no corner left nothing is removed, but changed is still called, with an empty list.
   */
  undo(): void {
    this.corners.pop()?.remove();
    this.tell();
  }

  /**
   * Reads the places from the markers themselves, which know where they were dragged, and returns
   * them so that tell() reports just what was drawn.
   */
  private redraw(): L.LatLng[] {
    const places = this.corners.map((corner) => corner.getLatLng());
    this.path.setLatLngs(places);
    return places;
  }

  private tell(): void {
    this.options.changed(this.redraw().map(({ lng, lat }) => ({ x: lng, y: lat })));
  }
}

/** One picture for the whole view. The one before stays until the next has come. */
class ViewPicture {
  /**
   * The picture that has loaded, and beside it the one still loading. Only the load handler turns
   * the second into the first.
   */
  private shown: L.ImageOverlay | undefined;
  private coming: L.ImageOverlay | undefined;
  /** The view that was asked for last. */
  private asked = {};
  /**
   * The arrow looks up update only when a retry is due, as that field is set after this one.
   */
  private readonly retry = new Retry(() => this.update());
  /**
   * One function kept in a field, because dispose() must hand map.off() the same one that map.on()
   * got.
   */
  private readonly update = () => this.draw();

  constructor(
    private readonly map: L.Map,
    private readonly pictures: ViewPictures,
  ) {
    map.on('moveend', this.update);
    // Before the first view there is nothing to ask for.
    map.whenReady(this.update);
  }

  /**
   * Drops the picture under way, waits for the address of one for the present view, and lays it on
   * the map. It may run again while an earlier run still waits; the mark in asked tells which run
   * is the latest.
   */
  private async draw(): Promise<void> {
    const { map } = this;
    const { minZoom, maxZoom, zIndex, addressOf } = this.pictures;
    const zoom = map.getZoom();
    this.coming?.remove();
    this.coming = undefined;
    // A new object is equal to no other, so it marks this run. It is renewed before the zoom
    // check, so that leaving the zoom range also outdates a pending request.
    this.asked = {};
    const { asked } = this;
    // Outside its zoom range the old picture goes too, instead of staying until a next one comes.
    if (zoom < minZoom || zoom > maxZoom) {
      this.shown?.remove();
      this.shown = undefined;
      return;
    }
    const bounds = map.getBounds();
    const box = {
      xMin: bounds.getWest(),
      yMin: bounds.getSouth(),
      xMax: bounds.getEast(),
      yMax: bounds.getNorth(),
    };
    const { x: width, y: height } = map.getSize();
    // A map without area asks for nothing and keeps the picture it has.
    if (!width || !height) return;
    let address: string;
    try {
      address = await addressOf(box, width, height, zoom);
    } catch {
      // A failure of an outdated request is passed over, since a newer run is already responsible
      // for the view.
      if (asked === this.asked) this.retry.failed();
      return;
    }
    const release = () => URL.revokeObjectURL(address);
    // The view has changed during the wait. The address is released even though it was never used,
    // or the browser would hold on to its data.
    if (asked !== this.asked) {
      release();
      return;
    }
    // Uses the bounds read before the wait, for which the picture was made. In the tile pane its
    // zIndex orders it among the tile layers.
    const picture = L.imageOverlay(address, bounds, { pane: 'tilePane', zIndex });
    this.coming = picture;
    picture.on('load', () => {
      release();
      // A picture taken off while loading may still report its load; its address is released
      // above, but it must not replace the one shown.
      if (picture !== this.coming) return;
      // Taken off only now that the new picture can be seen, so the map shows no gap between the
      // two.
      this.shown?.remove();
      this.shown = picture;
      this.coming = undefined;
      this.retry.succeeded();
    });
    picture.on('error', () => {
      if (picture === this.coming) this.retry.failed();
    });
    picture.addTo(map);
  }

  dispose(): void {
    // Outdates a request still waiting, so that its answer is released and not added to a map that
    // is gone.
    this.asked = {};
    this.retry.stop();
    this.map.off('moveend', this.update);
  }
}
