import { QelEvent } from '../../foundation/events/event.ts';
import { resolveName } from '../../foundation/names/names.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { error } from '../../foundation/util/log.ts';
import { isTrue } from '../../foundation/util/texts.ts';
import { Point } from '../../geometry/point.ts';
import { Polygon } from '../../geometry/polygon.ts';
import { LineString } from '../../geometry/polyline.ts';
import type { Geometry, PlanePoint } from '../../geometry/types.ts';
import { openSmallMap } from '../../platform/map-control/map-control.ts';
import type { MapBox, Sketch, SmallMap } from '../../platform/map-control/small-map.ts';
import { type Dialog, openDialog } from '../../platform/widgets/dialog.ts';
import { RecordSet } from '../../records/record-set.ts';
import { getBounds } from '../facade/view.ts';
import type { QelMap } from '../object/types.ts';
import { getRecordSetBBox } from '../selection/zoom.ts';
import { featuresOf } from './record-shapes.ts';
import { SmallMapLayer } from './small-map-layer.ts';

/** A layer by the published name of its class. */
export interface LayerDescription {
  className: string;
  options?: Record<string, any>;
}

/** Flags and numbers come as such or as texts. */
export interface ModalMapBinding {
  /** Id of the element that the map is drawn in. */
  SurfaceId?: string;
  Layer?: LayerDescription[] | null;
  /** Lets the user place the record's pin. */
  PushpinIsDraggable?: boolean | string;
  /** Lets the user draw a line, or an area, in place of the record's. */
  enableDrawLineString?: boolean | string;
  enableDrawPolygon?: boolean | string;
  ScrollWheelZoom?: boolean | string;
  MinZoom?: number | string;
  MaxZoom?: number | string;
  [more: string]: unknown;
}

interface MapContext {
  applicationObjects?: { getObjectByName(name: string): any } | null;
}

/** Metres around the records that a small map shows. */
const SURROUNDINGS = 30;
/** The same mark as on the large map. */
const RECORD_STYLE = { stroke: '#ffb000', radius: 8, width: 5 };

const zoomOf = (value: unknown) => {
  const zoom = Number.parseInt(String(value), 10);
  return Number.isNaN(zoom) ? undefined : zoom;
};

/** Whoever is to find a place sees it as large as on the large map, which the small one would otherwise shrink to fit. */
function middleOf({ xMin, yMin, xMax, yMax }: MapBox): MapBox {
  const [x, y] = [(xMax - xMin) / 4, (yMax - yMin) / 4];
  return { xMin: xMin + x, yMin: yMin + y, xMax: xMax - x, yMax: yMax - y };
}

/** The map itself, as its users get it once it is ready. */
export class SmallBaseMap {
  /** Whether anything could be laid on it. */
  hasLayers = false;

  constructor(private readonly map: SmallMap) {}

  /** Gives the layers that could be made; a name that is no class of such a layer is passed over. */
  addLayers(descriptions: LayerDescription[]): SmallMapLayer[] {
    const layers: SmallMapLayer[] = [];
    for (const { className, options } of descriptions) {
      const Layer = resolveName(className);
      if (!(Layer?.prototype instanceof SmallMapLayer)) {
        error(`SmallBaseMap.addLayers: "${className}" is no layer of a small map`);
        continue;
      }
      layers.push(this.add(new Layer(options)));
    }
    return layers;
  }

  add<Layer extends SmallMapLayer>(layer: Layer): Layer {
    layer.addTo(this.map);
    this.hasLayers = true;
    return layer;
  }

  setView(southWest: PlanePoint, northEast: PlanePoint): void {
    this.map.showBox({ xMin: southWest.x, yMin: southWest.y, xMax: northEast.x, yMax: northEast.y });
  }
}

/** A small map of its own inside a dialog, panel or card. It shows its records; without any, what the large map shows. */
export class ModalMap {
  /**
   * The user has placed the pin or drawn a line or area; carries its new geometry, or null as long as there are too few
   * points for one.
   */
  readonly onDrawingChangedHandler = new QelEvent<Geometry | null>();
  /** How many points of a line or area are set. */
  readonly pointsChanged = new QelEvent<number>();
  private sketch: Sketch | undefined;
  private map: SmallMap | undefined;
  private dialog: Dialog | undefined;
  private isDisposed = false;

  constructor(
    private readonly binding: ModalMapBinding,
    private readonly recordSet?: RecordSet | null,
    private readonly context?: MapContext | null,
  ) {}

