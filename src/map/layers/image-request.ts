import type { IConnection } from '../../foundation/connection/types.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { getMapView, type MapViewBox } from '../../foundation/util/map-element.ts';
import { MXDataResourceReference } from '../../resources/mxdata-resource-reference.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import { _checkRenderOptions } from '../object/render-options.ts';
import type { QelMap } from '../object/types.ts';
import { readSourceAddress } from './query-source.ts';
import { isGiven, type RequestPair, requestText } from './request-text.ts';
import { imageAddressOf, whenReady } from './server-layer.ts';

/** A layer whose references can be drawn as one image. */
export interface ImageSource {
  _map: QelMap | null;
  connectionObj: IConnection | null | undefined;
  _resourceReferences: ResourceReference[];
  /** Names that are true for the whole map and choose the styles. */
  _getStyleConditions?(): string[];
  outputWriters?: object[];
}

/** The request for one image, without what the session adds to it. */
export interface ImageRequest {
  serviceUrl: string;
  queryParams: { [name: string]: string };
  fullUrl: string;
  /** The references that are drawn. */
  resourceReferences: ResourceReference[];
  method: 'GET' | 'POST';
}

/** Gets nothing when there is nothing to draw. */
export type ImageRequestCallback = (request?: ImageRequest) => void;

interface ImageParameters extends MapViewBox {
  width: number;
  height: number;
  displayResults: boolean;
  sldBody?: string;
  /** Lets the image be taken from a cache. */
  notUnique?: boolean;
  recordProcessors?: object[];
  fields?: unknown;
}

/**
 * Builds the request for the image of the map's present view; it calls back before it returns when the connection is
 * ready. The other parameters are laid over the view and may change it.
 */
export function getImageRequest(
  layer: ImageSource,
  callback: ImageRequestCallback,
  overrideParams?: object | null,
): void {
  const map = layer._map;
  if (!map) {
    callback();
    return;
  }
  const parameters: ImageParameters = {
    ...getMapView(map),
    width: map.getWidth(),
    height: map.getHeight(),
    displayResults: true,
    ...overrideParams,
  };
  for (const reference of layer._resourceReferences) {
    if (reference.hotspotId != null) reference.attr('hotspotId', null);
  }
  if (!layer._resourceReferences.some((reference) => reference.isVisible(map))) {
    callback();
    return;
  }
  // Default styles lie in the folder of the session's user, so the references are read once the session is there.
  whenReady(layer.connectionObj, () => {
    const content = contentOf(layer, map);
    const address = content && imageAddressOf(layer.connectionObj, content.temporaryName);
    callback(address ? requestFor(layer, address, content, parameters) : undefined);
  });
}

/** The lists of a request have one entry per layer name, empty where a layer has none; null without any. */
class Places {
  private readonly entries: string[] = [];

  constructor(private readonly separator: ',' | ';' | '|') {}

  add(value: unknown): void {
    this.entries.push(value == null ? '' : String(value));
  }

  toString(): string {
    return this.entries.some(Boolean) ? this.entries.join(this.separator) : '';
  }
}

/** Lists whose entries are fields of the references, by the name of the parameter that carries them. */
const FIELD_LISTS = [
  ['viewInTime', ',', 'viewInTime'],
  ['statsField', ';', 'statsField'],
  ['statsGroupBy', ';', 'statsGroupBy'],
  ['statsClasses', ';', 'statsClasses'],
  ['inclusionGeoSource', '|', 'inclusionGeometrySource'],
  ['exclusionGeoSource', '|', 'exclusionGeometrySource'],
  ['inclusionGeometries', '|', 'inclusionGeometries'],
  ['exclusionGeometries', '|', 'exclusionGeometries'],
] as const;

type FieldList = (typeof FIELD_LISTS)[number][0];

/** Records of a layer that are shown or hidden, by the values of a field. */
interface RecordChoice {
  field: string;
  values: unknown[];
}

/** What the visible references say, in the form in which requests carry it. */
interface Content {
  references: ResourceReference[];
  layers: string;
  sld: string;
  sldBody: string | undefined;
  hasStyle: boolean;
  styleOverrides: string;
  attributeLinks: string;
  query: string;
  fields: Record<FieldList, string>;
  usesStagingFolder: boolean;
  displayInfo: boolean;
  temporaryName: string | undefined;
  shown: RecordChoice[];
  hidden: RecordChoice[];
}

