/*
 * Shows one record as a highlight on a layer of its own and takes such layers off the map again.
 * DrawShape builds a reference limited to the record, empties the target layer, adds the reference
 * and then either redraws the layer or puts it on the map. A streamed record goes to the streamed
 * layer if there is one and brings its data along, while its measurements go to the plain layer.
 * Resetting works with the layers it is given, or without parameters with a fixed set of ids.
 */
import { ApplicationObjectNames, registryOf } from '../foundation/registries/application-objects.ts';
import type { WmsLayer } from '../map/layers/wms-layer.ts';
import type { QelMap } from '../map/object/types.ts';
import type { Record } from '../records/record.ts';
import { ResourceReference } from '../resources/resource-reference.ts';
import { SFLResourceReference } from '../streaming/reference/sfl-resource-reference.ts';

const POINT = 1;
/** Milliseconds after its last drawing when a passing highlight goes. */
const HILITE_TIME = 3000;
/**
 * The keys are in upper case because the geometry type is converted before the lookup.
 */
const STYLES: { [geometryType: string]: string } = {
  POLYGON: 'PUBLIC_FOLDER/styles/UnfilledPolygon.sld.xml',
  LINESTRING: 'PUBLIC_FOLDER/styles/DefaultLine.sld.xml',
};
/** How measurements are labelled, and in which units. */
export const MEASUREMENT_STYLE = 'PUBLIC_FOLDER/Styles/Measurement_US.sld.xml';
/**
 * Looked up by id when ResetShape gets no parameters.
 */
const HIGHLIGHT_LAYERS = ['selectLayer', 'hiliteLayer', 'selectSFLayer', 'hiliteSFLayer'];

interface HighlightParameters {
  /** Takes the highlight, or its streamed counterpart does when the record's layer is streamed. */
  hiliteLayer?: WmsLayer | null;
  hiliteSFLayer?: WmsLayer | null;
  /** Becomes the id of the reference. "hilite" on the layer "hiliteLayer" goes by itself. */
  type?: string;
  styleOverridePoint?: string;
  styleOverridePolygon?: string;
  title?: string;
  legendImage?: string;
}

const isStreamed = (reference: ResourceReference): reference is SFLResourceReference =>
  reference instanceof SFLResourceReference;

/** Shows a single record on a highlight layer, in place of what it showed before. */
export function DrawShape(
  record: Record,
  map: QelMap,
  activeLayer: ResourceReference,
  params?: HighlightParameters | null,
): void {
  const { hiliteLayer, type = '' } = params ?? {};
  if (!params || !hiliteLayer) return;
  const reference = referenceFor(record, activeLayer, params);
  // Without a streamed highlight layer, a streamed record falls back to the plain one.
  const target = (isStreamed(activeLayer) && params.hiliteSFLayer) || hiliteLayer;
  empty(target);
  target.addChild(reference);

  const drawingTools = registryOf(map)?.getObjectByName('drawingtools');
  const isMeasured = Number(record.val('_GEO_TYPE')) !== POINT && type !== 'hilite';
  if (isMeasured && drawingTools?.isMeasureOn?.()) {
    // The plain layer still holds its old highlight only if the target is another layer. If they
    // are the same, emptying it now would drop the reference just added.
    if (hiliteLayer !== target) empty(hiliteLayer);
    const measures = new ResourceReference(reference.resourceName, 'MX', { identifiablePreference: false });
    measures.attr('style', MEASUREMENT_STYLE);
    if (reference.viewInTime) measures.viewInTime = reference.viewInTime;
    showOnly(measures, record);
    hiliteLayer.addChild(measures);
    if (hiliteLayer !== target) show(map, hiliteLayer);
  }
  // Has to be asked before show puts the layer on the map; afterwards the condition would never
  // hold and the highlight would stay.
  if (type === 'hilite' && target.id === 'hiliteLayer' && !map.qelLayers.includes(target)) {
    removeAfterDrawing(map, target);
  }
  show(map, target);
}

