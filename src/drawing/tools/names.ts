/*
 * Registers the drawing tools under string names as a side effect of being imported; it exports
 * nothing, so it has to be imported for those names to exist.
 */
import { publish, publishAll, publishGlobal } from '../../foundation/names/names.ts';
import { AddImageOverlay } from './add-image-overlay.ts';
import { BaseCommand } from './base-command.ts';
import { CommandController } from './command-controller.ts';
import { DrawCommand } from './draw-command.ts';
import { DrawGeometryCommand } from './draw-geometry-command.ts';
import { FreehandDrawCommand } from './freehand-draw-command.ts';
import { ImageOverlayMemento } from './overlay-memento.ts';
import { PlaceIconCommand, PlaceLabelCommand } from './place-command.ts';

publish('Qel.Command.BaseCommand', BaseCommand);
// The same class gets a second name here, beside its dotted one.
publishGlobal('QEVBaseCommand', BaseCommand);
publish('Qel.Command.CommandController', CommandController);
publishAll('Qel.Command', {
  AddImageOverlay,
  DrawCommand,
  DrawGeometryCommand,
  FreehandDrawCommand,
  ImageOverlayMemento,
  PlaceIconCommand,
  PlaceLabelCommand,
});
