/*
 * Takes the first record of a given set and opens it for changing on the map. The record found on
 * its layer is loaded anew with all its fields, then what draws it is looked up, and only then
 * does the drawing session of the map start the edit. Both lookups answer through callbacks, so
 * the wish to edit is noted before the first and tested after the second. Listeners learn the
 * outcome from one event, whichever way the command ends.
 */
import { EditCommand } from '../../drawing/editing/edit-command.ts';
import type { ServerJSON } from '../../foundation/connection/types.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import type { Geometry } from '../../geometry/types.ts';
import { getLayerByName } from '../../map/composition/layer-tools.ts';
import type { QelMap } from '../../map/object/types.ts';
import { tellWhenSlow } from '../../platform/widgets/slow-notice.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { connectionOf } from '../../resources/connection-of.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import { followWork } from '../../state/other-work.ts';
import { Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import { AbstractCommand, type CommandOutcome } from '../base/abstract-command.ts';
import { askWithUnsent, layUnsentOver } from '../query/unsent-records.ts';
import { drawingSessionOf } from './drawing-session.ts';
import { layerOf } from './drawings-layer.ts';
import { bringIntoSight } from './in-sight.ts';

/** Changes the shape of the selected record on the map, point by point. */
export class EditShapeCommand extends AbstractCommand {
  /**
   * Tells executed as false both when a problem was shown and when the user has moved on to
   * something else.
   */
  readonly commandExecuted = new QelEvent<CommandOutcome>();

  override getName(): string {
    return this.label || 'Edit Shape';
  }

  /**
   * Anything but a RecordSet, an empty set, or a record whose layer isn't on the map ends here
   * with a message.
   */
  override exec(recordSet?: unknown): void {
    const given = recordSet instanceof RecordSet ? recordSet.getByIndex(0) : undefined;
    const map = this.context.applicationObjects.getObjectByName(ApplicationObjectNames.MAP);
    const found = given && map && getLayerByName(map, String(given.getResourceName()));
    if (!found) {
      this.finish('This shape is not on the map.');
      return;
    }
    const reference = found.resourceReference as ResourceReference;
    const endNotice = tellWhenSlow('Getting the shape…');
    // Asked before loading starts, so that a later request to the same session makes this one
    // stale while it still waits. Both tests must hold for the edit to begin.
    const isNewest = drawingSessionOf(map).ask();
    const isAwaited = followWork();
    const isWanted = () => isNewest() && isAwaited();
    wholeRecord(reference, given, (record) => {
      endNotice();
      const geometry: Geometry | undefined = record?.val('GEOMETRY');
      if (!record || !geometry)
        this.finish('The shape could not be loaded. Check the connection and try again.');
      else this.begin(map, record, reference, isWanted);
    });
  }

  private begin(
    map: QelMap,
    record: DataRecord,
    reference: ResourceReference,
    isWanted: () => boolean,
  ): void {
    symbolizersOf(reference, record, (symbolizers) => {
      if (!isWanted()) {
        // Ends without a toast, since the user is already busy with something else, but listeners
        // still have to hear that nothing was begun.
        this.commandExecuted._notify({ self: this, executed: false });
        return;
      }
      if (symbolizers.length === 0) {
        this.finish('The shape could not be loaded. Check the connection and try again.');
        return;
      }
      // The second half of a double tap would end what the first has begun.
      if (isBeingChanged(record, reference)) {
        // Counts as done: the running edit stays as it is and no message appears.
        this.finish();
        return;
      }
      bringIntoSight(map, record.val('GEOMETRY').getPoints());
      drawingSessionOf(map).edit(record, symbolizers, { reference, mapLayer: layerOf(map, reference) });
      this.finish();
    });
  }

  private finish(problem?: string): void {
    if (problem) showToast(problem, { header: this.label });
    this.commandExecuted._notify({ self: this, executed: problem === undefined });
  }
}

/**
 * The key alone wouldn't do, as records of two layers can share one. With no edit active the set
 * is null and the comparison gives false.
 */
function isBeingChanged(record: DataRecord, reference: ResourceReference): boolean {
  const set = EditCommand.isActive() ? EditCommand.getSelectionSet() : null;
  return set?.getEditLayer() === reference && set.getEditRecord()?.getKey() === record.getKey();
}

/**
 * The record with all its fields, from wherever the layer's records lie by now. What waits to be sent lies over it, and where nobody
 * answers, over what is known of the record already.
 */
function wholeRecord(
  reference: ResourceReference,
  given: DataRecord,
  callback: (record: DataRecord | null) => void,
): void {
  const resource = reference.getDataResourceName();
  const connection = connectionOf(resource, reference.connectionId);
  const keyFields = given.getCompositeKeyField();
  const params = {
    datasource: resource,
    fields: '*',
    keyName: keyFields.join(','),
    keyValue: String(given.getKey()),
    returnFullWkt: 'true',
  };
  const question = { connection, resource, page: 'GetByKey.aspx', params };
  // Falls back to the given record when there is no answer, or when the one found has no geometry.
  // The clone keeps the caller's record apart from what is laid over this set.
  const read = (answer: ServerJSON | null) => {
    const found = answer && JSON2RecordSet(answer, keyFields, resource)[0]?.getByIndex(0);
    const records = new RecordSet(keyFields);
    records.setRecord(found?.val('GEOMETRY') ? found : given.clone(), true);
    return records;
  };
  // The given record may lack a geometry too, so it is tested again here. Null makes the command
  // report that loading failed.
  const take = (records: RecordSet) => {
    const record = records.getByIndex(0);
    callback(record?.val('GEOMETRY') ? record : null);
  };
  // Needs no answer from a server: the given record, with unsent changes over it, is all there is.
  const takeGiven = () => {
    const records = read(null);
    layUnsentOver(records, question, () => take(records));
  };
  if (connection) askWithUnsent(question, read, take, takeGiven);
  else takeGiven();
}

/** What draws the record: its own symbology where the layer keeps that, else what the style makes of it. */
function symbolizersOf(
  reference: ResourceReference,
  record: DataRecord,
  callback: (symbolizers: Symbolizer[]) => void,
): void {
  // For 'CAD' rules the first entry of Fields names the field that holds the record's own
  // symbology. If that yields no symbolizers, the style decides as for other layers.
  reference.getLdr((rules: { Type: string; Fields: string[] } | undefined) => {
    const own = rules?.Type === 'CAD' ? Symbolizer.getSymbolizers(record.val(rules.Fields[0])) : null;
    if (own?.length) {
      callback(own);
      return;
    }
    // Hands on a clone, so that the edit doesn't work on the instance the layer gave out. No
    // symbolizer becomes an empty list, which the caller treats as a failed load.
    reference.allocateSymbolizer(record, null, (symbolizer?: Symbolizer) =>
      callback(symbolizer ? [symbolizer.getClone()] : []),
    );
  });
}