function referenceFor(
  record: Record,
  active: ResourceReference,
  params: HighlightParameters,
): ResourceReference {
  const { type, title, legendImage, styleOverridePoint, styleOverridePolygon } = params;
  const displayed = active.dataResourceName || active.getDisplayResourceName() || active.getResourceName();
  // Several resources joined by commas can't serve as one name. For "A/X,A/Y" the reference takes
  // the active layer's own resource name and gets the two as a list.
  const isList = displayed.includes(',');
  const resourceName = isList ? active.getResourceName() : displayed;
  const settings: { [name: string]: any } = { identifiablePreference: false };
  if (isList)
    Object.assign(settings, { resourceNames: displayed.split(','), _styleOverrides: active._styleOverrides });
  const Reference = isStreamed(active) ? SFLResourceReference : ResourceReference;
  const reference = new Reference(resourceName, active.connectionId || 'MX', settings);
  if (type) reference.id = type;
  const isPoint = Number(record.val('_GEO_TYPE')) === POINT;
  reference.styleOverrides = isPoint
    ? `Qel.Core.Drawing.ImageSymbolizer=${styleOverridePoint ?? ''}`
    : `Qel.Core.Drawing.BasicSymbolizer=${styleOverridePolygon ?? ''}`;
  const geometryType = String(active.getResource()?.getGeometryType() ?? '').toUpperCase();
  // The active layer's own style comes first, then the one for the geometry, so "Polygon" without
  // a style gets the unfilled polygon. Other geometries get "Default".
  reference.attr('style', active.attr('style') ?? STYLES[geometryType] ?? 'Default');
  if (active.viewInTime) reference.viewInTime = active.viewInTime;
  if (title) reference.title = title;
  if (legendImage) reference.legendImage = legendImage;
  showOnly(reference, record);
  if (isStreamed(reference) && isStreamed(active)) {
    const { labelField, tooltip, tooltipFields, displayPoint, fields, _ldr } = active;
    Object.assign(reference, {
      labelField,
      tooltip,
      tooltipFields,
      displayPoint,
      defaultFields: fields,
      _ldr,
    });
    // The record is added by hand below, so the reference has no need to ask the server for it.
    reference.disableServerCalls = true;
    if (type !== 'subject') reference.disableResourceListener = true;
    reference.addRecordCA({ ...record.toJSON().record });
  }
  return reference;
}

function showOnly(reference: ResourceReference, record: Record): void {
  reference.showField = record.getKeyField() ?? null;
  reference.showRecords.add(record.getKey());
}

function empty(layer: WmsLayer): void {
  // Loops over a copy, because removing children while walking the layer's own list could skip
  // some.
  for (const { id } of [...layer.getResourceReferences()]) layer.removeChildById(id);
}

function show(map: QelMap, layer: WmsLayer): void {
  if (map.qelLayers.includes(layer)) layer.draw();
  else map.addEntity(layer);
}

function removeAfterDrawing(map: QelMap, layer: WmsLayer): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  // Each finished drawing starts the time anew: with drawings finished at 0 and 2000 ms, the layer
  // goes at 5000 ms.
  layer.addCallback('onDisplayComplete', () => {
    clearTimeout(timer);
    timer = setTimeout(() => map.removeEntity(layer), HILITE_TIME);
  });
}

/** Takes the highlight layers off the map, and the found place from the pushpin layer. */
export function ResetShape(map: QelMap, params?: HighlightParameters | null): void {
  const registry = registryOf(map);
  // With parameters only the layers named there are removed, and the located place stays. The
  // pushpins below are cleared either way.
  if (params) {
    for (const layer of [params.hiliteLayer, params.hiliteSFLayer]) if (layer) map.removeEntity(layer);
  } else {
    for (const id of HIGHLIGHT_LAYERS) {
      const layer = map.getQelLayerById(id);
      if (layer) map.removeEntity(layer);
    }
    const located = registry?.getObjectByName(ApplicationObjectNames.LOCATE_LAYER);
    if (located) map.entities.remove(located);
  }
  const pushpins = registry?.getObjectByName(ApplicationObjectNames.PUSHPIN_LAYER);
  if (!pushpins) return;
  pushpins._resourceReferences[0]?.getDataManager().clearCache();
  pushpins.draw();
}

/** The highest place among the layers; tile layers always lie at 2. */
export function getMaxZIndex(map: QelMap): number {
  const places = map.qelLayers
    .filter((layer) => (layer as { getClassName?(): string })?.getClassName?.() !== 'TileLayer')
    .map((layer) => layer?.zIndex || 0);
  // Layers without a place count as 0: places of 1 and none give 2, and 1 and 7 give 7. A map
  // without layers gives 2 as well.
  return Math.max(2, ...places);
}
