import type { ServerJSON } from '../foundation/connection/types.ts';
import { resolveName } from '../foundation/names/names.ts';
import { error } from '../foundation/util/log.ts';
import type { RecordSet } from '../records/record-set.ts';
import type { ViewRequest } from './types.ts';

const PROCESSORS = 'Qel.Core.Kelvra.RecordProcessors';
const WHOLE_GEOMETRY = 3;

/** The processors of a layer. A list that holds the real list in its first place occurs too. */
export function inspectorList(inspectors: any[] | null | undefined): any[] {
  if (!Array.isArray(inspectors)) return [];
  return Array.isArray(inspectors[0]) ? inspectors[0] : inspectors;
}

/** Spatial filters by the list of geometries that they test against. */
const spatialFilters = new WeakMap<object, unknown>();

/** Puts the filters for the layer's inclusion and exclusion geometries among its processors, each once. */
export function addSpatialFilters(params: ViewRequest): void {
  const wanted = [
    ['intersects array', params.inclusionGeometries],
    ['nintersects array', params.exclusionGeometries],
  ] as const;
  for (const [filterOperation, filterGeometry] of wanted) {
    if (!filterGeometry?.length) continue;
    params.inspectors ??= [];
    const list = inspectorList(params.inspectors);
    const known = spatialFilters.get(filterGeometry);
    if (known && list.includes(known)) continue;
    const SpatialFilter = resolveName(`${PROCESSORS}.SpatialFilter`);
    if (!SpatialFilter) {
      error(`Streamed layers: there is no ${PROCESSORS}.SpatialFilter to apply "${filterOperation}"`);
      continue;
    }
    const filter = new SpatialFilter({ filterOperation, filterGeometry, filterType: WHOLE_GEOMETRY });
    spatialFilters.set(filterGeometry, filter);
    list.push(filter);
  }
}

/** The processors with the layer's scripts made into processors; those that aren't loaded yet don't count. */
function processorsOf(list: any[]): any[] {
  const scripts = list
    .filter((entry) => entry?.type === 'UserScript')
    .map(({ uniqueID, params }) => ({ uniqueID, src: params?.src, userParams: params }));
  if (!scripts.length) return list;
  let loaded: any[] = [];
  resolveName('Qel.Util.loadUserScripts2')?.(scripts, (processors: any[]) => {
    loaded = processors;
  });
  return [...list.filter((entry) => typeof entry?.process === 'function'), ...loaded];
}

/** Runs records through processors, which all answer at once, and gives what the writer makes of them. */
export function runProcessors(
  list: any[],
  outputWriters: any[] | null | undefined,
  recordSet: RecordSet,
  resourceName: string,
): ServerJSON {
  const ProcessorChain = resolveName(`${PROCESSORS}.ProcessorChain`);
  const DefaultWriter = resolveName('Qel.Core.Kelvra.OutputWriters.DefaultWriter');
  if (!ProcessorChain || !DefaultWriter) {
    error(`Streamed layers: there is no ${PROCESSORS}.ProcessorChain to run the records through`);
    return recordSet.toServerJSON();
  }
  const writers = outputWriters?.length ? outputWriters : [new DefaultWriter({ datasource: resourceName })];
  const chain = new ProcessorChain(processorsOf(list), writers);
  let output: ServerJSON | null = null;
  chain.onEnd.addCallback((answer: ServerJSON) => {
    output = answer;
  });
  for (const record of recordSet.toArray()) chain.run(record);
  chain.end();
  return output || recordSet.toServerJSON();
}
