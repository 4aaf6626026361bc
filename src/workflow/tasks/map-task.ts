/*
 * Lets the user set a record's place by drawing on a map, as one step of a workflow. On start, a
 * place from an earlier visit is written back into the record, and then a surface with the map, a
 * hint and a forward button is opened. A finished drawing goes into the record and is also held
 * apart from it, next to the value that stood there before; the drafts and the saved state are
 * made from these two. Ending hands the records over and ends the draft, while leaving keeps the
 * draft; both take the map down.
 */
import { resolveName } from '../../foundation/names/names.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { clone } from '../../foundation/util/copies.ts';
import { debug } from '../../foundation/util/log.ts';
import { geoJsonGeomToWKT, geometryToGeoJSON } from '../../geometry/texts/geojson.ts';
import { readWkt } from '../../geometry/texts/wkt.ts';
import type { Geometry } from '../../geometry/types.ts';
import { type ModalMapBinding, ModalMap as SmallMap } from '../../map/small-map/modal-map.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { Resource } from '../../resources/resource.ts';
import type { CommandContext } from '../../state/application-context.ts';
import { keepRunningWorkflow } from '../drafts/keep-workflow.ts';
import type { Table } from '../process/process-file.ts';
import { getCurrentState } from '../state/current-state.ts';
import { endEntries, entriesFor, keepEntries, ownerOf } from '../state/step-entries.ts';
import { Debug, isRecording } from '../state/trace.ts';
import type { StepEntries, TaskMemento } from '../state/types.ts';
import { firstOrNew } from './first-record.ts';
import { showSurroundings } from './surroundings.ts';
import { Base } from './task.ts';

/** Says which point comes next, and offers to take the last one back. */
function guideDrawing(map: SmallMap, isArea: boolean, hint: HTMLElement, words: HTMLElement): void {
  const undo = document.createElement('button');
  undo.type = 'button';
  undo.className = 'button';
  undo.innerHTML = '<i class="fa fa-undo" aria-hidden="true"></i>Undo';
  undo.addEventListener('click', () => map.undo());
  hint.append(undo);
  // The count of points drives both the button and the words: for an area, 0 disables Undo and
  // asks for the first corner, and 1 enables it and asks for the next.
  map.pointsChanged.addCallback((count) => {
    undo.disabled = count === 0;
    if (count > 0) words.textContent = isArea ? 'Tap the next corner' : 'Tap the next point';
    else words.textContent = isArea ? 'Tap the first corner' : 'Tap where it starts';
  });
}

/** The field that gets the place as a GeoJSON text, where the binding wants it so. */
function textFieldOf({ outputFormat, sketchField }: ModalMapBinding): string | undefined {
  const format = resolveName('Qel.Toolkit.LeafletDrawingFormat.GEOJSON' as string);
  // The format has to be given before it is compared: a missing one would otherwise equal a name
  // that resolves to nothing.
  return outputFormat && outputFormat === format && typeof sketchField === 'string' ? sketchField : undefined;
}

/** The records as the map shows them: the place that stands in a text is drawn like any other. */
function withPlace(recordSet: RecordSet, field: string | undefined): RecordSet {
  const text = field && recordSet.getByIndex(0)?.val(field);
  if (!text) return recordSet;
  // The geometry made from the text is set on a clone, since it is only for drawing; the step
  // hands over the record set it was given, with the place in its text field.
  const shown = recordSet.clone();
  try {
    shown.getByIndex(0)?.val('GEOMETRY', readWkt(geoJsonGeomToWKT(JSON.parse(text))));
  } catch (failure) {
    // A text that can't be read doesn't stop the step: the map opens without a place from it, and
    // the user can draw a new one.
    debug(failure);
  }
  return shown;
}

/** A step in which the user shows on a map where the record's place is. */
export class ModalMap extends Base {
  private recordSet: RecordSet | undefined;
  private map: SmallMap | null = null;
  /**
   * It does nothing until surroundings are shown, so that closing can call it at any time.
   */
  private leaveSurroundings = () => {};
  /** The place that the user has shown, on any visit, by the name of its field. */
  private placed: Table | undefined;
  /** What the record came with there. */
  private cameWith: Table = {};

  constructor(params?: Table | null, context?: CommandContext | null, label?: string) {
    super(clone(params ?? {}), context, label);
  }

  override _execute(recordSet: RecordSet = new RecordSet(['_QEL_ID'])): void {
    // The rest of the step counts on a record at index 0, so an empty set gets one first.
    if (recordSet.getCount() === 0) recordSet.setRecord(firstOrNew(recordSet), true);
    this.recordSet = recordSet;
    const record = recordSet.getByIndex(0)!;
    const { entered, cameWith } = getCurrentState()?.memento ?? {};
    const draft = entriesFor(this.drafts, this.stepId, record);
    // A draft's places replace those of the saved state as a whole, whereas the original values
    // below are merged by name, with the draft's winning.
    this.placed = draft?.typed ?? entered;
    this.cameWith = { ...cameWith, ...draft?.cameWith };
    // This has to follow the line that sets the original values, because placing notes an original
    // only where none is known yet.
    for (const [name, place] of Object.entries(this.placed ?? {})) this.place(record, name, place);
    const type = this.geometryType(recordSet);
    const params = { SurfaceContainerType: 'fullScreenPanel', ...this._params };
    this.createSurface(params, recordSet, undefined, this.context, this.label, () => {
      const element = document.createElement('div');
      element.id = `MM_${getGuid()}`;
      element.style.cssText = 'width: 100%; height: 100%';
      // The map is drawn in the callback of the rendering, because the hint is put after the
      // element, and that has no effect on an element without a parent.
      this.render(element, () => this.drawMap(element, type, recordSet));
    });
  }

