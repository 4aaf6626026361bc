/*
 * Moves the map to a located result, then opens a summary beside the place. Each call makes one
 * object that takes the target from the result, or from a fetched transform record, zooms to it,
 * waits for the map to rest and then shows either the summary of the record or a filled template.
 * The steps follow one another through callbacks, so a newer search can begin in between; it is
 * asked for before the zoom and before the summary. The result object is shared along the way and
 * written to, as are the style overrides in the registry.
 */
import { compileTemplate } from '../../cards/templates/engine.ts';
import { toElements } from '../../cards/templates/markup.ts';
import { createCommand } from '../../commands/base/create-command.ts';
import { findFile } from '../../foundation/connection/files.ts';
import { type IConnection, listOf, type ServerJSON } from '../../foundation/connection/types.ts';
import { Qel, resolveName } from '../../foundation/names/names.ts';
import {
  ApplicationObjectNames,
  appRegistry,
  type ObjectRegistry,
  registryOf,
} from '../../foundation/registries/application-objects.ts';
import { getConnectionObject } from '../../foundation/registries/connections.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { error } from '../../foundation/util/log.ts';
import { isGiven } from '../../foundation/util/texts.ts';
import { Bounds } from '../../geometry/bounds.ts';
import { Point } from '../../geometry/point.ts';
import { readWkt } from '../../geometry/texts/wkt.ts';
import type { PlanePoint } from '../../geometry/types.ts';
import { addCallback, removeCallback } from '../../map/facade/callbacks.ts';
import { autoPanning } from '../../map/facade/device-position.ts';
import type { QelMap } from '../../map/object/types.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { connectionOf } from '../../resources/connection-of.ts';
import { latLngToPixel, PixelReference } from '../../resources/pixels.ts';
import { Resource } from '../../resources/resource.ts';
import type { SurfaceContainer } from '../../surfaces/container.ts';
import { SurfaceContainerFactory } from '../../surfaces/container-factory.ts';
import { ResetShape } from '../../toolkit/map-highlight.ts';
import { SUMMARY_LINK } from '../located-record.ts';
import { followNewest } from '../newest-question.ts';
import type { LocateResult, ZoomSettings } from '../types.ts';
import { closeResultDialog } from './result-dialog.ts';

const names = ApplicationObjectNames;

/** How a result is zoomed to and shown. */
export interface DisplaySettings extends ZoomSettings {
  /** Names the template of places that have no record. */
  surfName?: string;
  /** Surface of the summary, or a selector of the element that it lives in. */
  summarySurface?: string;
  surfaceContainerType?: string;
  surfaceType?: string;
  [further: string]: unknown;
}

interface DisplayableResult extends LocateResult {
  /** Element id of a dialog of results, which is closed. */
  resultSelectorId?: string;
}

/** What the summary of a place without a record tells its caller. */
interface SummaryShown {
  surfaceContainer: SurfaceContainer;
  surfaceId?: string;
  isDefault: true;
}

/** A geometry, or a plain place. */
type Target =
  { getBounds(): Bounds } | (PlanePoint & { type?: string; TYPE?: string; getBounds?: undefined });

/** Milliseconds in which a map that has come to rest draws what it shows. */
const DRAWING_TIME = 250;
/**
 * Zoom level for a single point, whose box has no extent from which a level could follow.
 */
const PLACE_ZOOM = 17;
const TRANSFORM_FIELDS = '_QEL_ID,_DESCRIPTOR,_XMIN,_XMAX,_YMIN,_YMAX,_X_COORD,_Y_COORD';
/** Sources whose finds lie somewhere along a street. */
const INEXACT = new Set(['road', 'roadblock', 'street_centerline', 'custom']);

/**
 * Takes the sides as numbers or texts: "1", "2", "3", "4" give the corners (1,2), (1,4), (3,4) and
 * (3,2). One side that is missing or not a number makes the whole box undefined, because the text
 * "undefined" parses to NaN.
 */
function boxOf([xMin, yMin, xMax, yMax]: unknown[]): Bounds | undefined {
  const [left, bottom, right, top] = [xMin, yMin, xMax, yMax].map((side) => Number.parseFloat(String(side)));
  if ([left, bottom, right, top].some(Number.isNaN)) return undefined;
  return new Bounds([
    new Point(left, bottom),
    new Point(left, top),
    new Point(right, top),
    new Point(right, bottom),
  ]);
}

