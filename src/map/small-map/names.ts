import { publish } from '../../foundation/names/names.ts';
import { ModalMap } from './modal-map.ts';
import { LeafletGeoJSONLayer } from './small-map-layer.ts';

publish('Qel.Toolkit.ModalMap', ModalMap);
publish('Qel.Layer.LeafletGeoJSONLayer', LeafletGeoJSONLayer);
