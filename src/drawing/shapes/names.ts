/*
 * Publishes the shape classes under one namespace, in which `ControlShape` goes by the name
 * `Shape`.
 */
import { publishAll } from '../../foundation/names/names.ts';
import { CanvasShape } from './canvas-shape.ts';
import { ControlShape } from './control-shape.ts';
import { Label } from './label.ts';
import { Marker } from './marker.ts';

publishAll('Qel.Core.Drawing', { CanvasShape, Label, Marker, Shape: ControlShape });
