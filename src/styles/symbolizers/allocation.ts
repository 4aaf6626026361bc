import { errorMessage, isOwnRefusal } from '../../foundation/connection/types.ts';
import { tellCompositionSlip } from '../../foundation/registries/composition-slip.ts';
import { error } from '../../foundation/util/log.ts';
import { Record } from '../../records/record.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import { getLdr as requestStyleRules, type StyleRules } from '../style-rules.ts';
import { Constants, serializeStyleOverrides } from '../symbology-texts.ts';
import { Symbolizer, symbolizerClass } from './symbolizer.ts';

export { getLegendModel } from '../layers/legend.ts';
export { getSld, setSld } from '../layers/style-documents.ts';

/** Style rules with the one symbolizer that serves every record, where the rules read no fields. */
interface ReferenceRules extends StyleRules {
  symbolizer?: any;
  /** The class of the symbolizers that these rules make. */
  symbolizerClass?: new (properties: {
    [name: string]: any;
  }) => any;
}

/** A request that waits for the style rules. */
interface WaitingRequest {
  record: any;
  overrides: any;
  delivery?: (symbolizer?: any) => void;
}

/** The reference's style, and what changes when the style is replaced or updated. */
function styleOf(reference: ResourceReference): { style: any; state: unknown } {
  const style = reference.attr('style');
  if (style) return { style, state: style.id ?? style };
  const layerName = String(reference.resourceName).split('/').pop();
  const path = `$(FULL_PATH)Styles/${layerName}/Default.sld.xml`;
  return { style: path, state: path };
}

/** Loads the rules of the reference's style. When the style changes meanwhile, those of the new one are loaded. */
function loadRules(reference: ResourceReference, done: (rules?: ReferenceRules) => void): void {
  const { style, state } = styleOf(reference);
  const isOutdated = () => styleOf(reference).state !== state;
  requestStyleRules(
    reference.connectionId,
    reference.connectionUrl,
    style,
    (rules) => {
      if (isOutdated()) {
        loadRules(reference, done);
        return;
      }
      reference._ldr = rules;
      done(rules);
    },
    (failure) => {
      if (isOutdated()) {
        loadRules(reference, done);
        return;
      }
      if (isOwnRefusal(failure)) {
        const path = style.getStyleValue?.() ?? style;
        tellCompositionSlip(
          `The style "${path}" can not be had: ${errorMessage(failure)}.`,
          `The records of ${reference.resourceName} are not drawn.`,
        );
      }
      done();
    },
  );
}

/** Gives the style rules when they are known. A callback gets them in any case, or nothing when they can't be had. */
export function getLdr(
  reference: ResourceReference,
  callback?: (rules?: ReferenceRules) => void,
): ReferenceRules | null {
  const rules: ReferenceRules | null = reference._ldr;
  if (!rules) {
    loadRules(reference, (loaded) => callback?.(loaded));
    return null;
  }
  if (!callback) return rules;
  callback(rules);
  return null;
}

/**
 * Calls back with the symbolizer that draws the record, or with nothing when there is none: within the call once the
 * style rules are known. Overrides are one map of changes or a list of them.
 */
export function allocateSymbolizer(
  reference: ResourceReference,
  record: any,
  overrides?: any,
  delivery?: (symbolizer?: any) => void,
): void {
  const request: WaitingRequest = { record, overrides, delivery };
  const rules: ReferenceRules | null = reference._ldr;
  if (rules) {
    delivery?.(symbolizerFor(reference, rules, request));
    return;
  }
  if (reference._ldrRetrievedCallbacks) {
    if (delivery) reference._ldrRetrievedCallbacks.push(request);
    return;
  }
  reference._ldrRetrievedCallbacks = [request];
  loadRules(reference, (loaded) => {
    const waiting: WaitingRequest[] = reference._ldrRetrievedCallbacks ?? [];
    reference._ldrRetrievedCallbacks = null;
    for (const each of waiting) {
      try {
        each.delivery?.(loaded && symbolizerFor(reference, loaded, each));
      } catch (failure) {
        error(failure);
      }
    }
  });
}

function symbolizerFor(reference: ResourceReference, rules: ReferenceRules, request: WaitingRequest): any {
  const { record, overrides } = request;
  if (rules.Type === 'HEATPOINT') reference.heatmap = true;
  try {
    const isShared = rules.Fields.length === 0;
    let symbolizer = rules.symbolizer;
    if (!symbolizer) {
      // What all records share is made without the overrides of this one.
      symbolizer = makeSymbolizer(rules, record, isShared ? null : overrides);
      if (isShared) rules.symbolizer = symbolizer;
    }
    const changes = overrides ? [overrides].flat() : [];
    if (!symbolizer || changes.length === 0) return symbolizer;
    const own = isShared ? symbolizer.getClone() : symbolizer;
    for (const change of changes) applyOverride(own, change);
    return own;
  } catch (failure) {
    error(failure);
    return undefined;
  }
}

function applyOverride(symbolizer: any, override: any): void {
  if (override.renderingProperty) {
    Object.assign(symbolizer.renderingProperty, override.renderingProperty);
  } else if (symbolizer.overrides) {
    for (const [id, attributes] of Object.entries(override)) {
      symbolizer.overrides[id] = Object.assign({}, attributes);
    }
  }
}