  private geometryType(recordSet: RecordSet): string {
    const { GeoType, ConnectionId } = this._params;
    // A configured type wins over the one in the resource's metadata, and a point is the last
    // resort. Upper case matters, as the comparisons in the drawing are exact: 'polygon' has to
    // become 'POLYGON'.
    if (typeof GeoType === 'string' && GeoType) return GeoType.toUpperCase();
    const name = recordSet.getByIndex(0)?.getResourceName();
    const resource = name ? Resource.getResource(name, ConnectionId || 'LOCAL') : null;
    return String(resource?.getMetadata()?.GeometryType || 'POINT').toUpperCase();
  }

  private drawMap(element: HTMLElement, type: string, recordSet: RecordSet): void {
    const given = this.mapParameter('ModalMapBinding');
    // The flags are texts, not booleans. For 'POLYGON' they are 'false', 'false' and 'true'. The
    // configured binding is spread last and can override each of them, and the surface's id as
    // well.
    const binding: ModalMapBinding = {
      SurfaceId: element.id,
      PushpinIsDraggable: String(type === 'POINT'),
      enableDrawLineString: String(type === 'LINE'),
      enableDrawPolygon: String(type === 'POLYGON'),
      ...given,
    };
    const hint = document.createElement('div');
    hint.className = 'step-hint';
    const words = document.createElement('p');
    hint.append(words);
    element.after(hint);
    const forward = this.baseButtons?.find(({ location }) => location === 'right');
    // Without a button on the right the id is empty and nothing is found, hence the checks
    // wherever the button is used.
    const button = document.getElementById(forward?.id ?? '') as HTMLButtonElement | null;
    words.textContent = 'Tap where it belongs';
    const textField = textFieldOf(binding);
    const shown = withPlace(recordSet, textField);
    // The user can go on at once where a place is already there, and otherwise only after drawing
    // one.
    if (button) button.disabled = !shown.getByIndex(0)?.val('GEOMETRY');

    const map = new SmallMap(binding, shown, this.context);
    this.map = map;
    if (type !== 'POINT') guideDrawing(map, type === 'POLYGON', hint, words);
    map.onDrawingChangedHandler.addCallback((geometry) => {
      // While a drawing gives no geometry yet, the way forward is locked and the record isn't
      // touched.
      if (!geometry) {
        if (button) button.disabled = true;
        return;
      }
      // The record and the held place are up to date before the running workflow is kept and the
      // button is released.
      this.take(geometry, recordSet, textField);
      const run = getCurrentState()?._QEL_RUN;
      if (run) run.answers.hasAny = true;
      keepRunningWorkflow();
      if (button) button.disabled = false;
    });
    map.render(shown, null, (smallMap) => {
      // What a design tool names may be nothing that this app has.
      if (smallMap.hasLayers) return;
      this.leaveSurroundings = showSurroundings(smallMap, this.context?.applicationObjects);
    });
  }

  private take(geometry: Geometry, recordSet: RecordSet, textField: string | undefined): void {
    // A text field gets just the geometry member as JSON, without the feature around it.
    const place = textField ? JSON.stringify(geometryToGeoJSON(geometry).geometry) : geometry;
    const field = textField ?? 'GEOMETRY';
    this.place(recordSet.getByIndex(0)!, field, place);
    // The table is replaced, not added to, so it holds one field with the latest place.
    this.placed = { [field]: place };
  }

  private place(record: DataRecord, name: string, place: unknown): void {
    // The original is noted once. If the record came with A and the user shows B and then C, A
    // stays noted and not B. A missing value is noted as null, which counts as known from then on.
    if (!Object.hasOwn(this.cameWith, name)) this.cameWith[name] = record.val(name) ?? null;
    record.val(name, place);
  }

  answersSoFar(): StepEntries {
    const { recordSet, placed: typed, cameWith } = this;
    const record = recordSet?.getByIndex(0);
    return { recordSet, typed, cameWith, of: record && ownerOf(record) };
  }

  end(ok: () => void): void {
    if (isRecording()) Debug.StatorInputToJSON(this.recordSet);
    this.handOver(this.recordSet);
    this.close();
    const record = this.recordSet?.getByIndex(0);
    if (record) endEntries(this.drafts, this.stepId, record);
    ok();
  }

  dispose(ok: () => void): void {
    // It is there when the user comes to the map again.
    const { recordSet: _, ...entries } = this.answersSoFar();
    // A visit on which nothing was shown, now or earlier, leaves no draft. The record set is taken
    // out of the entries before they are kept.
    if (this.placed) keepEntries(this.drafts, this.stepId, entries);
    this.close();
    ok();
  }

  private close(): void {
    this.leaveSurroundings();
    // Both members are reset, so closing a second time does nothing.
    this.leaveSurroundings = () => {};
    this.map?.dispose();
    this.map = null;
  }

  override _saveState(memento: TaskMemento): TaskMemento {
    // The names differ from the members on purpose: the start of the step reads the memento's
    // 'entered' and 'cameWith' again.
    return { ...memento, recordSet: this.recordSet, entered: this.placed, cameWith: this.cameWith };
  }

  override _restoreState({ recordSet }: TaskMemento): void {
    // Only the record set is restored here; the place and its original value are picked up from
    // the memento when the step starts.
    this.recordSet = recordSet;
  }
}
