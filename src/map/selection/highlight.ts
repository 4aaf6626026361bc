import { resolveName } from '../../foundation/names/names.ts';
import {
  ApplicationObjectNames,
  appRegistry,
  type ObjectRegistry,
} from '../../foundation/registries/application-objects.ts';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import { error } from '../../foundation/util/log.ts';
import { isLeftOut } from '../../offline/filter/judge.ts';
import { Record } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import { autoPanning } from '../facade/device-position.ts';
import type { IMapLayer } from '../object/map-layer.ts';
import type { QelMap } from '../object/types.ts';
import { SmartSelector } from './smart-selector.ts';
import { showWaitingTaps } from './waiting-mark.ts';
import { zoomToParcel } from './zoom.ts';

const PIXEL_TOLERANCE = 'PixelTolerance';

/** Has taps on the map answered. The tolerance is the breadth of a finger in pixels, half of it to each side of a tap. */
export function setupSmartSelector({
  mapObject,
  tolerance = 50,
}: {
  mapObject?: QelMap | null;
  tolerance?: number;
}): SmartSelector | undefined {
  const applicationObjects = appRegistry();
  if (!mapObject || !applicationObjects) {
    error('setupSmartSelector: Missing mapObject or layer');
    return undefined;
  }
  applicationObjects.addObject(PIXEL_TOLERANCE, tolerance);
  const selector = new SmartSelector(mapObject, applicationObjects);
  selector.init(true);
  showWaitingTaps(mapObject, selector);
  applicationObjects.addObject(ApplicationObjectNames.SMARTSELECTOR, selector);
  return selector;
}

/** Has the map's highlight layers show what is selected, also those that a later composition brings. */
export function setupHiliteLayers(applicationObjects: ObjectRegistry): void {
  findHiliteLayers(applicationObjects);
  applicationObjects
    .getObjectByName(ApplicationObjectNames.MAP)
    ?.mapCompositionLoaded?.addCallback(() => findHiliteLayers(applicationObjects));
}

function findHiliteLayers(applicationObjects: ObjectRegistry): void {
  const names = ApplicationObjectNames;
  const map = applicationObjects.getObjectByName(names.MAP);
  const layers = (map?.qelLayers ?? []).filter(({ id }) => /hilite/i.test(id));
  for (const layer of layers) {
    for (const reference of layer.getResourceReferences()) reference.isHighlight = true;
  }
  applicationObjects.addObject(names.HILITE_PARCEL_LAYER, layers);
  mark(shownRecordSet());
}

export function shownRecordSet(): RecordSet | null {
  return StoreManager.get('QEL.OVV.DetailPanel.recordSet');
}

function hiliteLayers(): IMapLayer[] {
  return appRegistry()?.getObjectByName(ApplicationObjectNames.HILITE_PARCEL_LAYER) ?? [];
}

/** Switches a reference on or off; tells whether the layer has to be drawn again. */
function setShown(reference: ResourceReference, isShown: boolean): boolean {
  if (!isShown && !reference.visibilityPreference) return false;
  reference.attr('visibilityPreference', isShown);
  return true;
}

/** A layer whose records the app brings along. */
interface RecordLayer extends IMapLayer {
  handlerlsfound(recordSet: RecordSet): void;
}

export function isRecordLayer(layer: IMapLayer): layer is RecordLayer {
  const SFLHiLiteLayer = resolveName('Qel.Layer.SFLHiLiteLayer');
  return typeof SFLHiLiteLayer === 'function' && layer instanceof SFLHiLiteLayer;
}

function shapeOf(record: Record, reference: ResourceReference): RecordSet {
  const keyFields = reference.getResource()?.keyFields?.slice();
  const shape = new Record(keyFields, reference.getResourceName());
  shape.val('GEOMETRY', record.val('GEOMETRY'));
  const recordSet = new RecordSet(keyFields);
  recordSet.setRecord(shape);
  return recordSet;
}

/** Highlights the first record of the set on every highlight layer of its resource, and nothing else. */
export function hiliteFeature(recordSet: RecordSet, isZoomedToFeature?: boolean): void {
  if (!recordSet?.getByIndex?.(0)) return;
  mark(recordSet);
  if (isZoomedToFeature !== true) return;
  autoPanning.deactivate();
  zoomToParcel(recordSet);
}

/**
 * Has the highlight layers, or some of them, show the first record of the set and nothing else. A layer with a filter is for
 * the records that it lets through.
 */
export function mark(
  recordSet: RecordSet | null,
  isMeantLayer: (layer: IMapLayer) => boolean = () => true,
): void {
  const record = recordSet?.getByIndex?.(0);
  const resourceName = record && String(record.getResourceName()).toLowerCase();
  for (const layer of hiliteLayers().filter(isMeantLayer)) {
    let isChanged = false;
    let shape: RecordSet | null = null;
    for (const reference of layer.getResourceReferences() as ResourceReference[]) {
      reference.showRecords.clear();
      const isMeant =
        reference.getResourceName().toLowerCase() === resourceName &&
        !isLeftOut(record!.toJSON().record, reference.attr('query'));
      isChanged = setShown(reference, isMeant) || isChanged;
      if (!record || !isMeant) continue;
      if (isRecordLayer(layer)) {
        shape = shapeOf(record, reference);
        continue;
      }
      reference.showField ||= reference.getResource()?.keyFields?.[0] ?? record.getKeyField() ?? null;
      reference.showRecords.add(record.val(reference.showField!));
    }
    // Which also draws the layer.
    if (shape) (layer as RecordLayer).handlerlsfound(shape);
    else if (isChanged) layer.refresh();
  }
}

/** Clears every highlight. */
export function removeHiliteFeature(): void {
  mark(null);
  appRegistry()?.getObjectByName(ApplicationObjectNames.SMARTSELECTOR)?.clearHighlight();
}
