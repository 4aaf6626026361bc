/*
 * Importing this module is enough to make the canvas primitives and the surface getter reachable
 * under their dotted names.
 */
import { publish, publishAll } from '../../foundation/names/names.ts';
import { CanvasLayer } from './canvas-layer.ts';
import { CanvasLine } from './canvas-line.ts';
import { CanvasPolygon } from './canvas-polygon.ts';
import { getDrawingSurface } from './drawing-surface.ts';

publishAll('Qel.Core.Drawing', { CanvasLayer, CanvasLine, CanvasPolygon });
publish('Qel.Map.getDrawingSurface', getDrawingSurface);
