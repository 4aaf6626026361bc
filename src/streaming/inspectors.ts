import type { ServerJSON } from '../foundation/connection/types.ts';
import type { Geometry } from '../geometry/types.ts';
import { ProcessorChain } from '../offline/pipeline/processor-chain.ts';
import type { UserScriptEntry } from '../offline/pipeline/record-scripts.ts';
import { loadUserScripts2 } from '../offline/pipeline/record-scripts.ts';
import { ReturnGeoType, SpatialFilter } from '../offline/pipeline/spatial-filter.ts';
import type { OutputWriter, RecordProcessor } from '../offline/pipeline/types.ts';
import { DefaultWriter } from '../offline/pipeline/writers.ts';
import type { RecordSet } from '../records/record-set.ts';
import type { ViewRequest } from './types.ts';

/** A record processor, or the description of one that comes as a script. */
export type Inspector = RecordProcessor | { type: string; uniqueID?: string; params?: { src?: string } };

/** The processors of a layer. A list that holds the real list in its first place occurs too. */
export function inspectorList(inspectors: any[] | null | undefined): Inspector[] {
  if (!Array.isArray(inspectors)) return [];
  return Array.isArray(inspectors[0]) ? inspectors[0] : inspectors;
}

/** The filter that stands for a list of geometries. */
const filters = new WeakMap<Geometry[], SpatialFilter>();
const ownFilters = new WeakSet<Inspector>();

function filterFor(filterOperation: string, filterGeometry: Geometry[] | null | undefined): Inspector[] {
  if (!filterGeometry?.length) return [];
  let filter = filters.get(filterGeometry);
  if (!filter) {
    filter = new SpatialFilter({ filterOperation, filterGeometry, filterType: ReturnGeoType.GEOMETRY });
    filters.set(filterGeometry, filter);
    ownFilters.add(filter);
  }
  return [filter];
}

/** Puts the filters for the layer's inclusion and exclusion geometries among its processors, in place of earlier ones. */
export function addSpatialFilters(params: ViewRequest): void {
  const wanted = [
    ...filterFor('intersects array', params.inclusionGeometries),
    ...filterFor('nintersects array', params.exclusionGeometries),
  ];
  if (wanted.length) params.inspectors ??= [];
  const list = inspectorList(params.inspectors);
  for (let i = list.length - 1; i >= 0; i--) {
    if (ownFilters.has(list[i]) && !wanted.includes(list[i])) list.splice(i, 1);
  }
  list.push(...wanted.filter((filter) => !list.includes(filter)));
}

/** The processors, with those that the layer's scripts have become. Scripts are loaded before a layer draws. */
function processorsOf(list: Inspector[]): RecordProcessor[] {
  const ready = list.filter((entry) => 'process' in entry);
  const scripts = list.flatMap((entry) =>
    'type' in entry && entry.type === 'UserScript'
      ? [{ uniqueID: entry.uniqueID, src: entry.params?.src, userParams: entry.params }]
      : [],
  );
  if (scripts.length) {
    loadUserScripts2(scripts as UserScriptEntry[], (loaded) => ready.push(...loaded));
  }
  return ready;
}

/**
 * Runs records through processors, which all answer at once, and gives what the last writer makes of them. Throws when
 * one has failed: nobody knows then which of the records may be shown.
 */
export function runProcessors(
  list: Inspector[],
  outputWriters: OutputWriter[] | null | undefined,
  recordSet: RecordSet,
  resourceName: string,
): ServerJSON {
  const writers = outputWriters?.length ? outputWriters : [new DefaultWriter({ datasource: resourceName })];
  const chain = new ProcessorChain(processorsOf(list), writers);
  let output: ServerJSON | null = null;
  let failure: unknown = new Error(`The record processors of "${resourceName}" have not answered at once`);
  chain.onEnd.addCallback((answer) => {
    output = answer;
  });
  chain.onError.addCallback((reason) => {
    failure = reason;
  });
  chain.runAll(recordSet.toArray());
  chain.end();
  if (!output) throw failure;
  return output;
}
