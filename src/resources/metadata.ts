import { listOf, type ServerAttribute, type ServerElementType } from '../foundation/connection/types.ts';
import { DEFAULT_KEYFIELD } from '../records/key-fields.ts';

/** Kinds of geometry, combined as bits. */
export const GeometryType = {
  NONE: 0,
  POINT: 1,
  LINESTRING: 2,
  POLYGON: 4,
  ANY_SINGLE: 7,
  HYBRID: 8,
  ANY: 15,
} as const;

/** Ways in which the data service can deliver a resource, combined as bits. */
export const ResourceType = { TILE: 1, WMS: 2, ANIMATED: 4, STREAMING: 8, ANY: 15, UNKNOWN: 16 } as const;

/** The classes, by name, with which a resource is put on the map. */
interface LayerClasses {
  Layer: string;
  Resource: string;
}

export interface CustomProperties {
  Identifiable?: unknown;
  /** For a layer that shows tooltips. */
  Hot?: LayerClasses;
  /** For a layer that doesn't. */
  Cold?: LayerClasses;
  [name: string]: any;
}

/** What the data service says about a layer. */
export interface LayerMetadata {
  Schema?: { ElementType?: ServerElementType };
  GeometryType?: string;
  Type?: string;
  /** Letters: "W" may write, "S" may share. */
  Permissions?: string;
  CustomProperties?: CustomProperties;
  RecordProcessor?: any;
  Description?: string;
  [member: string]: any;
}

/** The member of that name, in any case; an inherited name is none. */
function memberOf<Table extends object>(table: Table, name: unknown): Table[keyof Table] | undefined {
  const key = String(name ?? '').toUpperCase();
  return Object.hasOwn(table, key) ? table[key as keyof Table] : undefined;
}

export function geometryTypeOf(metadata: LayerMetadata | null): number {
  const name = metadata?.GeometryType;
  if (String(name).toUpperCase() === 'LINE') return GeometryType.LINESTRING;
  return memberOf(GeometryType, name) ?? GeometryType.NONE;
}

export function serverTypeOf(metadata: LayerMetadata | null): number {
  return memberOf(ResourceType, metadata?.Type) ?? ResourceType.UNKNOWN;
}

export function keyFieldsOf(metadata: LayerMetadata): string[] | null {
  const elementType = metadata.Schema?.ElementType;
  if (!elementType) return null;
  return elementType.KeyFields ? elementType.KeyFields.split(',') : [DEFAULT_KEYFIELD];
}

export function attributesOf(metadata: LayerMetadata | null): ServerAttribute[] {
  return listOf(metadata?.Schema?.ElementType?.AttributeType);
}

/** A drawable layer without classes of its own is streamed while it shows tooltips, and else drawn by the service. */
export function addLayerClasses(metadata: LayerMetadata): void {
  if (geometryTypeOf(metadata) === GeometryType.NONE) return;
  const given = metadata.CustomProperties;
  const properties: CustomProperties = given && typeof given === 'object' ? given : {};
  if (properties.Hot || properties.Cold) return;
  properties.Hot = { Layer: 'Qel.Layer.StreamingFeatureLayer', Resource: 'Qel.Layer.SFLResourceReference' };
  properties.Cold = { Layer: 'Qel.Layer.WmsLayer', Resource: 'Qel.Layer.ResourceReference' };
  metadata.CustomProperties = properties;
}

/** How the records of a layer that is a view on another resource find their originals. */
export interface AttributeLink {
  toResource: string;
  /** Fields of the view, and in the same order those of the original. */
  fields: string[];
  originalFields: string[];
}

/** The first attribute linker that starts at a key field. */
export function baseLinkOf(metadata: LayerMetadata | null, keyFields: string[] | null): AttributeLink | null {
  for (const { Type, Params } of listOf(metadata?.RecordProcessor)) {
    if (String(Type).toLowerCase() !== 'attributelinker' || !Params?.ToResource) continue;
    const fields = String(Params.Pk ?? '').split(',');
    if (!fields.some((field) => keyFields?.includes(field))) continue;
    return { toResource: Params.ToResource, fields, originalFields: String(Params.Fk ?? '').split(',') };
  }
  return null;
}
