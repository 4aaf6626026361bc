/*
 * Importing this module is enough to put the composition functions and classes under their `Qel`
 * names, where code that goes by name, as `resolveName` does, can find them. It exports nothing,
 * so the import matters for its side effect alone.
 */
import { publishAll } from '../../foundation/names/names.ts';
import { initMapComposition } from './composition.ts';
import { MapViewComponent } from './default-composition.ts';
import { CreateDirectory } from './directories.ts';
import { CreateLayer, getLayerByName, layerNameEquals } from './layer-tools.ts';
import { AddLayerToLegend } from './legend-entries.ts';
import { MapCompLoader } from './map-composition-loader.ts';
import { GetOnDemandLayer } from './on-demand/on-demand-layers.ts';
import { GetOnDemandLayers } from './on-demand/on-demand-templates.ts';

publishAll('Qel.Map', { initMapComposition });
publishAll('Qel.Util', {
  AddLayerToLegend,
  CreateDirectory,
  layerNameEquals,
  CreateLayer,
  GetOnDemandLayers,
  GetOnDemandLayer,
  getLayerByName,
});
publishAll('Qel.Toolkit', { MapCompLoader });
publishAll('Qel.Toolkit.UI', { MapViewComponent });
