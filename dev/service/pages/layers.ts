/*
 * Describes the layers of a world to clients, and creates and deletes them. Descriptions are built
 * from the database's resources or, for imagery, from a fixed form without fields. A new layer
 * takes the opposite way: its XML definition is read into fields and properties, which become a
 * table. The pages that change something work on the world's own database, while browsing uses the
 * ordinary one. Names are compared in normalized form when layers are looked up or checked for
 * existence.
 */
import { type Field, type Resource, STANDARD_FIELDS } from '../county/resource.ts';
import { normalName } from '../database.ts';
import { IMAGERY } from '../drawing/base-map.ts';
import { Failure } from '../failure.ts';
import { schemaEntry } from '../records.ts';
import { jsonAnswer, oneOrList, type Page, success } from '../request.ts';
import { elementsOf, readXml, textOf, type XmlElement } from '../xml.ts';

/** How records are put into buckets for clients that draw them themselves. */
export const BUCKETS = { queryLevel: 14, coarseLevel: 10, minSize: 100 };

/** Layers whose buckets are published as files. */
const PUBLISHED = /\.Base\/Buildings$/;

/** The description of a layer, as clients read it before they use one. */
const describe = (resource: Resource) => ({
  Name: resource.name,
  Description: resource.description,
  Type: 'STREAMING',
  GeometryType: resource.geometryType,
  Permissions: resource.permissions,
  QueryLevel: String(BUCKETS.queryLevel),
  DataBoundsMinZoom: String(BUCKETS.coarseLevel),
  MinBucketSize: String(BUCKETS.minSize),
  ...(PUBLISHED.test(resource.name) ? { Pmx: 'true' } : {}),
  Schema: {
    ElementType: {
      KeyFields: resource.keyFields,
      // Everything in the county belongs to a parcel.
      ...(resource.fields.some(({ name }) => name === 'APN') ? { IndexedFields: 'APN' } : {}),
      AttributeType: [...resource.fields, ...STANDARD_FIELDS].map(schemaEntry),
    },
  },
  CustomProperties: { Identifiable: resource.geometryType === 'NONE' ? 'false' : 'true' },
});

/**
 * Has the same form as the description of a stored layer, so clients can read both alike. The
 * empty list of fields and "Identifiable" set to false say that there are no records to ask for.
 */
const describeImagery = (name: string) => ({
  Name: name,
  Description: 'Imagery',
  Type: 'TILE',
  GeometryType: 'NONE',
  Permissions: 'R',
  Schema: { ElementType: { KeyFields: '', AttributeType: [] } },
  CustomProperties: { Identifiable: 'false' },
});

/** Layers that don't exist are left out; without any there is no `Layer`. */
export const browseLayers: Page = async (request) => {
  const database = await request.world.database();
  const found = request
    .need('layers')
    .split(',')
    .flatMap((name): unknown[] => {
      // Imagery is looked up first because it has no table in the database. Its description
      // carries the name just as the client wrote it.
      const wanted = normalName(request.path(name));
      if (IMAGERY.has(wanted)) return [describeImagery(name)];
      return database
        .resources()
        .filter((resource) => normalName(resource.name) === wanted)
        .map(describe);
    });
  // A single layer is passed through the same helper as several, so one found layer and a list of
  // them can take different forms in the answer.
  return jsonAnswer({ Layers: { ...(found.length ? { Layer: oneOrList(found) } : {}) } });
};

/**
 * The types a definition may ask for. A field with any other type becomes a string instead of
 * failing the definition.
 */
const FIELD_TYPES: Field['type'][] = ['string', 'int', 'double', 'bool', 'date', 'datetime', 'wkt', 'json'];