const TEMPORARY_NAME = /_T\d{1,3}/i;

function choiceOf(field: string | null, records: any): RecordChoice[] {
  const values: unknown[] = records?.toArray?.() ?? records ?? [];
  return field && values.length > 0 ? [{ field, values }] : [];
}

function contentOf(layer: ImageSource, map: QelMap): Content | null {
  const conditions = layer._getStyleConditions?.();
  const layers: string[] = [];
  const [sld, styleOverrides, attributeLinks, query] = Array.from({ length: 4 }, () => new Places(','));
  const fieldLists = FIELD_LISTS.map(([name, separator, field]) => ({
    name,
    field,
    places: new Places(separator),
  }));
  const content: Partial<Content> = {};
  const references: ResourceReference[] = [];
  const shown: RecordChoice[] = [];
  const hidden: RecordChoice[] = [];

  for (const reference of layer._resourceReferences) {
    if (!reference.isVisible(map)) continue;
    references.push(reference);
    const displayName = reference.getDisplayResourceName();
    layers.push(displayName);
    styleOverrides.add(reference.styleOverrides);
    if (reference.displayInfo) content.displayInfo = true;
    const style = reference.getCurrentStyle(conditions);
    const type = style?.getType?.();
    for (const name of displayName.split(',')) {
      if (type) content.hasStyle = true;
      if (type === 'body') content.sldBody = style!.getStyleValue();
      else sld.add(type && style!.getStyleValue());
      attributeLinks.add(style?.getAttributeLink?.());
      if (style?.useStagingFolder) content.usesStagingFolder = true;
      query.add(reference.attr('query'));
      for (const { field, places } of fieldLists) places.add(reference[field]);
      if (TEMPORARY_NAME.test(name)) content.temporaryName = name;
      shown.push(...choiceOf(reference.showField, reference.showRecords));
      hidden.push(...choiceOf(reference.hideField, reference.hideRecords));
    }
  }
  if (references.length === 0) return null;
  return {
    references,
    layers: layers.join(','),
    sld: String(sld),
    sldBody: content.sldBody,
    hasStyle: content.hasStyle === true,
    styleOverrides: String(styleOverrides),
    attributeLinks: String(attributeLinks),
    query: String(query),
    fields: Object.fromEntries(fieldLists.map(({ name, places }) => [name, String(places)])) as Record<
      FieldList,
      string
    >,
    usesStagingFolder: content.usesStagingFolder === true,
    displayInfo: content.displayInfo === true,
    temporaryName: content.temporaryName,
    shown,
    hidden,
  };
}

function requestFor(
  layer: ImageSource,
  address: string,
  content: Content,
  parameters: ImageParameters,
): ImageRequest {
  const isQueried = content.references[0] instanceof MXDataResourceReference;
  const page = isQueried ? `MXDATA/${content.layers}` : 'GetMap.aspx';
  const serviceUrl = address + page;
  // Repeated names take the place of the first one.
  const pairs = new Map(
    isQueried ? queriedImage(layer, content, parameters) : drawnImage(layer, content, parameters),
  );
  if (!parameters.notUnique) pairs.set('rnd', getGuid());
  return {
    serviceUrl,
    queryParams: Object.fromEntries(Array.from(pairs, ([name, value]) => [name, String(value)])),
    fullUrl: `${serviceUrl}?${requestText(pairs)}`,
    resourceReferences: content.references,
    method: isQueried && content.displayInfo ? 'POST' : 'GET',
  };
}

/** Fields joined by ";", and as many groups of values. */
function recordPairs(
  fieldParameter: string,
  valuesParameter: string,
  choices: RecordChoice[],
): RequestPair[] {
  if (choices.length === 0) return [];
  return [
    [fieldParameter, choices.map(({ field }) => field).join(';')],
    [valuesParameter, choices.map(({ values }) => values.join(',')).join(';')],
  ];
}