  /** Draws into the element, else into the one that the binding names, else into a dialog of its own. */
  render(
    recordSet?: RecordSet | null,
    element?: HTMLElement | null,
    callback?: (baseMap: SmallBaseMap) => void,
  ): void {
    const { SurfaceId, MinZoom, MaxZoom, ScrollWheelZoom, Layer } = this.binding;
    const host = element ?? (SurfaceId ? document.getElementById(SurfaceId) : this.openOwnSurface());
    if (!host) {
      error(`ModalMap.render: there is no element "${SurfaceId}"`);
      return;
    }
    const options = {
      minZoom: zoomOf(MinZoom),
      maxZoom: zoomOf(MaxZoom),
      zoomsByWheel: ScrollWheelZoom === undefined || isTrue(ScrollWheelZoom),
    };
    openSmallMap(host, options).then((map) => {
      if (this.isDisposed) {
        map.dispose();
        return;
      }
      this.map?.dispose();
      this.map = map;
      const baseMap = new SmallBaseMap(map);
      this.showRecords(map, recordSet ?? this.recordSet);
      if (Layer) baseMap.addLayers(Layer);
      callback?.(baseMap);
    }, error);
  }

  private openOwnSurface(): HTMLElement {
    const host = document.createElement('div');
    host.style.height = '60dvh';
    this.dialog = openDialog({ title: 'Map', content: host, onClose: () => this.dispose() });
    return host;
  }

  private showRecords(map: SmallMap, recordSet: RecordSet | null | undefined): void {
    const records = recordSet instanceof RecordSet ? recordSet.toArray() : [];
    const geometries = records
      .map((record): Geometry | undefined => record.val('GEOMETRY'))
      .filter((geometry) => geometry?.getPoints?.().length);
    const largeMap: QelMap | undefined = this.context?.applicationObjects?.getObjectByName(
      ApplicationObjectNames.MAP,
    );
    const isMovable = isTrue(this.binding.PushpinIsDraggable);
    const isArea = isTrue(this.binding.enableDrawPolygon);
    const isSketch = isArea || isTrue(this.binding.enableDrawLineString);
    if (geometries.length > 0) map.showBox(getRecordSetBBox(recordSet, SURROUNDINGS));
    else if (largeMap)
      map.showBox(isMovable || isSketch ? middleOf(getBounds(largeMap)) : getBounds(largeMap));

    if (isSketch) {
      this.startSketch(map, isArea, geometries[0]);
      return;
    }

    const marks = map.addFeatures(RECORD_STYLE);
    for (const geometry of geometries) {
      if (geometry!.TYPE !== 'POINT') for (const feature of featuresOf(geometry!)) marks.add(feature);
      else if (!isMovable) map.addPin(geometry!.getPoints()[0]);
    }
    if (!isMovable) return;
    // A pin in the middle of the map would look as if the place were chosen.
    map.addMovablePin(geometries[0]?.getCenter() ?? undefined, ({ x, y }) =>
      this.onDrawingChangedHandler._notify(new Point(x, y)),
    );
  }

  /** What the record has already is drawn on. Holes and further parts would be lost: such a shape is shown and can be replaced. */
  private startSketch(map: SmallMap, isArea: boolean, geometry: Geometry | undefined): void {
    const isSuitable = geometry?.TYPE === (isArea ? 'POLYGON' : 'LINESTRING');
    if (geometry && !isSuitable && geometry.TYPE !== 'POINT') {
      const marks = map.addFeatures(RECORD_STYLE);
      for (const feature of featuresOf(geometry)) marks.add(feature);
    }
    const points = isSuitable ? geometry!.getPoints() : [];
    const places = isArea ? points.slice(0, -1) : points;
    this.sketch = map.addSketch({
      isArea,
      places,
      changed: (changed) => {
        const path = changed.map(({ x, y }) => new Point(x, y));
        const isComplete = path.length >= (isArea ? 3 : 2);
        this.pointsChanged._notify(path.length);
        this.onDrawingChangedHandler._notify(
          isComplete ? (isArea ? new Polygon(path) : new LineString(path)) : null,
        );
      },
    });
    this.pointsChanged._notify(places.length);
  }

  /** Takes the last point of a line or area away. */
  undo(): void {
    this.sketch?.undo();
  }

  dispose(): void {
    if (this.isDisposed) return;
    this.isDisposed = true;
    this.map?.dispose();
    this.map = undefined;
    this.dialog?.remove();
  }
}
