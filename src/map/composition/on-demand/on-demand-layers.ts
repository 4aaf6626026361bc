/*
 * Provides a reference to a layer by name, creating the layer on the data service from a
 * configured template when it has to. `GetOnDemandLayer` gathers all it knows into an `Order` and
 * starts two things side by side: loading the layer's metadata and getting the templates. When
 * both are done, `provide` uses the existing layer or has `create` and `finish` make one; without
 * any templates only an existing layer will do. Each path ends in the order's `success` or `fail`.
 */
import { type IConnection, serviceErrorOf } from '../../../foundation/connection/types.ts';
import { ApplicationObjectNames, registryOf } from '../../../foundation/registries/application-objects.ts';
import { Connections } from '../../../foundation/registries/connections.ts';
import { countDown } from '../../../foundation/util/count-down.ts';
import { fieldReplace } from '../../../foundation/util/texts.ts';
import { encodeXmlValue } from '../../../foundation/util/xml.ts';
import { layerNameOf } from '../../../records/resource-names.ts';
import type { LayerMetadata } from '../../../resources/metadata.ts';
import { ResourceReference } from '../../../resources/resource-reference.ts';
import type { QelMap } from '../../object/types.ts';
import { subclassNamed } from '../configured-class.ts';
import { CreateLayer } from '../layer-tools.ts';
import {
  GetOnDemandLayers,
  type KnownFolders,
  type LayerTemplate,
  type LayerTemplates,
  templatesRead,
} from './on-demand-templates.ts';

const NO_TEMPLATES = 'No On-Demand Layer configuration files can be found.';

/**
 * `template` is undefined when none has that name or no templates were found. `isNew` is given
 * only after a creation request, and is false there if the layer turned out to exist.
 */
type Success = (reference: ResourceReference, template?: LayerTemplate, isNew?: boolean) => void;
type Failure = (message: string) => void;

interface Order {
  /** With the aliases of the known folders filled in; those of the session are the resource's business. */
  resourceName: string;
  /**
   * The part of `resourceName` before its last slash: `Wrenford.ida` for `Wrenford.ida/Trees`.
   */
  folder: string;
  templateName: string;
  description?: string;
  overwrite: boolean;
  map: QelMap;
  connectionId: string;
  connection: IConnection;
  knownFolders: KnownFolders | null | undefined;
  success?: Success;
  fail: Failure;
}

/**
 * Makes sure that a layer exists on the data service, creating it from its template if need be, and calls back with a
 * reference to it whose metadata is loaded. The description and the overwrite flag may be left out:
 * `GetOnDemandLayer(layerName, templateName, map, description, overwrite, success, error)`.
 */
export function GetOnDemandLayer(
  layerName: string,
  templateName: string,
  map: QelMap,
  ...others: unknown[]
): void {
  const { description, overwrite, success, error } = readOptions(others);
  const fail: Failure = (message) => error?.(message);
  if (!layerName || !map) {
    fail('Missing required parameters');
    return;
  }
  const registry = registryOf(map);
  const knownFolders = registry?.getObjectByName(ApplicationObjectNames.KNOWN_FOLDER_LOCATIONS);
  const connectionId = registry?.getObjectByName(ApplicationObjectNames.CONNECTION_ID) ?? '';
  const resourceName = String(fieldReplace(layerName, knownFolders) ?? layerName);
  // Without a slash `lastIndexOf` gives -1, and `slice(0, -1)` would take `Tree` out of `Trees`
  // for a folder; the lower bound of 0 makes it empty instead.
  const folder = resourceName.slice(0, Math.max(0, resourceName.lastIndexOf('/')));
  const connection: IConnection = Connections[connectionId];
  const order: Order = {
    resourceName,
    folder,
    templateName,
    description,
    overwrite,
    map,
    connectionId,
    connection,
    knownFolders,
    fail,
    success,
  };
  // Most layers are there already, and then nothing else has to be known: that is asked while the templates come.
  let templates = templatesRead();
  // Exactly two calls are due, one for the metadata and one for the templates, in whichever order
  // they come. `templates` is read only then, so it must be assigned before the second call.
  const goOn = countDown(2, () => {
    if (templates) provide(order, templates);
    else provideWithoutTemplates(order);
  });
  // A layer that is to be overwritten is created anyway, so its present metadata is not asked for
  // and this half counts as done.
  if (overwrite) goOn();
  else loadMetadata(referenceOnMap(order) ?? newReference(order), goOn);
  // Templates are kept for one folder, noted in capitals under `MapFolder`. A layer in another
  // folder needs them read again: `Wrenford.ida` matches `WRENFORD.IDA`, `Wrenford.Public` does
  // not.
  if (templates?.MapFolder && templates.MapFolder === folder.toUpperCase()) {
    goOn();
    return;
  }
  GetOnDemandLayers(map, connection, knownFolders, (found) => {
    templates = found;
    goOn();
  });
}

/** An option that is left out is either not there at all or has no value. */
function readOptions(options: unknown[]) {
  const rest = [...options];
  // A missing value in first place counts as the description only if all four options are there.
  // In `(undefined, false, success, error)` it is one; in `(undefined, success, error)` it is
  // taken for the overwrite flag.
  const hasDescription = typeof rest[0] === 'string' || (rest[0] == null && rest.length > 3);
  const description = hasDescription ? rest.shift() : undefined;
  // A function in this place means that the flag was left out, and it must stay in `rest` as the
  // success callback. Any flag other than `true` itself means no overwriting.
  const overwrite = typeof rest[0] === 'function' ? false : rest.shift() === true;
  const [success, error] = rest;
  return {
    description: typeof description === 'string' ? description : undefined,
    overwrite,
    success: typeof success === 'function' ? (success as Success) : undefined,
    error: typeof error === 'function' ? (error as Failure) : undefined,
  };
}