/** The parameters of "GetMap.aspx". */
function drawnImage(layer: ImageSource, content: Content, parameters: ImageParameters): RequestPair[] {
  const { xMin, yMin, xMax, yMax, width, height } = parameters;
  const { fields } = content;
  const sldBody = content.sldBody ?? parameters.sldBody;
  const always: RequestPair[] = [
    ['bbox', [xMin, yMin, xMax, yMax].join(',')],
    ['width', width],
    ['height', height],
    ['layers', content.layers],
  ];
  if (sldBody) always.push(['sld_body', sldBody]);
  else if (content.hasStyle) always.push(['sld', content.sld]);
  const optional: RequestPair[] = [
    ['styleOverrides', content.styleOverrides],
    ['attributeLinks', content.attributeLinks],
    ['query', content.query],
    ['viewInTime', fields.viewInTime],
    ['FOLDER_LOCATION', content.usesStagingFolder ? 'STAGING' : ''],
    ['inclusionGeoSource', fields.inclusionGeoSource],
    ['exclusionGeoSource', fields.exclusionGeoSource],
    ['inclusionGeometries', fields.inclusionGeometries],
    ['exclusionGeometries', fields.exclusionGeometries],
    ...(content.shown.length > 0
      ? recordPairs('showField', 'showValues', content.shown)
      : recordPairs('hideField', 'hideValues', content.hidden)),
  ];
  if (content.displayInfo) {
    optional.push(
      ['displayInfo', true],
      ['statsField', fields.statsField],
      ['statsGroupBy', fields.statsGroupBy],
      ['statsClasses', fields.statsClasses],
      ['tempCache', true],
    );
  }
  return [...always, ...[...optional, ...Object.entries(_checkRenderOptions(layer))].filter(isGiven)];
}

/** The parameters of "MXDATA/", for a layer with a single reference. */
function queriedImage(layer: ImageSource, content: Content, parameters: ImageParameters): RequestPair[] {
  const reference = content.references[0] as MXDataResourceReference;
  const { displayResults } = parameters;
  const processors = [...(parameters.recordProcessors ?? reference.attr('recordProcessors') ?? [])];
  if (displayResults && content.sld) processors.push({ type: 'SLDProcessor', params: { sld: content.sld } });
  const query = recordQuery(reference, content);
  const writers = layer.outputWriters;
  const renderWriter = displayResults ? renderWriterFor(reference, content, parameters) : undefined;
  const writer = renderWriter && writers ? [...writers, renderWriter] : (renderWriter ?? writers);
  const pairs: RequestPair[] = [
    ['recordProcessors', processors.length > 0 ? JSON.stringify(processors) : ''],
    ['viewInTime', content.fields.viewInTime],
    ['query', query ? JSON.stringify(query) : ''],
    ['fields', displayResults ? '' : parameters.fields],
    ['outputWriter', writer ? JSON.stringify(writer) : ''],
  ];
  return pairs.filter(isGiven);
}

function renderWriterFor(
  reference: ResourceReference,
  content: Content,
  parameters: ImageParameters,
): object {
  const { width, height, xMin, yMin, xMax, yMax } = parameters;
  const params: { [name: string]: unknown } = { width, height, bbox: [xMin, yMin, xMax, yMax] };
  if (content.displayInfo) {
    params.cache = true;
    // Without criteria there is nothing to count by.
    if (reference.criteria) params.stats = { type: 'count', criteria: String(reference.criteria).split(',') };
  }
  return { type: 'RenderStream', params };
}

/** The records to draw, by their place and by the values of a field. */
function recordQuery(reference: MXDataResourceReference, content: Content): object | undefined {
  const { inclusionGeometries, exclusionGeometries } = content.fields;
  const within = (operation: string, source: string | undefined, geometries: string) => {
    const area = source ? readSourceAddress(source) : geometries;
    return area ? [{ GEOMETRY: { [operation]: area } }] : [];
  };
  const parts: object[] = [
    ...within(reference.inclusionGeometryOperation, reference.inclusionGeometrySource, inclusionGeometries),
    ...within('$nintersects', reference.exclusionGeometrySource, exclusionGeometries),
  ];
  const [choices, operator] = content.shown.length > 0 ? [content.shown, '$in'] : [content.hidden, '$nin'];
  if (choices.length > 0) {
    parts.push(Object.fromEntries(choices.map(({ field, values }) => [field, { [operator]: values }])));
  }
  return parts.length > 1 ? { $and: parts } : parts[0];
}
