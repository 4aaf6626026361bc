/*
 * Hands Measurement and its style to publishAll under 'Qel.Core.Drawing' once it is imported.
 */
import { publishAll } from '../../foundation/names/names.ts';
import { Measurement, MeasurementStyle } from './measurement.ts';

publishAll('Qel.Core.Drawing', { Measurement, MeasurementStyle });