/** Moves the map to a located result and opens its summary. The callback hears when the summary is on the screen. */
export function displayResult(result: DisplayableResult, callback?: (shown: any) => void): void {
  // A result that names no map with a registry of its own is shown on the map of the application.
  const registry = registryOf(result.mapName) ?? appRegistry();
  const map: QelMap | undefined = registry?.getObjectByName(names.MAP);
  if (!registry || !map) {
    error('DisplayResult: there is no map to show the result on');
    return;
  }
  new ResultDisplay(result, registry, map, callback).run();
}

/** The way of one result to the screen. */
class ResultDisplay {
  private readonly connectionId: string;
  private readonly settings: DisplaySettings;
  /** The resource whose description and name count. */
  private readonly datasource: string;
  /**
   * Stays undefined when the result tells no usable place. Then the map doesn't move, and the
   * summary is placed by the middle of the map.
   */
  private target: Target | undefined;
  /** False as soon as the user looks for something else: then the map stays where that leads. */
  private readonly isNewest = followNewest();
  /** Whether the record through which the result is shown is there. */
  private hasTransformRecord = true;

  constructor(
    private readonly result: DisplayableResult,
    private readonly registry: ObjectRegistry,
    private readonly map: QelMap,
    private readonly callback: ((shown: any) => void) | undefined,
  ) {
    this.connectionId = registry.getObjectByName(names.CONNECTION_ID);
    this.datasource = (result.record?.getResourceName() ?? '').replace('QEL_LICENSE/PARCELS', 'QEL/PARCELS');
    // Later results are shown with what earlier ones have brought.
    this.settings = registry.getObjectByName('selectStyleOverrides') ?? {};
    for (const [name, value] of Object.entries(result.params ?? {})) {
      // An undefined parameter must not wipe out what an earlier result has set in the shared
      // object.
      if (value !== undefined) this.settings[name] = value;
    }
  }

  run(): void {
    const { result } = this;
    if (result.resultSelectorId) closeResultDialog(result.resultSelectorId);
    // Has to be set before the next steps, since the fetch and the summary of the record find
    // their resource by it. A connection that the result brings is kept.
    result.connectionId ||= this.connectionId;
    // Found even when a transform record is fetched afterwards: it remains the target if the
    // answer holds no readable place.
    this.target = this.ownTarget();
    if (result.transformRecord) this.fetchTransformRecord(result.transformRecord, () => this.zoom());
    else this.zoom();
  }

  /**
   * The first that is there wins: the bounds, then the geometry, which is parsed if it is a text,
   * then a box from the four side fields of the record.
   */
  private ownTarget(): Target | undefined {
    const { bounds, geometry, record } = this.result;
    if (bounds) return bounds;
    const place = typeof geometry === 'string' ? readWkt(geometry) : geometry;
    return place ?? boxOf(['_XMIN', '_YMIN', '_XMAX', '_YMAX'].map((side) => record?.val(side)));
  }

  private fetchTransformRecord(record: DataRecord, proceed: () => void): void {
    const keyName = record.getKeyField()!;
    const request = {
      datasource: record.getResourceName(),
      keyName,
      keyValue: record.val(keyName),
      fields: TRANSFORM_FIELDS,
      maxRecords: '1',
    };
    const take = (answer: ServerJSON) => {
      const results = answer?.Response?.Results;
      // A total of 0 means no row, whatever the data part holds. A missing total becomes NaN,
      // which isn't 0, so the rows themselves decide.
      const [row] = Number(results?.totalRecords) === 0 ? [] : listOf(results?.Data?.Row);
      this.hasTransformRecord = row !== undefined;
      if (row) {
        const { _XMIN, _YMIN, _XMAX, _YMAX, _X_COORD, _Y_COORD } = row;
        const hasBox = isGiven(_XMIN) && isGiven(_YMIN);
        // Without a lower left corner the row is taken as a point: X 10 and Y 20 give the box 10,
        // 20, 10, 20, whose corners all coincide.
        const box = hasBox ? [_XMIN, _YMIN, _XMAX, _YMAX] : [_X_COORD, _Y_COORD, _X_COORD, _Y_COORD];
        this.target = boxOf(box) ?? this.target;
        // These go into the transform record, not into the record of the result. showRecord links
        // the two later.
        for (const field of ['_QEL_ID', '_DESCRIPTOR'])
          if (isGiven(row[field])) record.val(field, row[field]);
      }
      proceed();
    };
    connectionOf(record.getResourceName(), this.result.connectionId ?? '')?.getJson(
      'getbykey.aspx',
      request,
      take,
      proceed,
    );
  }

