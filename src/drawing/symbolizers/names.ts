/*
 * Publishes the four symbolizer classes under `Qel.Core.Drawing` as soon as it is loaded, so it is
 * imported for that effect alone.
 */
import { publishAll } from '../../foundation/names/names.ts';
import { BasicSymbolizer } from './basic-symbolizer.ts';
import { ImageSymbolizer } from './image-symbolizer.ts';
import { LabelSymbolizer } from './label-symbolizer.ts';
import { MeasurementSymbolizer } from './measurement-symbolizer.ts';

publishAll('Qel.Core.Drawing', {
  BasicSymbolizer,
  ImageSymbolizer,
  LabelSymbolizer,
  MeasurementSymbolizer,
});