/**
 * A layer that is on the map already keeps its own reference, so a title set later shows on that
 * same object.
 */
function referenceOnMap({ map, resourceName }: Order): ResourceReference | undefined {
  return map.getByKey('resourceName', resourceName)?.resourceReference as ResourceReference | undefined;
}

function newReference(order: Order): ResourceReference {
  return new ResourceReference(order.resourceName, order.connectionId);
}

/**
 * A reference without a resource is treated like a layer that could not be loaded: the callback
 * gets null.
 */
function loadMetadata(
  reference: ResourceReference,
  callback: (metadata: LayerMetadata | null) => void,
): void {
  const resource = reference.getResource();
  if (resource) resource.loadResourceMetadata(callback);
  else callback(null);
}

/** The layer must be there already. */
function provideExisting(order: Order, reference: ResourceReference, messageIfMissing: string): void {
  loadMetadata(reference, (metadata) => {
    if (!metadata) {
      order.fail(messageIfMissing);
      return;
    }
    // The caller's description wins over the one on the service, but only for this reference;
    // nothing is written back.
    reference.title = order.description || (metadata.Description ?? null);
    order.success?.(reference);
  });
}

function provideWithoutTemplates(order: Order): void {
  if (order.overwrite) order.fail(NO_TEMPLATES);
  else provideExisting(order, referenceOnMap(order) ?? newReference(order), NO_TEMPLATES);
}

function provide(order: Order, templates: LayerTemplates): void {
  const { templateName, description } = order;
  // `MapFolder` shares the object with the templates but holds the folder's name, so it must not
  // pass for a template.
  const template = templateName === 'MapFolder' ? undefined : templates[templateName];
  const className = template?.Class;
  const ReferenceClass = className ? subclassNamed(className, ResourceReference) : ResourceReference;
  let reference = referenceOnMap(order);
  // The class is needed only to make a reference, so a bad class name does no harm to a layer that
  // is on the map.
  if (!reference && !ReferenceClass) {
    order.fail(`Template '${templateName}' has invalid class name '${className}'.`);
    return;
  }
  reference ??= new ReferenceClass!(order.resourceName, order.connectionId);

  // Metadata that the first step loaded is found here even if the reference is a new one, as both
  // lead to the same resource. Having it means that the layer exists.
  const metadata = reference.getResource()?.getMetadata();
  const missingTemplate = `There is no available template called '${templateName}'`;
  if (metadata && !order.overwrite) {
    // Unlike `provideExisting`, this keeps a title that the reference already has.
    reference.title ||= description || (metadata.Description ?? null);
    order.success?.(reference, template);
  } else if (template) create(order, reference, template);
  else if (order.overwrite) order.fail(missingTemplate);
  else provideExisting(order, reference, missingTemplate);
}

function create(order: Order, reference: ResourceReference, template: LayerTemplate): void {
  const { connection, folder, resourceName, knownFolders, description, overwrite } = order;
  const layer = layerNameOf(resourceName);
  // The message is joined on without a space, so one that is to stand apart has to bring its own.
  const failCreation = (message?: string | null) =>
    order.fail(`Error creating layer "${folder}/${layer}".${message ?? ''}`);

  const createFrom = (definition: unknown) => {
    const params = {
      definition: describedAs(String(definition), description),
      includeGeometryFields: template.includeGeometryFields,
      folder,
      layer,
      includeDataConnUri: String(template.includeDataConnUri).trim().toLowerCase() === 'true',
      ...(overwrite && { overwrite: 'true' }),
    };
    CreateLayer(connection, params, (existed) => finish(order, reference, template, !existed), failCreation);
  };
  if (!template.Definition) {
    failCreation();
    return;
  }
  connection.getFile(
    { FILE: fieldReplace(template.Definition, knownFolders), outputFormat: 'string' },
    createFrom,
    (failure) => failCreation(serviceErrorOf(failure)?.message),
  );
}

function describedAs(definition: string, description: string | undefined): string {
  if (!description) return definition;
  // The replacement is a function because a string would have its `$&` expanded to the matched
  // text. The pattern does not cross line breaks, so a description spread over several lines stays
  // as it is.
  return definition.replace(
    /<Description>.*<\/Description>/,
    () => `<Description>${encodeXmlValue(description)}</Description>`,
  );
}

/** A new layer stays in the staging folder until the data service publishes it. */
function finish(order: Order, reference: ResourceReference, template: LayerTemplate, isNew: boolean): void {
  const resource = reference.getResource();
  // A layer that existed before leaves the flag untouched.
  if (resource && isNew) resource.useStagingFolder = true;
  loadMetadata(reference, (metadata) => {
    if (!metadata) {
      order.fail("Cannot load the On-Demand layer's metadata");
      return;
    }
    // The title is what the service holds now, which includes a description that `describedAs` put
    // into the definition.
    reference.title = metadata.Description ?? null;
    order.success?.(reference, template, isNew);
  });
}
