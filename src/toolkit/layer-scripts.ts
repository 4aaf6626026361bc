/** What scripts of the configuration do to layers and their files. */
import { inOperationGroup } from '../edits/operation-groups.ts';
import {
  errorMessage,
  type IConnection,
  listOf,
  type ServerResults,
} from '../foundation/connection/types.ts';
import {
  ApplicationObjectNames,
  appRegistry,
  registryOf,
} from '../foundation/registries/application-objects.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { OperationManager } from '../foundation/undo/operation-manager.ts';
import { getKnownFolderLocations } from '../foundation/util/aliases.ts';
import { callSafely } from '../foundation/util/call-safely.ts';
import { error as logError } from '../foundation/util/log.ts';
import { getName } from '../foundation/util/map-element.ts';
import { resolveFolderAliases } from '../foundation/util/texts.ts';
import type { IMapLayer } from '../map/object/map-layer.ts';
import type { QelMap } from '../map/object/types.ts';
import type { PropertyChange, ResourceReference } from '../resources/resource-reference.ts';
import { DEFAULT_FIELDS } from '../streaming/layer/field-list.ts';
import { SFLResourceReference } from '../streaming/reference/sfl-resource-reference.ts';
import { DrawType } from '../styles/symbolizers/draw-type.ts';

// Transformers from templates.

type NameMapping = { [templatePart: string]: string };

/**
 * Turns the callback style of getJson into a promise, so that requests can be awaited and run side
 * by side. What the connection hands to its error callback becomes the rejection, and the callers
 * decide whether it ends the work.
 */
const ask = (connection: IConnection, page: string, params: object): Promise<any> =>
  new Promise((resolve, reject) => connection.getJson(page, params as any, resolve, reject));

/** Copies the transformers of template folders into a folder of the user's. The last folder that has a file wins. */
export function CreateTransformersFromTemplates(
  map: QelMap,
  templateFolders: string[],
  destinationFolder: string,
  ...others: any[]
): void {
  // The subfolder may be left out although it stands before other arguments. A string in this
  // place is shifted off, so that the mapping then comes first: with (null, done) the subfolder is
  // "Transformers" and done is still taken as onSuccess.
  const subfolder: string = typeof others[0] === 'string' ? others.shift() : 'Transformers';
  const [mapping, onSuccess, onError]: [NameMapping | null, (() => void)?, ((message: string) => void)?] =
    others as any;
  // The caller gets control back before anything is copied; only the callbacks tell the outcome.
  createTransformers(map, templateFolders, destinationFolder, subfolder, mapping ?? null).then(
    () => callSafely(onSuccess),
    (failure) => {
      logError(failure);
      callSafely(onError, failure.message);
    },
  );
}

