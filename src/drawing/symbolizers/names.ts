import { publishAll } from '../../foundation/names/names.ts';
import { BasicSymbolizer } from './basic-symbolizer.ts';
import { DrawType } from './draw-type.ts';
import { ImageSymbolizer } from './image-symbolizer.ts';
import { LabelSymbolizer } from './label-symbolizer.ts';
import { MeasurementSymbolizer } from './measurement-symbolizer.ts';
import { Symbolizer } from './symbolizer.ts';

publishAll('Qel.Core.Drawing', {
  BasicSymbolizer,
  DrawType,
  ImageSymbolizer,
  LabelSymbolizer,
  MeasurementSymbolizer,
  Symbolizer,
});