  /** The summary waits until the map has come to rest. */
  private zoom(): void {
    // The fetch may have taken a while, and a newer search must not have the map pulled away from
    // it.
    if (!this.isNewest()) return;
    const { map, target, connectionId, registry } = this;
    // Both the timer and the zoom callback can lead to show. The flag lets the summary open once.
    let isShown = false;
    const show = () => {
      if (isShown) return;
      isShown = true;
      removeCallback(handler);
      this.showSummary();
    };
    let isWaiting = false;
    // Listens before the command is executed, so that a view change that ends at once isn't
    // missed.
    const handler = addCallback(map, 'viewchangeend', () => {
      // Further ends of view changes don't restart the timer: the summary comes 250 milliseconds
      // after the first one.
      if (!isWaiting) setTimeout(show, DRAWING_TIME);
      isWaiting = true;
    });
    const command = createCommand('Qel.Toolkit.Commands.ZoomToLocation', {
      mapObj: map,
      connectionId,
      appName: registry.getObjectByName(names.APP_NAME),
      ...this.settings,
    });
    // Nothing will move the map here, so no end of a view change can be waited for.
    if (!target || !command) {
      show();
      return;
    }
    // The device's next position would take the map away again.
    autoPanning.deactivate();
    // With false the map stays as it is, and waiting for the end of a view change could leave the
    // summary unopened. The strict comparison keeps a call without a value from counting as false.
    const zoomCallback = (isZoomRequired: boolean) => {
      if (isZoomRequired === false) show();
    };
    // Writes the box and the callback into the result itself, over fields of the same names.
    command.exec(Object.assign(this.result, { Type: 'bounds', ...zoomBoxOf(target), zoomCallback }));
  }

  /**
   * Gives whole page pixels for the centre of the target, with x as longitude and y as latitude.
   * It has to be asked after the zoom, since the pixels of a place change with the view.
   */
  private anchor(): { absX: number; absY: number } {
    const { map, target } = this;
    const place = target?.getBounds ? target.getBounds().getCenter() : target;
    const middle = map.getCenter();
    const centre = place ? new Point(place.x, place.y) : new Point(middle.longitude, middle.latitude);
    const { x, y } = latLngToPixel(map, centre, PixelReference.Page);
    return { absX: Math.round(x), absY: Math.round(y) };
  }

  private showSummary(): void {
    if (!this.isNewest()) return;
    const { record } = this.result;
    const pos = this.anchor();
    // The summary of a record needs a key field, and a transform record that was found if one was
    // asked for. Everything else is shown as a plain place.
    if (this.hasTransformRecord && record?.getKeyField()) this.showRecord(record, pos);
    else this.showPlace(pos);
  }

  /** What was selected before goes, also the list of everything that was found with it. */
  private clearSelection(): void {
    resolveName('Qel.Toolkit.Commands.DisplayMapSelect')?.instance?.destroy?.();
    this.registry.getObjectByName(names.IDENTIFY_OBSERVERS)?.selectObserver?.getMoreResults?.()?.hide();
  }

  private showRecord(record: DataRecord, pos: object): void {
    const { result, settings, registry, callback } = this;
    const { transformRecord } = result;
    if (transformRecord) {
      // The summary finds the transform record as a linked set that holds this one record, with
      // its own fields as columns.
      const columns = Object.keys(transformRecord.toJSON().record);
      const content = new RecordSet(transformRecord.getCompositeKeyField(), columns);
      content.setRecord(transformRecord);
      record.addLink(SUMMARY_LINK, content);
    }
    const resource = Resource.getResource(this.datasource, result.connectionId!);
    const show = () => {
      const DisplayMapSelect = resolveName('Qel.Toolkit.Commands.DisplayMapSelect');
      if (!DisplayMapSelect) return;
      // Goes before the new command is made, because it destroys whatever instance the class holds
      // at that moment.
      this.clearSelection();
      const command = new DisplayMapSelect(
        {
          StackObs: record,
          Pos: pos,
          Resource: resource,
          Surface: settings.summarySurface,
          StyleOverrides: registry.getObjectByName('selectStyleOverrides'),
          surfaceContainerType: settings.surfaceContainerType,
          surfaceType: settings.surfaceType,
        },
        Qel.CommandContext,
      );
      // Added before the command is executed, or a display that completes at once would go
      // unheard.
      if (callback) command.displayComplete.addCallback(callback);
      command.execute();
    };
    if (resource) resource.loadResourceMetadata(show);
    else show();
  }

