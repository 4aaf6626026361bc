import { EditCommand } from '../../drawing/editing/edit-command.ts';
import { AppCommand, CommandList } from '../../drawing/editing/handle-menus.ts';
import { VertexHandle } from '../../drawing/editing/handles.ts';
import { SelectionSet } from '../../drawing/editing/selection-set.ts';
import { AddImageOverlay } from '../../drawing/tools/add-image-overlay.ts';
import { CommandController } from '../../drawing/tools/command-controller.ts';
import { DrawGeometryCommand } from '../../drawing/tools/draw-geometry-command.ts';
import { FreehandDrawCommand } from '../../drawing/tools/freehand-draw-command.ts';
import { PlaceIconCommand, PlaceLabelCommand } from '../../drawing/tools/place-command.ts';
import { ApplicationObjectNames, registryOf } from '../../foundation/registries/application-objects.ts';
import type { Point } from '../../geometry/point.ts';
import { setView } from '../../map/facade/view.ts';
import type { QelMap } from '../../map/object/types.ts';

/** Levels by which a corner is brought nearer. */
const NEARER = 2;

/** How shapes look. A stored one keeps it. */
export const SHAPE_LOOKS = { FILL_COLOR: '#47FFB000', STROKE_COLOR: '#FF12211D', SIZE: 4 };

/** How texts look: dark on a white edge, so that they can be read in the sun on any picture of the ground. */
const TEXT_LOOKS = {
  LABEL_FIELD: 'LABEL',
  FONT_SIZE: 14,
  FONT_WEIGHT: 'bold',
  FILL_COLOR: 'rgba(18,33,29,1)',
  EFFECT: 'rgba(255,255,255,1) 0 5',
};

/** The tools of one map, of which one at most is at work. */
export interface DrawingTools {
  map: QelMap;
  selectionSet: SelectionSet;
  shape: DrawGeometryCommand;
  freehand: FreehandDrawCommand;
  icon: PlaceIconCommand;
  label: PlaceLabelCommand;
  plan: AddImageOverlay;
  measure: DrawGeometryCommand;
}

const toolsOfMaps = new WeakMap<QelMap, DrawingTools>();

/** The drawing tools of a map. They are made when somebody first draws, measures or changes a shape. */
export function drawingToolsOf(map: QelMap): DrawingTools {
  const known = toolsOfMaps.get(map);
  if (known) return known;
  const selectionSet = new SelectionSet(map);
  selectionSet.commandList = cornerCommands(selectionSet);
  // What they have drawn is stored by who listens to them.
  const tools: DrawingTools = {
    map,
    selectionSet,
    shape: new DrawGeometryCommand(selectionSet, { ...SHAPE_LOOKS }, true, false, null, true),
    freehand: new FreehandDrawCommand(selectionSet, { ...SHAPE_LOOKS }, true, false),
    icon: new PlaceIconCommand(selectionSet, null, false),
    label: new PlaceLabelCommand(selectionSet, { ...TEXT_LOOKS }, false),
    plan: new AddImageOverlay(selectionSet, null, false),
    measure: new DrawGeometryCommand(
      selectionSet,
      { ...SHAPE_LOOKS },
      true,
      false,
      null,
      true,
      'MeasureCommand',
    ),
  };
  toolsOfMaps.set(map, tools);
  EditCommand.init(selectionSet);
  const { shape, freehand, icon, label, plan, measure } = tools;
  CommandController.addCommands('drawing', [shape, freehand, icon, label, plan, measure, EditCommand]);

  const names = ApplicationObjectNames;
  const registry = registryOf(map);
  registry?.addObject(names.SELECTION_SET, selectionSet);
  registry?.addObject(names.DRAW_COMMAND, shape);
  registry?.addObject(names.FREEHAND_DRAW_COMMAND, freehand);
  registry?.addObject(names.PLACE_ICON_COMMAND, icon);
  registry?.addObject(names.PLACE_LABEL_COMMAND, label);
  registry?.addObject(names.IMAGE_OVERLAY_COMMAND, plan);
  registry?.addObject(names.MEASURE_COMMAND, measure);
  registry?.addObject('drawingtools', { isMeasureOn: () => measure.isActive() });
  return tools;
}

/** What can be done with one corner of a shape that is being changed. */
function cornerCommands(selectionSet: SelectionSet): CommandList {
  const remove = new AppCommand(
    'deleteCorner',
    'Delete this corner',
    'fa-trash',
    VertexHandle.TYPE,
    (record) => selectionSet.deleteHandle(record.val('INDEX')),
    (handle, geometry) => handle.canRemove(geometry),
  );
  remove.isDangerous = true;
  const zoomIn = new AppCommand('zoomIn', 'Zoom in here', 'fa-search-plus', VertexHandle.TYPE, (record) => {
    const { parentMap: map } = selectionSet;
    const center: Point = record.val('GEOMETRY');
    setView(map, { center, zoom: map.getZoom() + NEARER });
  });
  return new CommandList('corner', [zoomIn, remove]);
}
