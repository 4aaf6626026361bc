/*
 * Makes the pipeline's processors, writers and script loaders reachable by their published names.
 * Importing it is enough, since the calls run as the module loads.
 */
import { publish, publishAll } from '../../foundation/names/names.ts';
import { CalculatedFieldProcessor } from './calculated-fields.ts';
import { ProcessorChain } from './processor-chain.ts';
import {
  loadDisplayScripts,
  loadRecordProcessors,
  loadUserScripts2,
  uniqueScripts,
} from './record-scripts.ts';
import { ReturnGeoType, SpatialFilter } from './spatial-filter.ts';
import { AttributeLinker, UserScript } from './user-script.ts';
import { CsvWriter, DefaultWriter, GeoJsonWriter, RecordSetWriter } from './writers.ts';

publishAll('Qel.Core.Kelvra.RecordProcessors', {
  AttributeLinker,
  CalculatedFieldProcessor,
  ProcessorChain,
  SpatialFilter,
  UserScript,
});
publishAll('Qel.Core.Kelvra.OutputWriters', { CsvWriter, DefaultWriter, GeoJsonWriter, RecordSetWriter });
// Published by itself under its full name, apart from the processors, although `SpatialFilter`
// comes from the same module.
publish('Qel.Core.Tier2.GeoUtils.ReturnGeoType', ReturnGeoType);
publishAll('Qel.Util', { loadDisplayScripts, loadRecordProcessors, loadUserScripts2, uniqueScripts });
