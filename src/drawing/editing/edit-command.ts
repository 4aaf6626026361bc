import { changeAndClose } from '../../edits/operation-groups.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { EventPriority } from '../../foundation/events/event-manager.ts';
import { EditMemento } from '../../foundation/undo/mementos.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import type { Operation, OperationGroup } from '../../foundation/undo/operations.ts';
import { Bounds } from '../../geometry/bounds.ts';
import type { PlanePoint } from '../../geometry/types.ts';
import { addCallback, removeCallback } from '../../map/facade/callbacks.ts';
import { getBounds } from '../../map/facade/view.ts';
import type { QelMap } from '../../map/object/types.ts';
import type { PointerEventRecord } from '../../map/pointer/event-manager.ts';
import type { MapPointerEvent } from '../../platform/map-control/types.ts';
import { showAlert } from '../../platform/widgets/alert.ts';
import { changedFields } from '../../records/as-read.ts';
import type { Record } from '../../records/record.ts';
import { mouseEventToPosition } from '../../resources/pixels.ts';
import type { Resource } from '../../resources/resource.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import { DrawType } from '../../styles/symbolizers/draw-type.ts';
import { Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import { geometryOf } from '../symbolizers/basic-symbolizer.ts';
import { type Answer, tellFailure, tellWaiting } from '../tools/draw-command.ts';
import { awaitDisplay, type DisplayWaiter, type MapLayer } from '../tools/map-waiting.ts';
import { isInterrupted, showCursor } from '../tools/pointer-input.ts';
import { UndoableCommand } from '../tools/undoable-command.ts';
import { isMenuOpen } from './context-menu.ts';
import type { SelectionSet } from './selection-set.ts';

const NAME = 'EditCommand';
/** Pixels, across and down, within which a touch of a handle is no drag. */
const CLICK_TOLERANCE = 2;
/** The same for a touch beside the shape, where nothing can be dragged. */
const TAP_TOLERANCE = 10;
/** Milliseconds. */
const CLICK_TIME = 500;

const isNear = (a: PlanePoint, b: PlanePoint | null, tolerance: number): boolean =>
  b !== null && Math.abs(a.x - b.x) <= tolerance && Math.abs(a.y - b.y) <= tolerance;

const NOT_DISPLAYED =
  "We're sorry, but your record cannot be displayed at this time. Your record has been saved, and will be available for display once the issue is resolved.\n\nIf this issue persists, please contact support.";

/** A record that is stored together with the edited one. */
interface LinkedRecord {
  resource: Resource;
  record: Record;
  /** Tells which records belong together: it gets the key of the stored one as "KEY2". */
  rResource?: Resource;
  rRecord?: Record;
}

/** A request to end the edit. Who listens ends it with the callback, or doesn't. */
interface EndRequest {
  record: Record | null;
  callback: (callback?: Answer) => void;
}

/** An edit that the data service has not taken. */
interface FailedEdit {
  failure: unknown;
  record: Record;
  layer: ResourceReference | null;
  symbolizers: Symbolizer[];
}

/** One edit, from the first handle to the end of storing. A later one is none of its business. */
interface Edit {
  mapLayer: MapLayer | null;
  /** The record as it was. */
  former: Record | null;
  /** The text of its symbolizers, which tell how far it is turned. */
  looks?: string;
  /** Waits from the moment at which the change was handed to the layer, which shows it at once. */
  display?: DisplayWaiter;
  /** The group in which the latest changes can be undone. */
  changedIn?: OperationGroup;
  /** Earlier ones were closed with the group of somebody who has saved something meanwhile. */
  hasClosedChanges?: boolean;
  /** The change is kept for the network. Its layer shows it, although it can't load what else is in view. */
  isWaiting?: boolean;
}

/** The one tool that changes the shape of a stored record, by its handles. */
class EditTool extends UndoableCommand<EditMemento> {
  linkedRecords: LinkedRecord[] | null = null;
  readonly deactivating = new QelEvent<EndRequest>();
  /** The selection set can still tell which record was edited. */
  readonly editComplete = new QelEvent<SelectionSet>();
  /** Storing has failed. Who listens tells the user, and keeps the work in sight. */
  readonly storeFailed = new QelEvent<FailedEdit>();
  /** An edit was given up. Brings the record as it is stored, which its layer shows again. */
  readonly editDiscarded = new QelEvent<Record>();

  private selectionSet: SelectionSet | null = null;
  private edit: Edit = { mapLayer: null, former: null };
  private isUndoable = true;
  private press: PlanePoint | null = null;
  private clickTimer?: ReturnType<typeof setTimeout>;
  /** The state before the last press, which is saved when something changes. */
  private beforePress: EditMemento | null = null;
  /** A press beside all handles. */
  private pressBeside: PlanePoint | null = null;
  /** The press closes a menu, and means nothing else. */
  private closesMenu = false;
  private lastClick: PointerEventRecord | null = null;
  private isReplayed = false;
  private releaseInput = () => {};

  constructor() {
    super(NAME);
  }

  init(selectionSet: SelectionSet): void {
    this.selectionSet = selectionSet;
  }

  getSelectionSet(): SelectionSet | null {
    return this.selectionSet;
  }

  /** What is edited is there once `init` has been called. */
  private get set(): SelectionSet {
    if (!this.selectionSet) throw new Error('EditCommand: init has not been called.');
    return this.selectionSet;
  }

  private get map(): QelMap {
    return this.set.parentMap;
  }

  private get savesState(): boolean {
    return this.isUndoable && !this.isRestoring;
  }

  /** @param params record, map layer, layer, symbolizers, decorators, and last whether the steps can be undone */
  override activate(params: unknown[] = []): void {
    const [record, mapLayer, layer, symbolizers, decorators, saveState] = params as [
      Record,
      MapLayer | null,
      ResourceReference | null,
      Symbolizer[],
      Symbolizer[] | null,
      boolean | undefined,
    ];
    this.isUndoable = saveState !== false;
    this.clearEdit(this.isUndoable);
    if (this.savesState) {
      this.needGroup();
      this.saveState(OperationManager.getCurrentOperation());
    }
    const restoredFormer = this.isRestoring ? this.edit.former : null;
    this.edit = { mapLayer: mapLayer ?? null, former: restoredFormer ?? record.clone() };
    this._active = true;
    this.set.addFeature(record, symbolizers, decorators, layer);
    // What an undo or redo brings back may have been turned before.
    if (!this.isRestoring) this.edit.looks = this.looks;
    this.activated._notify(this.set);
    this.startInput();
  }

  private startInput(): void {
    const { map } = this;
    const { EM: events } = map;
    const restoreCursor = showCursor(map, 'move');
    const press = (event: PointerEventRecord) => this.takePress(event);
    const release = (event: PointerEventRecord) => {
      this.lastClick = event;
      this.takeRelease(event.mapEvent!);
    };
    const click = (event: PointerEventRecord) => {
      event.cancel = true;
    };
    events?.addCallback('onmousedown', press);
    events?.addCallback('onmouseup', release);
    events?.addCallback('onmouseclick', click, EventPriority.HIGH);

    // Here the menu is still open, whatever the page does with the touch.
    const notice = addCallback(map, 'mousedown', () => {
      this.closesMenu = isMenuOpen();
    });
    // A finger that has rested leaves without a release of its own. This comes after the one that there may be.
    const letGo = addCallback(map, 'mouseup', (event: MapPointerEvent) => {
      setTimeout(() => {
        if (this._active && (this.press || this.pressBeside)) this.takeRelease(event);
      });
    });
    const isPicture = Number(this.set.getEditRecord()?.val('DRAW_TYPE')) === DrawType.ImageOverlay;
    const stepBack = isPicture
      ? addCallback(map, 'viewchange', () => this.set.draw())
      : addCallback(map, 'viewchange', () => this.set.getShapeLayer().clear());
    const comeBack = addCallback(map, 'viewchangeend', () => this.set.draw());
    const changed = this.set.geometryChanged.addCallback(() => this.saveBeforePress());
    this.lastClick = null;
    this.isReplayed = false;
    this.releaseInput = () => {
      this.releaseInput = () => {};
      this.set.geometryChanged.removeCallback(changed);
      events?.removeCallback('onmousedown', press);
      events?.removeCallback('onmouseup', release);
      events?.removeCallback('onmouseclick', click);
      for (const id of [notice, letGo, stepBack, comeBack]) removeCallback(id);
      restoreCursor();
    };
  }

  /** The first change after a press makes it a step that can be undone. A touch that changes nothing is none. */
  private saveBeforePress(): void {
    const { beforePress } = this;
    this.beforePress = null;
    if (!beforePress || !this.savesState) return;
    if (!OperationManager.getCurrentGroup()) {
      this.needGroup();
      // It begins like the one before, for an undo after the edit.
      this.saveState(null, true, new EditMemento(null, null, null, null, null, false));
    }
    this.saveState(null, true, beforePress);
  }

  override saveState(operation?: Operation | null, ends?: boolean, state?: EditMemento): Operation {
    const step = super.saveState(operation, ends, state);
    const group = OperationManager.getCurrentGroup();
    const { edit } = this;
    edit.hasClosedChanges = this.isBeyondUndo;
    // The first step is the beginning of the work.
    if (group && group.getCount() > 1) edit.changedIn = group;
    return step;
  }

  /** Whether the shape has been changed in a way that no undo of this edit takes back. */
  get isBeyondUndo(): boolean {
    const { hasClosedChanges, changedIn } = this.edit;
    return (
      hasClosedChanges === true ||
      (changedIn !== undefined && changedIn !== OperationManager.getCurrentGroup())
    );
  }

  /** Whether there is anything to store. */
  get isChanged(): boolean {
    return (OperationManager.getCurrentGroup()?.getCount() ?? 0) > 1 || this.isBeyondUndo;
  }

  private takePress({ mapEvent }: PointerEventRecord): void {
    if (!mapEvent) return;
    const { geo, mapXY, isRightMouseButton } = mouseEventToPosition(this.map, mapEvent);
    // Also a menu changes the shape.
    this.beforePress = this.savesState ? this.getMemento() : null;
    if (isRightMouseButton) return;
    // One finger doesn't move the map, and two do.
    mapEvent.handled = true;
    const handle = this.set.locate(geo, mapXY);
    clearTimeout(this.clickTimer);
    this.clickTimer = undefined;
    this.lastClick = null;
    if (!handle) {
      if (this.closesMenu) this.set.setDynamicHandle(-1);
      else this.pressBeside = mapXY;
      return;
    }
    this.press = mapXY;
    this.clickTimer = setTimeout(() => {
      this.clickTimer = undefined;
    }, CLICK_TIME);
    this.set.setDynamicHandle(handle.val('INDEX'), geo);
  }

  private takeRelease(mapEvent: MapPointerEvent): void {
    const { mapXY, isRightMouseButton } = mouseEventToPosition(this.map, mapEvent);
    const { press } = this;
    const isClick = this.clickTimer !== undefined;
    clearTimeout(this.clickTimer);
    this.clickTimer = undefined;
    this.press = null;
    const { pressBeside } = this;
    this.pressBeside = null;
    // The button that opens menus ends nothing.
    if (isRightMouseButton && !press && !pressBeside) return;

    const isTap = isClick && !isInterrupted(mapEvent) && isNear(mapXY, press, CLICK_TOLERANCE);
    if (press) {
      if (isTap) this.set.putBack();
      if (!isMenuOpen()) this.set.setDynamicHandle(-1);
      this.set.updateRecord();
    }
    // Another finger has come, which moves the map.
    if (isInterrupted(mapEvent)) return;
    // Who drags there has missed a handle.
    if (!isTap && !isNear(mapXY, pressBeside, TAP_TOLERANCE)) return;
    if (this.lastClick) {
      this.isReplayed = true;
      this.lastClick = { ...this.lastClick, eventType: 'onmouseclick', cancel: false };
    }
    this.requestEnd();
  }

  private requestEnd(callback?: Answer): void {
    if (this.deactivating.hasListener()) {
      const end = (own?: Answer) => this.deactivate(own ?? callback);
      this.deactivating._notify({ record: this.set.getEditRecord(), callback: end });
    } else this.deactivate(callback);
  }

  /** Ends the edit, and stores what was changed. */
  override cancel(callback?: Answer): void {
    if (this._active) this.requestEnd(callback);
    else callback?.(false);
  }

  override deactivate(callback?: Answer): void {
    const { edit, _active: wasActive } = this;
    const record = this.selectionSet?.getEditRecord();
    const symbolizers = this.selectionSet?.getEditSymbolizers() ?? [];
    if (record && wasActive && this.savesState) {
      if (edit.mapLayer && this.isAsBefore(record)) {
        this.endUnchanged(edit, callback);
        return;
      }
      this.needGroup();
    }
    const layer = this.selectionSet?.getEditLayer() ?? null;
    const change = () => {
      if (record) {
        edit.display = awaitDisplay(edit.mapLayer);
        this.store(edit);
        this.selectionSet!.hideHandles();
      }
      this.selectionSet?.getShapeLayer().clear();
      this.stop();
    };
    if (this.isRestoring || !OperationManager.isGroupOpen()) {
      change();
      this.clearEdit(false, callback, wasActive);
      return;
    }
    this.settle();
    changeAndClose(record ? [record] : [], change, (failure, isWaiting) => {
      const isFailed = failure !== undefined;
      if (isFailed) layer?.getResource()?.clearEdit();
      if (isFailed && !this.storeFailed.hasListener()) tellFailure(failure);
      if (isWaiting) tellWaiting();
      edit.isWaiting = isWaiting;
      // Meanwhile another edit may have begun.
      if (this.edit === edit) this.clearEdit(false, callback, wasActive);
      else callback?.(wasActive);
      if (isFailed && record) this.storeFailed._notify({ failure, record, layer, symbolizers });
    });
  }

  /** Also a finger that trembles on a corner has made steps. */
  private isAsBefore(record: Record): boolean {
    const hasLinked = Boolean(this.linkedRecords?.length);
    return !hasLinked && changedFields(record)?.length === 0 && this.looks === this.edit.looks;
  }

  private get looks(): string {
    return Symbolizer.serialize(this.set.getEditSymbolizers() ?? []);
  }

  /** Nothing is sent of a shape that is as it was, and there is nothing to undo. */
  private endUnchanged(edit: Edit, callback?: Answer): void {
    edit.display = awaitDisplay(edit.mapLayer);
    this.selectionSet?.hideHandles();
    this.stop();
    this.cancelGroup();
    if (edit.former) this.editDiscarded._notify(edit.former);
    this.clearEdit(false, callback, true);
  }

  /** Ends the edit as if it had never been: nothing is stored, and the record is as it was. */
  discard(): void {
    const wasActive = this._active;
    this.stop();
    this.selectionSet?.clear();
    this.cancelGroup();
    this.linkedRecords = null;
    this.giveBack();
    if (wasActive) this.deactivated._notify(this);
  }

  private giveBack(): void {
    const { former } = this.edit;
    this.edit = { mapLayer: null, former: null };
    if (former) this.editDiscarded._notify(former);
  }

  private stop(): void {
    this.releaseInput();
    clearTimeout(this.clickTimer);
    this.clickTimer = undefined;
    this.press = null;
    this.pressBeside = null;
    this.beforePress = null;
    this._active = false;
  }

  private store({ former }: Edit): void {
    const record = this.set.getEditRecord()!;
    const layer = this.set.getEditLayer();
    layer?.updateRecord(record, former ?? record, this.set.getEditSymbolizers() ?? undefined);
    for (const { resource, record: linked, rResource, rRecord } of this.linkedRecords ?? []) {
      resource.addRecord(linked);
      if (!rRecord) continue;
      rRecord.val('KEY2', linked.val(resource.keyFields?.[0] ?? ''));
      rResource?.addRecord(rRecord);
    }
  }

  /** Takes what was edited off the selection set, once its layer shows it. The callback is called exactly once. */
  private clearEdit(saveState: boolean, callback?: Answer, wasActive = this._active): void {
    const { edit, selectionSet } = this;
    const record = selectionSet?.getEditRecord();
    const isEnded = !this.isRestoring && selectionSet && record;
    this.stop();
    if (isEnded) this.finish(edit, callback, wasActive);
    else {
      selectionSet?.clear(saveState && !this.isRestoring);
      callback?.(wasActive);
    }
    this.deactivated._notify(this);
    this.linkedRecords = null;
  }

  private finish(edit: Edit, callback: Answer | undefined, wasActive: boolean): void {
    const { set } = this;
    const record = set.getEditRecord()!;
    const symbolizers = set.getEditSymbolizers();
    const replay = this.isReplayed ? this.lastClick : null;
    this.isReplayed = false;
    const end = () => {
      callback?.(wasActive);
      if (replay) this.map.EM?.notify(replay);
    };
    this.editComplete._notify(set);
    if (!edit.mapLayer) {
      set.clear();
      set.addRecord(record, symbolizers);
      end();
      return;
    }
    (edit.display ?? awaitDisplay(edit.mapLayer))((isShown) => {
      if (!isShown && !edit.isWaiting) showAlert(NOT_DISPLAYED);
      // Another edit may have begun on the same set.
      if (this.edit === edit && set.getEditRecord() === record) set.clear();
      end();
    });
  }

  /** The text of the edited geometry; with `onMap` only while it is in view. */
  getEditGeometry(params?: { onMap?: boolean }): string | null {
    const record = this.selectionSet?.getEditRecord();
    const geometry = record && geometryOf(record);
    if (!geometry) return null;
    const isInView = () => new Bounds(geometry.getPoints()).intersects(getBounds(this.map));
    return params?.onMap === true && !isInView() ? null : String(geometry);
  }

  // Undo

  override getMemento(): EditMemento {
    const set = this.selectionSet;
    return new EditMemento(
      set?.getEditRecord()?.clone() ?? null,
      this.edit.mapLayer,
      set?.getEditLayer() ?? null,
      set?.getEditSymbolizers()?.map((symbolizer) => symbolizer.getClone()) ?? null,
      set?.getEditDecorators() ?? null,
      this._active,
    );
  }

  protected override setMemento({
    active,
    record,
    mapLayer,
    layer,
    symbolizers,
    decorators,
  }: EditMemento): void {
    if (!active) {
      if (!this._active) return;
      this.clearEdit(false);
      this.giveBack();
    } else if (this._active) {
      this.set.addFeature(record, symbolizers, decorators, layer);
    } else {
      this.activate([record, mapLayer, layer, symbolizers, decorators]);
    }
  }
}

export const EditCommand = new EditTool();