/** Attributes by the id of a shape inside an SVG symbol: the form of overrides that the rules themselves take. */
function shapeOverridesIn(overrides: any): any {
  const isShapes = overrides && !Array.isArray(overrides) && !overrides.renderingProperty;
  return isShapes ? overrides : undefined;
}

function makeSymbolizer(rules: ReferenceRules, record: any, overrides: any): any {
  const row =
    record instanceof Record
      ? Object.fromEntries(rules.Fields.map((name) => [name, record.val(name)]))
      : (record ?? {});
  const shapeOverrides = shapeOverridesIn(overrides);
  const value = rules.allocateSymbolizer(row, shapeOverrides);
  if (!value) return undefined;
  if (rules.Type !== 'CAD') return symbolizerOf(rules, value);
  const changes = shapeOverrides ? serializeStyleOverrides(shapeOverrides) : '';
  const text = changes ? `${value}${Constants.OVERRIDE_DELIMETER}${changes}` : value;
  return Symbolizer.getSymbolizers(text)?.[0];
}

function classNameFor({ Type, Fields }: StyleRules): string {
  if (Type === 'POINT') return 'ImageSymbolizer';
  if (Type !== 'ANNOTATION') return 'BasicSymbolizer';
  return Fields.length === 1 && Fields[0] === 'GEOMETRY' ? 'MeasurementSymbolizer' : 'LabelSymbolizer';
}

function symbolizerOf(rules: ReferenceRules, ruledProperties: { [name: string]: any }): any {
  const properties = drawingProperties(ruledProperties);
  rules.symbolizerClass ??= symbolizerClass(classNameFor(rules));
  const symbolizer = new rules.symbolizerClass!(properties);
  for (const name of Object.keys(properties)) {
    const value = properties[name];
    if (typeof value === 'string') symbolizer._convertStringToRenderingProperty([name, value]);
  }
  return symbolizer;
}

const COLOURS = ['FILL_COLOR', 'STROKE_COLOR'];

/** A copy of a rule's properties in the forms that drawing expects: the rule may give the same ones again. */
function drawingProperties(ruledProperties: { [name: string]: any }): { [name: string]: any } {
  const properties = { ...ruledProperties };
  if (typeof properties.IMAGE === 'string' && /svgrasterizer\.aspx\?/i.test(properties.IMAGE)) {
    properties.IMAGE = /[?&]url=([^&]*)/i.exec(properties.IMAGE)?.[1] ?? properties.IMAGE;
  }
  // The opacity goes to the first of the two colours that has no alpha of its own.
  const given = fractionOf(properties.OPACITY);
  let opacity = given;
  for (const name of COLOURS) {
    const colour = properties[name];
    if (typeof colour !== 'string' || colour === '' || colour.length >= 8) continue;
    const alpha = opacity === undefined ? 'ff' : hexByte(opacity * 255);
    properties[name] = `#${alpha}${colour.startsWith('#') ? colour.slice(1) : colour}`;
    opacity = undefined;
  }
  // What is left applies to an image, whose opacity is told in percent.
  if (opacity !== undefined) properties.OPACITY = Math.round(opacity * 100);
  else if (given !== undefined) delete properties.OPACITY;
  return properties;
}

function hexByte(value: number): string {
  return Math.round(value).toString(16).padStart(2, '0');
}

/** An opacity from 0 to 1; numbers above 1 are percentages. */
function fractionOf(opacity: unknown): number | undefined {
  if (opacity == null || opacity === '' || !Number.isFinite(Number(opacity))) return undefined;
  return Number(opacity) > 1 ? Number(opacity) / 100 : Number(opacity);
}

/**
 * Stores an edited record with its symbology. Only a style that reads its symbology from the records keeps it, in the
 * field that the style names.
 */
export function addRecord(
  reference: ResourceReference,
  record: Record,
  symbolizers?: any[] | null,
  saveState?: boolean,
): void {
  const { field, kept } = symbologyOf(reference, symbolizers);
  reference.getResource()?.addRecord(record, field, kept, saveState);
}

/** Changes a record with its symbology; `former` is the record as it was. */
export function updateRecord(
  reference: ResourceReference,
  record: Record,
  former: Record,
  symbolizers?: any[] | null,
): void {
  const { field, kept } = symbologyOf(reference, symbolizers);
  const before = Symbolizer.getSymbolizers(record.val(field));
  // Somebody else may have changed the looks meanwhile.
  const isSame = kept && before && looksOf(kept) === looksOf(before);
  reference.getResource()?.updateRecord(record, former, field, isSame ? undefined : kept);
}

/** As text. About what a shape could be turned says nothing until it is. */
function looksOf(symbolizers: Symbolizer[]): string {
  const copies = symbolizers.map((symbolizer) => symbolizer.getClone());
  for (const { renderingProperty } of copies) {
    if (renderingProperty.EDIT_ANGLE == null) delete renderingProperty.EDIT_ORIGIN;
  }
  return Symbolizer.serialize(copies);
}

function symbologyOf(reference: ResourceReference, symbolizers?: any[] | null) {
  const rules: ReferenceRules | null = reference._ldr;
  const readsSymbology = rules?.Type === 'CAD';
  return {
    field: rules && symbolizers && readsSymbology ? rules.Fields[0] : Constants.SYMBOLOGY_FIELD,
    kept: rules && !readsSymbology ? undefined : symbolizers,
  };
}
