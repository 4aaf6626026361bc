/*
 * Publishes the small map and its layers on import, under the names that addLayers resolves from a
 * binding's className.
 */
import { publish, publishAll } from '../../foundation/names/names.ts';
import { ModalMap } from './modal-map.ts';
import { VerdelBingTileLayer, VerdelQelTileLayer, VerdelWmsLayer } from './service-pictures.ts';
import { LeafletGeoJSONLayer } from './small-map-layer.ts';

publish('Qel.Toolkit.ModalMap', ModalMap);
publishAll('Qel.Layer', { LeafletGeoJSONLayer, VerdelBingTileLayer, VerdelQelTileLayer, VerdelWmsLayer });