async function createTransformers(
  map: QelMap,
  templateFolders: string[],
  destinationFolder: string,
  subfolder: string,
  mapping: NameMapping | null,
): Promise<void> {
  const registry = registryOf(map);
  const connection: IConnection =
    Connections[registry?.getObjectByName(ApplicationObjectNames.CONNECTION_ID) ?? ''];
  // Folders, file names and mapped parts are all put in upper case, because the destination is
  // searched for in the new file name further down and that search minds case.
  const resolve = (folder: string) => resolveFolderAliases(folder, connection, registry).toUpperCase();
  const destination = resolve(destinationFolder);
  const transformerFolder = `${destination}.${subfolder}`;
  // A directory that is there already counts as success, which is known only from the text of the
  // message. Any other failure ends the work before a file is copied.
  await ask(connection, 'CreateDirectory.aspx', { directory: transformerFolder }).catch((failure) => {
    const message = errorMessage(failure);
    if (message.includes('already exists')) return;
    throw new Error(`Error creating the Transformers directory${message ? `: ${message}` : '.'}`);
  });

  // The resolved paths replace the entries of the caller's own array. The index of a folder stays
  // the same, which the lists below rely on.
  templateFolders.forEach((folder, i) => {
    templateFolders[i] = resolve(folder);
  });
  const parts = Object.keys(mapping ?? {});
  // With a mapping, only files whose names contain one of its parts are looked for: { Roads:
  // 'Streets' } gives "*Roads*.*". Without one, or with an empty one, every file matches.
  const patterns = parts.length ? parts.map((part) => `*${part}*.*`) : ['*.*'];
  const browse = async (folder: string, pattern: string): Promise<string[]> => {
    const params = { folder_name: folder, search_pattern: pattern, folder_location: 'staging' };
    // A folder that can't be browsed counts as empty, so that the others are still copied.
    const answer = await ask(connection, 'BrowsePath.aspx', params).catch(() => null);
    return listOf<{ name: string }>(answer?.Files?.File).map(({ name }) => name.toUpperCase());
  };
  // The answers may arrive in any order, but the lists keep the order of the folders, on which the
  // choice of the last one rests.
  const lists = await Promise.all(
    templateFolders.map((folder) => Promise.all(patterns.map((pattern) => browse(folder, pattern)))),
  );
  // Keyed by file name, so a file found by two patterns or in two folders is copied once, from the
  // last folder that has it.
  const folders = new Map<string, string>();
  lists.forEach((list, i) => {
    for (const name of list.flat()) folders.set(name, templateFolders[i]);
  });

  const aliases = Object.entries(getKnownFolderLocations(getName(map), true)).map(([alias, path]) => [
    `a_${alias}`,
    path,
  ]);
  const copies = [...folders].map(async ([name, folder]) => {
    // With the destination "A.B", "X__ROADS_1.XML" becomes "X_A.B_ROADS_1.XML", and a mapping of
    // Roads to Streets makes it "X_A.B_STREETS_1.XML". Only the first occurrence of each part is
    // replaced. The replacements are functions because a "$" in a plain string could be read as a
    // pattern.
    let transformer = name.replace('__', () => `_${destination}_`);
    for (const part of parts)
      transformer = transformer.replace(part.toUpperCase(), () => mapping![part].toUpperCase());
    const start = transformer.indexOf(destination);
    // The layer name is what stands between the destination and the next underscore. In
    // "X_A.B_STREETS_1.XML" the destination starts at 2 and is 3 long, so the rest from 6 is
    // "STREETS_1.XML" and the name "STREETS". Without the destination or a later underscore the
    // name is empty.
    const rest = start < 0 ? '' : transformer.slice(start + destination.length + 1);
    const file = `${folder}/${name}`;
    const destFile = `${transformerFolder}/${transformer}`;
    const params = {
      action: 'COPY',
      file,
      destFile,
      overwrite: false,
      a_LAYER_FOLDER: destination,
      a_LAYER_NAME: rest.slice(0, Math.max(0, rest.indexOf('_'))),
      ...Object.fromEntries(aliases),
    };
    await ask(connection, 'ManageFiles.ashx', params).catch((failure) => {
      throw new Error(`Error copying transformer from "${file}" to "${destFile}": ${errorMessage(failure)}`);
    });
  });
  // The copies run side by side. The first failure is the one reported, and copies already under
  // way aren't called back.
  await Promise.all(copies);
}

// Symbols of another layer's style.

interface LayerEntry {
  resourceReference: ResourceReference;
  [member: string]: any;
}

/** Draws the found records of a layer with the symbols of another one, as a single edit that can be undone. */
export function UpdateSymbolizers(
  results: ServerResults,
  layer: LayerEntry,
  base: ResourceReference,
  callback?: (outcome: { layer: LayerEntry; redrawn?: true }) => void,
): void {
  const rows = listOf(results?.Data?.Row);
  // With no rows the callback runs at once and without "redrawn", and no edit is begun.
  if (rows.length === 0) {
    callback?.({ layer });
    return;
  }
  const { resourceReference: reference } = layer;
  const resource = reference.getResource();
  // Overrides are fetched for the connection of the layer that is drawn, not for that of the base.
  // A symbolizer without getOverrides, or none at all, is passed on as it is.
  const symbolizerOf = (row: object) =>
    new Promise<any>((resolve) =>
      base.allocateSymbolizer(row, null, (symbolizer) => {
        if (typeof symbolizer?.getOverrides !== 'function') resolve(symbolizer);
        else symbolizer.getOverrides(reference.connectionId, () => resolve(symbolizer));
      }),
    );
  const update = async () => {
    // Both loads have to end before symbolizers are allocated and new records are made.
    await new Promise<void>((resolve) => base.getLdr(() => resolve()));
    await new Promise<void>((resolve) =>
      resource ? resource.loadResourceMetadata(() => resolve()) : resolve(),
    );
    // Everything is known before the edit begins, so that it is never left open.
    const symbolizers = await Promise.all(rows.map(symbolizerOf));
    const write = () => {
      rows.forEach((row, i) => {
        // Rows and symbolizers share their index. A row without a symbolizer, or a layer without a
        // resource, is passed over.
        const record = symbolizers[i] && resource?.getNewRecord();
        if (!record) return;
        record.val('_SESSIONID', row._SESSIONID);
        record.val('_RECSEQ', row._RECSEQ);
        // The new record has a key of its own, which the service doesn't know.
        for (const field of record.getCompositeKeyField()) {
          // A key field missing from the row is made up of its two numbers: session 12 and record
          // 3 give "12_3".
          record.val(field, row[field] ?? `${row._SESSIONID}_${row._RECSEQ}`);
        }
        // Cloned after the keys are set and before the draw type changes, so that both records
        // name the same object and the former one holds the old look. Fields absent from the row
        // are left alone.
        const former = record.clone();
        for (const field of ['DRAW_TYPE', '_SYMBOLOGY']) if (field in row) former.val(field, row[field]);
        record.val('DRAW_TYPE', DrawType.Image);
        reference.updateRecord(record, former, [symbolizers[i]]);
      });
    };
    // With a group already open no second one is begun, and that group is ended here even when the
    // writing throws.
    if (!OperationManager.getCurrentGroup()) inOperationGroup('insertUpdateSymbolizer', write);
    else {
      try {
        write();
      } finally {
        OperationManager.endOperationGroup();
      }
    }
  };
  // A failure is logged and the callback runs all the same, so that the caller isn't left waiting.
  update()
    .catch(logError)
    .then(() => callSafely(callback, { layer, redrawn: true as const }));
}