function readField(element: XmlElement): Field {
  const child = (name: string) => textOf(elementsOf(element, name)[0]).trim();
  // A property may be an attribute or a child element. The attribute wins, even an empty one,
  // because only a missing attribute leads on to the child.
  const value = (name: string) => element.attributes[name] ?? child(name);
  // The type is first sought in an element within "Datatype", or directly below the field if there
  // is none. When that gives no text, the field's own attribute or child is used.
  const type = (
    textOf(elementsOf(elementsOf(element, 'Datatype')[0] ?? element, 'type')[0]) || value('type')
  ).trim();
  const known = FIELD_TYPES.find((name) => name === type.toLowerCase()) ?? 'string';
  const name = value('name').trim().toUpperCase();
  // Names are put in capitals before the check, so "site_addr" passes as "SITE_ADDR". "2ND_OWNER"
  // is refused for its leading digit, and quotes or spaces can't get into a column's name.
  if (!/^[A-Z_][A-Z0-9_]*$/.test(name)) throw new Failure(`"${name}" can't be the name of a field`);
  // An empty label falls back to the name. A length that is missing, zero or no number becomes
  // undefined.
  return { name, type: known, label: value('label') || name, length: Number(value('length')) || undefined };
}

/** Elements of that name anywhere below. */
function inside(element: XmlElement, name: string): XmlElement[] {
  // The search stops at a match and doesn't look for further ones within it. Results keep the
  // order of the document.
  return elementsOf(element).flatMap((child) => (child.name === name ? [child] : inside(child, name)));
}

/** Makes an empty layer from its definition, a layer description in XML. */
export const createLayer: Page = async (request) => {
  const folder = request.path(request.need('folder'));
  const name = `${folder}/${request.need('layer')}`;
  const database = await request.world.ownDatabase();
  const exists = database.resources().some((resource) => normalName(resource.name) === normalName(name));
  // Only the word "true", in any case of letters, allows an existing layer to be replaced. Its
  // records go with it, as the new one starts empty.
  if (exists && request.get('overwrite')?.toLowerCase() !== 'true')
    throw new Failure('the layer already exists');
  let definition: XmlElement;
  try {
    definition = readXml(request.need('definition'));
  } catch (error) {
    throw new Failure(`The layer definition is not understood: ${(error as Error).message}`);
  }
  // Takes the first element of that name at any depth, so it doesn't matter how the definition is
  // wrapped.
  const text = (element: string) => textOf(inside(definition, element)[0]).trim();
  // A description read from this service lists the standard fields too. Leaving them out here
  // means such a description can serve as a definition without naming them twice.
  const standard = new Set(STANDARD_FIELDS.map((field) => field.name));
  const fields = inside(definition, 'AttributeType').map(readField);
  const type = text('GeometryType').toUpperCase();
  // The old table is dropped only after the definition and all field names have been read. An
  // error in them therefore leaves the existing layer as it was.
  if (exists) database.dropTable(name);
  // An unknown or missing geometry type becomes "ANY", a missing key becomes "_QEL_ID", and a
  // missing description becomes the last part of the name.
  database.addTable({
    name,
    description: text('Description') || name.slice(name.lastIndexOf('/') + 1),
    geometryType: (['NONE', 'POINT', 'LINE', 'POLYGON'] as const).find((known) => known === type) ?? 'ANY',
    keyFields: text('KeyFields') || '_QEL_ID',
    permissions: 'RWS',
    fields: fields.filter((field) => !standard.has(field.name)),
  });
  return success({ Success: { message: `The layer ${name} has been created` } });
};

export const manageLayers: Page = async (request) => {
  const action = request.need('action').toUpperCase();
  // The action is compared in capitals, so "delete" works as well. Others are refused before the
  // database is touched.
  if (action !== 'DELETE') throw new Failure(`The action "${action}" is not offered`);
  const name = `${request.path(request.need('folder'))}/${request.need('layer')}`;
  const database = await request.world.ownDatabase();
  // Dropping reports whether there was such a table, so no separate check is needed beforehand.
  if (!database.dropTable(name)) throw new Failure(`The layer "${name}" does not exist`);
  return success({ Success: { message: `The layer ${name} has been deleted` } });
};
