/*
 * Opens a found draft and hands its shape back to the map's drawing session, by one of two ways. A
 * draft with a record runs EditShapeCommand on it and then restores the change. Any other draft
 * goes on from its kept corners, with a target from the drawings layer or with none when it
 * measures. The promise tells which way it ended: true after the handover, false when the command
 * was not executed or the layer was not to be had.
 */
import { Qel } from '../../foundation/names/names.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { Point } from '../../geometry/point.ts';
import type { QelMap } from '../../map/object/types.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import type { FoundDraft } from '../../state/drafts/drafts.ts';
import { readBack } from '../../state/drafts/written-values.ts';
import { drawingSessionOf, type KeptShape } from './drawing-session.ts';
import { withDrawingsLayer } from './drawings-layer.ts';
import { EditShapeCommand } from './edit-shape.ts';
import { bringIntoSight } from './in-sight.ts';

/** Goes on with a shape that the app has ended in the middle of. Tells whether its tool is at work; if not, the user knows why. */
export async function resumeShape(found: FoundDraft): Promise<boolean> {
  const { content, textOf } = await found.open();
  const shape = content as KeptShape;
  const map: QelMap | undefined = Qel.CommandContext.applicationObjects.getObjectByName(
    ApplicationObjectNames.MAP,
  );
  // Inside an async function this rejects the promise, so a caller must expect a failure besides
  // true and false.
  if (!map) throw new Error('There is no map to draw on.');
  const session = drawingSessionOf(map);
  return new Promise((resolve) => {
    if ('record' in shape) {
      const record: DataRecord = readBack(shape.record, textOf);
      const records = new RecordSet(record.getCompositeKeyField());
      records.setRecord(record, true);
      const command = new EditShapeCommand({}, Qel.CommandContext, found.title);
      // Listens before exec, so that an outcome announced during exec is not missed.
      command.commandExecuted.addCallback(({ executed }) => {
        if (executed) session.resumeChange(found, record.val('GEOMETRY'), shape.looks);
        resolve(executed);
      });
      command.exec(records);
      return;
    }
    const goOn = (target: Parameters<typeof session.resumePath>[2]) => {
      bringIntoSight(
        map,
        shape.corners.map(([x, y]) => new Point(x, y)),
      );
      session.resumePath(found, shape, target);
      resolve(true);
    };
    if (shape.drawing.startsWith('measure')) goOn(null);
    else withDrawingsLayer(map, goOn, () => resolve(false));
  });
}
