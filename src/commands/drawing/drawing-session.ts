import { EditCommand } from '../../drawing/editing/edit-command.ts';
import type { AddImageOverlay } from '../../drawing/tools/add-image-overlay.ts';
import { CommandController } from '../../drawing/tools/command-controller.ts';
import type { DrawCommand } from '../../drawing/tools/draw-command.ts';
import { DrawGeometryCommand, type GeometryKind } from '../../drawing/tools/draw-geometry-command.ts';
import { awaitDisplay, type MapLayer } from '../../drawing/tools/map-waiting.ts';
import { SketchSymbolizer } from '../../drawing/tools/sketch-symbolizer.ts';
import type { UndoableCommand } from '../../drawing/tools/undoable-command.ts';
import { changeAndClose } from '../../edits/operation-groups.ts';
import { countEdits, isRefused, watchDiscards, watchSending } from '../../edits/queue/waiting-edits.ts';
import { registryOf } from '../../foundation/registries/application-objects.ts';
import { dispatch, StoreManager } from '../../foundation/store/store-manager.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import { Bounds } from '../../geometry/bounds.ts';
import { Circle } from '../../geometry/circle.ts';
import { Point } from '../../geometry/point.ts';
import { Polygon } from '../../geometry/polygon.ts';
import { LineString } from '../../geometry/polyline.ts';
import type { Geometry } from '../../geometry/types.ts';
import { autoPanning } from '../../map/facade/device-position.ts';
import type { QelMap } from '../../map/object/types.ts';
import { removeHiliteFeature } from '../../map/selection/highlight.ts';
import { confirmNatively } from '../../platform/shell/dialogs.ts';
import { whenTurned } from '../../platform/shell/turned.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { asItWas } from '../../records/as-read.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import * as detailPanel from '../../state/branches/detail-panel.ts';
import { type DrawingBarButton, hideDrawingBar, showDrawingBar } from '../../state/branches/drawing-bar.ts';
import * as legend from '../../state/branches/legend-panel.ts';
import * as sidePanel from '../../state/branches/side-panel.ts';
import { Draft, type Entered, type FoundDraft } from '../../state/drafts/drafts.ts';
import { type KeptTexts, type WrittenValue, writeDown } from '../../state/drafts/written-values.ts';
import { Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import { type DrawingTools, drawingToolsOf, SHAPE_LOOKS } from './drawing-tools.ts';
import { keepInSightAfterTurn } from './in-sight.ts';
import { lengthText, measureOf, useConfiguredUnits } from './measures.ts';
import { discardRefused, refusedLooks, sendRefused } from './refused-shape.ts';

/** Milliseconds between two texts of the bar: nobody reads faster, and large shapes take long to measure. */
const BAR_PACE = 100;

/** Corners or steps that nobody wants to lose by a touch beside "Undo". */
const WORTH_A_QUESTION = 3;

/** What the bar says while a tool is at work. */
interface Guide {
  title: string;
  first: string;
  next: string;
  /** Points from which the shape can be finished; none where a tap ends it. */
  finishFrom?: number;
}

const GUIDES = {
  area: { title: 'Drawing', first: 'Tap the first corner', next: 'Tap the next corner', finishFrom: 3 },
  line: { title: 'Drawing', first: 'Tap where it starts', next: 'Tap the next point', finishFrom: 2 },
  circle: { title: 'Drawing', first: 'Tap the middle', next: 'Tap the edge' },
  box: { title: 'Drawing', first: 'Tap one corner', next: 'Tap the opposite corner' },
  byHand: { title: 'Drawing', first: 'Draw with one finger', next: '' },
  symbol: { title: 'Drawing', first: 'Tap where it belongs', next: 'Tap where it belongs' },
  text: { title: 'Drawing', first: 'Tap where it belongs', next: 'Tap where it belongs' },
  measureLine: {
    title: 'Measuring',
    first: 'Tap where it starts',
    next: 'Tap the next point',
    finishFrom: 2,
  },
  measureArea: {
    title: 'Measuring',
    first: 'Tap the first corner',
    next: 'Tap the next corner',
    finishFrom: 3,
  },
} satisfies Record<string, Guide>;

export type Drawing = keyof typeof GUIDES;

const KINDS: { [Name in Drawing]?: GeometryKind } = {
  area: Polygon,
  line: LineString,
  circle: Circle,
  box: Bounds,
  byHand: LineString,
  measureLine: LineString,
  measureArea: Polygon,
};

/** What is kept of a shape on the device until it is done. */
export type KeptShape =
  | { drawing: Drawing; corners: [x: number, y: number][]; words?: string }
  /** A stored record with its shape as it was being changed. */
  | { record: WrittenValue; looks?: string };

/** Where drawings go, and what shows them. */
export interface Target {
  reference: ResourceReference;
  mapLayer: MapLayer | null;
}

/** A shape that the data service has refused, or that no store has taken. */
interface RefusedShape {
  record: DataRecord;
  symbolizers: Symbolizer[];
  /** Where it belongs. */
  layer?: ResourceReference | null;
  /** It is among the edits that are not saved, from where it can be sent or discarded too. */
  isListed: boolean;
}

/** The work on one map: shows the bar that goes with the tool, and stores what it has drawn. */
class DrawingSession {
  private readonly tools: DrawingTools;
  private drawing: Drawing = 'area';
  /** Of a text that has no place yet. */
  private words = '';
  private guide: Guide = GUIDES.area;
  private draft: Draft | null = null;
  /** The tool whose bar is shown. */
  private active: UndoableCommand | null = null;
  private mapLayer: MapLayer | null = null;
  private isUpdating = false;
  /** When the bar got its last text. */
  private updated = 0;
  /** A shape that was not stored stands on the selection set. */
  private refused: RefusedShape | null = null;
  /** Shapes that are nowhere else, while something else has the selection set. */
  private readonly left: RefusedShape[] = [];
  /** Grows with each tool that is asked for or begins. */
  private asked = 0;
  /** Shapes that are kept on the device, and that the data service may still refuse. */
  private readonly unsent = new Map<DataRecord, Symbolizer[]>();

  constructor(map: QelMap) {
    this.tools = drawingToolsOf(map);
    const { selectionSet, shape, freehand, icon, label, plan, measure } = this.tools;
    for (const tool of [shape, freehand, icon, label, measure, plan, EditCommand]) {
      // What is drawn must stay in sight, and not slide away because the map follows the device.
      tool.activated.addCallback(() => autoPanning.deactivate());
    }
    for (const tool of [shape, freehand, icon, label, measure, EditCommand]) {
      tool.activated.addCallback(() => this.begin(tool));
      tool.deactivated.addCallback(() => this.end(tool));
    }
    // It has a dialog of its own; the bar comes when that is closed.
    plan.dialogClosed.addCallback(() => this.begin(plan));
    plan.deactivated.addCallback(() => this.end(plan));
    for (const tool of [shape, freehand, icon, label, plan]) {
      tool.drawComplete.addCallback((record: DataRecord) => this.keep(tool, record));
    }
    measure.drawComplete.addCallback((record: DataRecord) => this.showMeasured(measure, record));
    EditCommand.editComplete.addCallback((set) => {
      const record = set.getEditRecord();
      if (record) this.unsent.set(record, set.getEditSymbolizers() ?? []);
      this.tellIfTooFar(set.getEditLayer());
    });
    EditCommand.storeFailed.addCallback((failed) => this.showRefused(failed));
    watchSending(() => this.findRefused());
    watchDiscards(() => this.findRefused());
    whenTurned(() => this.followTurn());
    selectionSet.collectionChanged.addCallback(() => this.updateSoon());
    selectionSet.geometryChanged.addCallback(() => this.updateSoon());
    selectionSet.recordUpdated.addCallback(() => this.updateSoon());
  }

  /**
   * The user wants to work on the map, which on a slow line begins later. The function tells whether he still does, and hasn't asked for
   * anything else or begun it since: that would end.
   */
  ask(): () => boolean {
    this.asked += 1;
    const own = this.asked;
    return () => own === this.asked;
  }

  /** Begins to draw or measure. A text comes with its words, a plan with its picture. */
  start(drawing: Drawing, target: Target | null, text?: string): void {
    const { tools } = this;
    this.clearScreen();
    this.drawing = drawing;
    this.words = text ?? '';
    this.guide = GUIDES[drawing];
    this.mapLayer = target?.mapLayer ?? null;
    const reference = target?.reference ?? null;
    const isMeasure = drawing.startsWith('measure');
    const kind = KINDS[drawing];
    const fill = kind === Polygon ? SHAPE_LOOKS.FILL_COLOR : undefined;
    const sketch = new SketchSymbolizer(fill, isMeasure ? lengthText : undefined);
    if (drawing === 'symbol') tools.icon.execute(this.mapLayer, reference);
    else if (drawing === 'text') tools.label.execute(this.mapLayer, reference, text);
    else if (drawing === 'byHand') tools.freehand.execute(reference, kind, []);
    else (isMeasure ? tools.measure : tools.shape).execute(reference, kind, [sketch]);
  }

  startPlan(picture: string, { reference, mapLayer }: Target): void {
    this.clearScreen();
    this.mapLayer = mapLayer;
    const { plan } = this.tools;
    plan.renderingProperties.IMAGE = picture;
    plan.execute(reference);
  }

  /** Begins to change the shape of a stored record. */
  edit(record: DataRecord, symbolizers: Symbolizer[], { reference, mapLayer }: Target): void {
    this.clearScreen();
    EditCommand.execute(record, mapLayer, reference, symbolizers);
  }

  /** Goes on with a path that the app has ended in the middle of. */
  resumePath(
    found: FoundDraft,
    { drawing, corners, words }: Extract<KeptShape, { drawing: Drawing }>,
    target: Target | null,
  ): void {
    this.start(drawing, target, words);
    this.keepShape(found);
    if (corners.length === 0) return;
    const tool = drawing.startsWith('measure') ? this.tools.measure : this.tools.shape;
    tool.resume(corners.map(([x, y]) => new Point(x, y)));
  }

  /** Goes on with a change of the shape that is being edited now. */
  resumeChange(found: FoundDraft, geometry: Geometry, looks?: string): void {
    this.keepShape(found);
    EditCommand.saveState();
    const memento = EditCommand.getMemento();
    memento.record?.val('GEOMETRY', geometry);
    const symbolizers = Symbolizer.getSymbolizers(looks);
    if (symbolizers?.length) memento.symbolizers = symbolizers;
    EditCommand.restoreState(memento);
    this.updateSoon();
  }

  private keepShape(former?: FoundDraft): void {
    const { selectionSet } = this.tools;
    const isShown = (record: DataRecord) =>
      record === selectionSet.getEditRecord() || record === selectionSet.getRecord(record.getKey());
    this.draft = new Draft('shape', (texts) => this.readShape(texts), former, isShown);
  }

  /** What there is of the shape; null before the first corner, and for what two taps bring back. */
  private readShape(texts: KeptTexts): Entered | null | undefined {
    const { active, geometry, corners, drawing, guide, words } = this;
    if (!active?.isActive()) return undefined;
    // `drawing` still tells what was drawn before.
    if (active === this.tools.plan) return null;
    const answers = writeDown([['Shape', String(geometry ?? '')]], texts);
    if (active === EditCommand) {
      const record = this.tools.selectionSet.getEditRecord();
      if (!record || !EditCommand.isChanged) return null;
      // A text or a box is turned by its looks.
      const looks = Symbolizer.serialize(this.tools.selectionSet.getEditSymbolizers() ?? []);
      const content: KeptShape = { record: writeDown(record, texts), looks };
      return { title: 'Changing a shape', content: content as any, answers };
    }
    if (drawing === 'text') {
      const content: KeptShape = { drawing, corners: [], words };
      return { title: words, content, answers: writeDown([['Text', words]], texts) };
    }
    if (!corners || guide.finishFrom === undefined) return null;
    const content: KeptShape = { drawing, corners: corners.map(({ x, y }) => [x, y]) };
    return { title: guide.title, content, answers };
  }

  /** The map is needed whole. */
  private clearScreen(): void {
    this.asked += 1;
    if (!CommandController.getActiveCommand('drawing')) this.tools.selectionSet.clear();
    // It comes back behind the tool.
    if (this.refused && !this.refused.isListed) this.left.push(this.refused);
    this.refused = null;
    dispatch(detailPanel.close());
    removeHiliteFeature();
    registryOf(this.tools.selectionSet.parentMap)?.getObjectByName('DisambiguationDialog')?.hideDisplay();
    dispatch(sidePanel.closeAll());
    dispatch(legend.close());
  }

  private begin(tool: UndoableCommand): void {
    // On a slow line they come while the first shape is drawn.
    useConfiguredUnits(() => this.updateSoon());
    this.active = tool;
    this.keepShape();
    // It says so before it is ready.
    queueMicrotask(() => this.update());
  }

  /** Some times a second at most, however many records change and however fast a finger moves. */
  private updateSoon(): void {
    if (this.isUpdating || !this.active) return;
    this.isUpdating = true;
    const update = () => {
      this.isUpdating = false;
      this.updated = performance.now();
      this.update();
    };
    const pause = this.updated + BAR_PACE - performance.now();
    if (pause > 0) setTimeout(update, pause);
    else requestAnimationFrame(update);
  }

  private end(tool: UndoableCommand): void {
    if (this.active !== tool) return;
    this.active = null;
    dispatch(hideDrawingBar());
    this.draft?.close();
    this.showLeft();
  }

  /** The bar may cover what can be reached only on the map: of a stored shape all corners, of a path the one to go on from. */
  private followTurn(): void {
    const points = this.active === EditCommand ? this.geometry?.getPoints() : this.corners?.slice(-1);
    if (this.active && points?.length) keepInSightAfterTurn(this.tools.map, points);
  }

  /** Of a path that is being drawn. Its last point follows the pointer. */
  private get corners(): Point[] | null {
    const { geometry } = this;
    return geometry instanceof LineString ? geometry.points.slice(0, -1) : null;
  }

  private get geometry(): Geometry | null {
    return this.tools.selectionSet.getRecord(0)?.val('GEOMETRY') ?? null;
  }

  private update(): void {
    const { active } = this;
    if (!active) return;
    if (!active.isActive()) {
      this.end(active);
      return;
    }
    this.draft?.changed();
    if (active === EditCommand) this.showEditing();
    else if (active === this.tools.plan) this.showPlan(this.tools.plan);
    else this.showDrawing(active as DrawCommand);
  }

  private showEditing(): void {
    const buttons = [
      this.cancelButton(() => EditCommand.discard()),
      this.undoButton(this.hasSteps),
      this.finishButton(true, () =>
        EditCommand.isChanged ? EditCommand.cancel(() => {}) : EditCommand.discard(),
      ),
    ];
    const measure = measureOf(this.geometry);
    const hint = this.geometry instanceof Point ? 'Drag it to its place' : 'Drag a point';
    dispatch(showDrawingBar({ title: 'Changing a shape', hint, measure, buttons }));
  }

  /** The first step is the beginning of the work. */
  private get hasSteps(): boolean {
    return (OperationManager.getCurrentGroup()?.getCount() ?? 0) > 1;
  }

  private showPlan(plan: AddImageOverlay): void {
    const buttons = [
      this.cancelButton(() => plan.giveUp()),
      this.undoButton(this.hasSteps),
      this.finishButton(true, () => plan.skip()),
    ];
    dispatch(showDrawingBar({ title: 'Set Control Points', hint: plan.nextStep(), measure: '', buttons }));
  }

  private showDrawing(tool: DrawCommand): void {
    const { title, first, next, finishFrom } = this.guide;
    const path = tool instanceof DrawGeometryCommand ? this.geometry : null;
    const corners = path && this.corners;
    const count = corners?.length ?? 0;
    const buttons = [this.cancelButton(() => tool.cancel(() => {})), this.undoButton(path !== null)];
    if (finishFrom !== undefined) {
      const finish = () => (tool as DrawGeometryCommand).finish();
      buttons.push(this.finishButton(count >= finishFrom, finish));
    }
    let measure = corners ? '' : measureOf(path);
    if (corners && finishFrom !== undefined && count >= finishFrom) {
      const isArea = finishFrom > 2;
      measure = measureOf(isArea ? new Polygon([...corners]) : new LineString(corners));
    }
    dispatch(showDrawingBar({ title, hint: path ? next : first, measure, buttons }));
  }

  private cancelButton(leave: () => void): DrawingBarButton {
    const onPress = () => {
      const { active } = this;
      if (this.stepsSoFar < WORTH_A_QUESTION) {
        leave();
        return;
      }
      confirmNatively(
        active === EditCommand ? 'The shape will be as it was.' : 'What you have drawn will be gone.',
        (button) => {
          if (button === 1 && this.active === active) leave();
        },
        active === EditCommand ? 'Discard your changes?' : 'Discard this drawing?',
        ['Discard', 'Keep'],
        true,
      );
    };
    return { label: 'Cancel', icon: 'times', onPress };
  }

  /** A measurement counts for none: it is over once it has been read. */
  private get stepsSoFar(): number {
    if (this.active === EditCommand) {
      if (EditCommand.isBeyondUndo) return WORTH_A_QUESTION;
      return (OperationManager.getCurrentGroup()?.getCount() ?? 1) - 1;
    }
    return this.drawing.startsWith('measure') ? 0 : (this.corners?.length ?? 0);
  }

  private undoButton(isPossible: boolean): DrawingBarButton {
    const onPress = () => {
      this.active?.settle();
      OperationManager.undo();
      this.update();
    };
    return { label: 'Undo', icon: 'undo', isResting: !isPossible, onPress };
  }

  private finishButton(isPossible: boolean, onPress: () => void): DrawingBarButton {
    return { label: 'Finish', icon: 'check', isMain: true, isResting: !isPossible, onPress };
  }

  // Storing

  private keep(tool: DrawCommand, record: DataRecord): void {
    const { selectionSet } = this.tools;
    const drawn = selectionSet.getSymbolizers(record.getKey()) ?? [];
    const symbolizers = drawn.filter((symbolizer) => !(symbolizer instanceof SketchSymbolizer));
    tool.settle();
    this.store(record, symbolizers, tool.layer);
    this.tellIfTooFar(tool.layer);
  }

  /** What was drawn stays in sight until its layer shows it. */
  private store(record: DataRecord, symbolizers: Symbolizer[], layer?: ResourceReference | null): void {
    const display = awaitDisplay(this.mapLayer);
    changeAndClose(
      [record],
      () => layer?.updateRecord(record, asItWas(record), symbolizers),
      (failure) => {
        if (!layer) return;
        if (failure === undefined) this.unsent.set(record, symbolizers);
        else this.showRefused({ record, symbolizers, layer });
      },
    );
    display(() => this.clearDrawn(record));
  }

  /** What was drawn large may vanish from the map as soon as its layer shows it, or rather doesn't. */
  private tellIfTooFar(layer: ResourceReference | null): void {
    const least = Number(layer?.zoomRange.min);
    if (this.tools.map.getZoom() < least) showToast('Your drawing is kept. Zoom in to see it on the map.');
  }

  /** Takes a drawing off that its layer shows by now, unless another tool works there. */
  private clearDrawn(record: DataRecord): void {
    // On a slow line its layer may tell so late that the shape has been refused by then.
    if (this.refused) return;
    const { selectionSet } = this.tools;
    const drawn = selectionSet.getRecord(record.getKey());
    if (drawn && !selectionSet.getEditRecord()) selectionSet.removeRecord(record.getKey());
    // Marks that belonged to it.
    if (!this.active && !selectionSet.getEditRecord()) selectionSet.clear();
  }

  /** What was stored on the device goes out later, and is refused later. */
  private findRefused(): void {
    if (this.active) return;
    if (this.refused?.isListed && !isRefused(this.refused.record)) {
      // It was sent or discarded from there. Sent, it may be refused once more.
      this.unsent.set(this.refused.record, this.refused.symbolizers);
      this.endRefused();
    }
    if (this.refused) return;
    const unsent = [...this.unsent].map(([record, symbolizers]) => ({ record, symbolizers }));
    const shape = this.left.shift() ?? unsent.find(({ record }) => isRefused(record));
    if (shape) this.showRefused(shape);
    else if (countEdits().waiting === 0) this.unsent.clear();
  }

  /** A shape is not stored: it stays in sight until the user says what is to become of it. */
  private showRefused({ record, symbolizers, layer }: Omit<RefusedShape, 'isListed'>): void {
    const isListed = isRefused(record);
    const shape = { record, symbolizers, layer, isListed };
    if (this.active || this.refused) {
      if (!isListed) this.left.push(shape);
      return;
    }
    this.unsent.delete(record);
    const { selectionSet } = this.tools;
    selectionSet.clear();
    selectionSet.addRecord(record, refusedLooks(record, symbolizers));
    this.refused = shape;
    const sendAgain = async () => {
      this.endRefused();
      if (!isListed) this.store(record, symbolizers, layer);
      else if (await sendRefused(record)) this.unsent.set(record, symbolizers);
      else this.showRefused(shape);
    };
    const discard = () => {
      this.endRefused();
      discardRefused(record);
    };
    const buttons: DrawingBarButton[] = [
      { label: 'Discard', icon: 'trash', onPress: discard },
      { label: 'Save again', icon: 'upload', isMain: true, onPress: sendAgain },
    ];
    // The map keeps it in sight, and gives its search back.
    if (isListed) buttons.unshift({ label: 'Later', icon: 'clock-o', onPress: () => this.endRefused() });
    const hint = 'The shape is not saved. It is still here.';
    dispatch(showDrawingBar({ title: 'Not saved', hint, measure: '', buttons }));
  }

  private endRefused(): void {
    this.refused = null;
    this.tools.selectionSet.clear();
    dispatch(hideDrawingBar());
    this.showLeft();
  }

  /** Whatever has just ended has yet to take its own shape away. */
  private showLeft(): void {
    if (this.left.length > 0) setTimeout(() => this.findRefused());
  }

  /** Nobody keeps a measurement, but it stays in sight until it has been read. */
  private showMeasured(tool: DrawCommand, record: DataRecord): void {
    const { selectionSet } = this.tools;
    const symbolizers = selectionSet.getSymbolizers(record.getKey()) ?? [];
    tool.settle();
    selectionSet.clear();
    if (OperationManager.isGroupOpen()) OperationManager.cancelOperationGroup();
    // The tool takes its own bar away first.
    setTimeout(() => {
      if (this.active || !measureOf(record.val('GEOMETRY'))) return;
      selectionSet.addRecord(record, symbolizers);
      let isRead = false;
      const end = () => {
        isRead = true;
        stopWatching();
        if (selectionSet.getRecord(record.getKey())) selectionSet.clear();
        if (!this.active) dispatch(hideDrawingBar());
      };
      // A tap on the map opens a card, which needs the place.
      const stopWatching = StoreManager.getStore().subscribe(() => {
        const isCardOpen = StoreManager.get('QEL.OVV.DetailPanel')?.status === detailPanel.DETAILPANEL_SHOW;
        if (isCardOpen || this.active) end();
      });
      const buttons = [{ label: 'Done', icon: 'check', isMain: true, onPress: end }];
      const show = () => {
        if (isRead) return;
        const measure = measureOf(record.val('GEOMETRY'));
        dispatch(showDrawingBar({ title: 'Measured', hint: 'Measured', measure, buttons }));
      };
      show();
      useConfiguredUnits(show);
    });
  }
}

const sessions = new WeakMap<QelMap, DrawingSession>();

export function drawingSessionOf(map: QelMap): DrawingSession {
  let session = sessions.get(map);
  if (!session) {
    session = new DrawingSession(map);
    sessions.set(map, session);
  }
  return session;
}