  // Places that have no record.

  private messageFor(row: Record<string, any>): string {
    // Returns the message and also fills the descriptor of the row, so it has to run before the
    // template or the toast reads the row. A keyless record from "road" with the address "12 Main
    // St" gets that address as descriptor and "Not a known address." as message. If the transform
    // record wasn't found, the address is the message.
    const isInexact = INEXACT.has(this.datasource.toLowerCase());
    if (isInexact && this.hasTransformRecord && typeof row._DESCRIPTOR !== 'string') {
      row._DESCRIPTOR = row.ADDRESS;
    }
    // Checked a second time, since the address taken over above may be missing or no text either.
    if (typeof row._DESCRIPTOR !== 'string') row._DESCRIPTOR = 'Location';
    if (!this.hasTransformRecord) return row.ADDRESS ?? '';
    return isInexact ? 'Not a known address.' : String(this.result.keyValue ?? '');
  }

  private showPlace(pos: object): void {
    const { result, settings, registry, map } = this;
    const row: Record<string, any> = result.row ?? {};
    const message = this.messageFor(row);
    // The way out whenever no surface can be had: no template file, a template that fails, or no
    // container. The callback isn't called then.
    const tell = () => {
      showToast(message || row._DESCRIPTOR);
    };
    const { USER, PRODUCTION, APPLICATION } = registry.getObjectByName(names.KNOWN_FOLDER_LOCATIONS);
    const file = `/Templates/Template_Default_${settings.surfName || 'LocateParcel'}.html`;
    const connection: IConnection = getConnectionObject(this.connectionId)!;
    // The folder of the user comes first, then production, then application. With the surfName
    // "Road" each is searched for /Templates/Template_Default_Road.html.
    const paths = [USER, PRODUCTION, APPLICATION].map((folder) => folder + file);
    const draw = (template: string) => {
      const contents = document.createElement('div');
      try {
        contents.append(toElements(compileTemplate(template)({ message1: message, record: row })));
      } catch (failure) {
        error(`DisplayResult: ${failure}`);
        tell();
        return;
      }
      // Comes after the template has been filled, so that a failing one leaves the former
      // selection in place.
      this.clearSelection();
      const { summarySurface, surfaceContainerType } = settings;
      const parameters = { record: row, selector: summarySurface, surfaceContainerType, pos };
      new SurfaceContainerFactory().createSurfaceContainer(parameters, (surfaceContainer) => {
        if (!surfaceContainer) {
          tell();
          return;
        }
        surfaceContainer.closed?.addCallback(() => ResetShape(map));
        surfaceContainer.render(contents, () => {
          surfaceContainer.show();
          const shown: SummaryShown = { surfaceContainer, surfaceId: summarySurface, isDefault: true };
          callSafely(this.callback, shown);
        });
      });
    };
    findFile(connection, paths, (path) => {
      if (path) connection.getFile({ file: path, output: 'json' }, draw, tell);
      else tell();
    });
  }
}

function zoomBoxOf(target: Target): object {
  if (target.getBounds) {
    const { xMin, yMin, xMax, yMax } = target.getBounds();
    return { XMin: xMin, YMin: yMin, XMax: xMax, YMax: yMax };
  }
  const { x, y, type, TYPE } = target as PlanePoint & { type?: string; TYPE?: string };
  // A place of type POINT is held at level 17 from both sides. For others this is false, and
  // spreading false adds no fields, so {x: 5, y: 7} gives just the box 5, 7, 5, 7.
  const limits = (type ?? TYPE) === 'POINT' && { MinZoom: PLACE_ZOOM, MaxZoom: PLACE_ZOOM };
  return { XMin: x, YMin: y, XMax: x, YMax: y, ...limits };
}
