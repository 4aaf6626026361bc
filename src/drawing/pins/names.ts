/*
 * Hands the pin layer and the pin class to publishAll under 'Qel.Core.Drawing' once it is
 * imported.
 */
import { publishAll } from '../../foundation/names/names.ts';
import { FeatureLayer } from './feature-layer.ts';
import { Pushpin } from './pushpin.ts';

publishAll('Qel.Core.Drawing', { FeatureLayer, Pushpin });