// Tooltips.

/** What the caller keeps between calls. */
interface TooltipLink {
  /**
   * The handle belongs to baseResourceReference, so the two have to change together.
   */
  tooltipCallback?: number | null;
  baseResourceReference?: ResourceReference | null;
  /**
   * When set, its first reference takes the changes in place of the one passed in. It is read anew
   * at each change.
   */
  layer?: IMapLayer | null;
}

/** Has a reference show the tooltip fields of the map's own layer of that resource, also when they change. */
export function setTooltipFieldFromBase(
  link: TooltipLink | null | undefined,
  reference: ResourceReference | null | undefined,
  resourceName?: string | null,
): void {
  const state = link ?? {};
  // The old callback has to go before the base is replaced, since only the old base knows the
  // handle. A call without a reference therefore just ends the link.
  if (state.tooltipCallback != null) {
    state.baseResourceReference?.removeCallback('onPropertyChange', state.tooltipCallback);
    state.tooltipCallback = null;
  }
  if (!reference) return;
  const base = baseReferenceOf(resourceName || reference.resourceName);
  state.baseResourceReference = base;
  if (!base) return;
  state.tooltipCallback = base.addCallback('onPropertyChange', ({ property, sender }: PropertyChange) => {
    if (property !== 'tooltipFields') return;
    const [target] = state.layer ? state.layer.getResourceReferences() : [reference];
    // The fields are copied in any case, but the layer is refreshed only when it has to ask for
    // more of them.
    if (!target || !copyTooltipFields(sender, target) || !state.layer) return;
    if (target instanceof SFLResourceReference) target.clearCache();
    state.layer.refresh();
  });
  copyTooltipFields(base, reference);
}

/**
 * Looks at the first reference of each layer only, and leaves out label layers and those marked as
 * not serialized. Names are compared without regard to case.
 */
function baseReferenceOf(resourceName: string): ResourceReference | null {
  const layers = appRegistry()?.getObjectByName(ApplicationObjectNames.MAP)?.qelLayers ?? [];
  const matches = layers
    .filter(({ isSerialized, id }) => isSerialized !== false && !/_label$/i.test(id))
    .flatMap((layer) => layer.getResourceReferences().slice(0, 1))
    .filter((first) => first.getDataResourceName().toUpperCase() === resourceName.toUpperCase());
  // The first match that has fields is preferred; if none has, the last match is taken.
  return matches.find(({ fields }) => fields) ?? matches.at(-1) ?? null;
}

/** Answers whether the target has to ask for more fields. */
function copyTooltipFields(base: ResourceReference, target: ResourceReference): boolean {
  const namesIn = (list: unknown) => (typeof list === 'string' ? list.split(',').filter(Boolean) : []);
  const tooltipFields = base.attr('tooltipFields');
  if (!tooltipFields) return false;
  target.attr('tooltipFields', tooltipFields);
  const fields = new Set(namesIn(target.attr('fields') || DEFAULT_FIELDS));
  const before = fields.size;
  const calculated = base.attr('tooltipCalcFields');
  const isCalculated = (name: string) => Boolean(calculated && Object.hasOwn(calculated, name));
  const names = namesIn(tooltipFields);
  // A calculated field can't be asked for by name, so all fields of the base are added instead.
  // With the target's "ID,NAME", the tooltip "NAME,SIZE" where SIZE is calculated, and the base's
  // "ID,AREA", the result is "ID,NAME,AREA" and the answer is true.
  if (names.some(isCalculated)) {
    for (const name of namesIn(base.attr('fields'))) fields.add(name);
    target.attr('tooltipCalcFields', calculated);
  }
  for (const name of names) if (!isCalculated(name)) fields.add(name);
  // Settled before the default fields join, so that these alone don't cause a refresh.
  const needsMore = fields.size > before;
  for (const name of namesIn(target.defaultFields)) fields.add(name);
  target.attr('fields', [...fields].join(','));
  return needsMore;
}
