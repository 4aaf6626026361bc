/*
 * Lays a picture over the map as a box record in the selection set, and fits it by four taps: a
 * point of the picture, its place, a second point and its place. The first place moves the
 * picture; the second scales and turns it about the first point. activate leads through loadImage
 * or beginAnew to begin, which starts the input, and deactivate ends it and keeps or clears the
 * records. clickCount tells what the next tap means and is restored by undo together with
 * controlPoints.
 */
import { QelEvent } from '../../foundation/events/event.ts';
import { ApplicationObjectNames, registryOf } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import { clone } from '../../foundation/util/copies.ts';
import { Bounds } from '../../geometry/bounds.ts';
import { getUnrotatedPosition } from '../../geometry/plane.ts';
import { Point } from '../../geometry/point.ts';
import type { PlanePoint } from '../../geometry/types.ts';
import { addCallback, removeCallback } from '../../map/facade/callbacks.ts';
import { keptPictureAt } from '../../offline/kept-files/kept-pictures.ts';
import type { MapPointerEvent } from '../../platform/map-control/types.ts';
import { type Dialog, openDialog } from '../../platform/widgets/dialog.ts';
import { tellWhenSlow } from '../../platform/widgets/slow-notice.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import type { Record } from '../../records/record.ts';
import { latLngToPixel, pixelToLatLng } from '../../resources/pixels.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import { DrawType } from '../../styles/symbolizers/draw-type.ts';
import type { Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import type { CollectionChange } from '../editing/drawn-records.ts';
import { HANDLE_SIZE, LAST_CORNER } from '../editing/handle-looks.ts';
import { AnchorHandle } from '../editing/handles.ts';
import type { SelectionSet } from '../editing/selection-set.ts';
import { sizeOnMap } from '../shapes/box-on-map.ts';
import { wholeNumber } from '../shapes/canvas-shape.ts';
import { geometryOf } from '../symbolizers/basic-symbolizer.ts';
import { ImageSymbolizer } from '../symbolizers/image-symbolizer.ts';
import { type Answer, DrawCommand } from './draw-command.ts';
import {
  boxAt,
  directionOf,
  distanceOf,
  fitIntoView,
  type ImageSize,
  isLimitedByWidth,
  pixelInImage,
  pixelInTurnedImage,
} from './image-fitting.ts';
import { ImageOverlayMemento } from './overlay-memento.ts';
import { isTouchDevice, showCursor, takePointer } from './pointer-input.ts';

/** Opacities in percent: while the image is placed, and while the ground below it is looked at. */
const PLACING = 80;
const FADED = 20;

/**
 * Keys of the two helper records, which lie in the selection set beside the image and are looked
 * up there by these names.
 */
const ARROW = 'TranslateArrow';
const PIN = 'ControlPoint';

/** Pixels between two points from which a scale can be told. */
const LEAST_DISTANCE = 5;
/** Degrees that nobody sees. */
const LEAST_TURN = 0.5;

const ON_IMAGE = 'Please select a point on the image.';
const ON_MAP = 'Now select the corresponding point on the map.';
const AGAIN_ON_IMAGE = 'Please select another point on the image.';

/** Lays an image over the map, and fits it to the ground by two points of it and their places. */
export class AddImageOverlay extends DrawCommand {
  /** The chosen points, as fractions of the image from its left and its top. */
  controlPoints: PlanePoint[] = [];
  /** The user has closed the dialog, and the tool goes on without it. */
  readonly dialogClosed = new QelEvent<AddImageOverlay>();
  /** How many of the four points are chosen: first one on the image, then its place, and so again. */
  private clickCount = 0;
  /**
   * The picture's own pixels, needed for its proportions. For an image that is fitted anew, its
   * size on the map takes their place.
   */
  private image: ImageSize = { width: 1, height: 1 };
  /** Pixels that the image covers now. */
  private size: ImageSize = { width: 1, height: 1 };
  /**
   * The opacity to give back at the end, put aside while PLACING and FADED are shown.
   */
  private opacity: unknown;
  /**
   * False for an image that already had a place on the ground when the tool started, so followView
   * doesn't move it into the middle.
   */
  private isNew = true;
  /**
   * The zoom at which followView last took note of the size.
   */
  private zoom = 0;
  /**
   * Remembered so that the arrow can be aimed again when the view moves without the pointer.
   */
  private lastPointer: MapPointerEvent | null = null;
  private dialog: Dialog | null = null;
  /** The image that is loaded for this start; another start or an end takes it away. */
  private loading: HTMLImageElement | null = null;
  /**
   * Does nothing until startInput puts the real release here, so deactivate can call it at any
   * time.
   */
  private releaseInput = () => {};

  constructor(
    selectionSet: SelectionSet,
    renderingProperties?: unknown,
    transactOnComplete?: unknown,
    saveState?: unknown,
  ) {
    // Undo is on unless saveState is exactly false, while transactOnComplete has to be exactly
    // true.
    super(
      'AddImageOverlay',
      selectionSet,
      renderingProperties,
      { IMAGE: 'PUBLIC_FOLDER/Symbols/Shapes_Solid/circle1.svg', OPACITY: 50 },
      { isUndoable: saveState !== false, transactOnComplete: transactOnComplete === true },
    );
  }

  /** @param params the layer, and to fit an image anew its record with its symbolizers */
  override activate(params: unknown[] = []): void {
    const [layer, record, symbolizers] = params;
    this.layer = (layer as ResourceReference) ?? null;
    this.clickCount = 0;
    this.controlPoints = [];
    const given = (record as Record) ?? null;
    const box = given && geometryOf(given);
    // A record that has a box is fitted where it lies. Without a box, or without a record, the
    // picture has to be loaded first, since its size decides the box.
    if (box instanceof Bounds) this.beginAnew(given, box, symbolizers as Symbolizer[]);
    else this.loadImage(given ?? this.makeRecord(Bounds.TYPE));
  }

  private beginAnew(record: Record, box: Bounds, symbolizers: Symbolizer[]): void {
    this.size = sizeOnMap(this.map, box);
    this.image = this.size;
    this.isNew = false;
    this.begin(record, symbolizers);
  }

  private loadImage(record: Record): void {
    const image = new Image();
    this.loading = image;
    image.addEventListener('load', () => {
      // The event comes later, when the tool may have been cancelled or started with another
      // picture. Then this one must not begin.
      if (this.loading !== image) return;
      this.loading = null;
      // A picture that tells no size of its own gives 0, and the 1 keeps later divisions by it
      // possible.
      this.image = { width: image.naturalWidth || 1, height: image.naturalHeight || 1 };
      this.isNew = true;
      const { box, size } = fitIntoView(this.map, this.image);
      this.size = size;
      record.val('GEOMETRY', box);
      record.val('DRAW_TYPE', DrawType.ImageOverlay);
      // begin writes PLACING into the symbolizer, and the copy keeps that out of the tool's own
      // renderingProperties.
      this.begin(record, [new ImageSymbolizer(clone(this.renderingProperties))]);
      this.activated._notify(this);
    });
    image.addEventListener('error', async () => {
      // A kept picture is tried before the user is told. Setting `src` again runs these same
      // listeners, so a kept picture that loads goes on like any other.
      const kept = image.src.startsWith('data:') ? undefined : await keptPictureAt(image.src);
      // Checked after the wait, because the tool may have ended or started again while the kept
      // picture was looked up.
      if (this.loading !== image) return;
      if (kept) {
        image.src = kept;
        return;
      }
      this.loading = null;
      showToast('The image could not be loaded. Check the connection and try again.');
    });
    image.src = this.imageAddress();
    const endNotice = tellWhenSlow('Getting the picture…');
    // Either outcome ends the notice. Loading events don't fire before this code has returned, so
    // adding the listeners after `src` is set is early enough.
    for (const outcome of ['load', 'error']) image.addEventListener(outcome, endNotice, { once: true });
  }

  private imageAddress(): string {
    const path = String(this.renderingProperties.IMAGE);
    // The ending decides the service, in capitals or not: `Plan.svg` goes to the rasterizer and
    // `Plan.png` to the file service.
    const page = /\.svg$/i.test(path)
      ? `${ImageSymbolizer.SVG_RASTERIZER_SERVICE}url=`
      : `${ImageSymbolizer.FILE_SERVICE}file=`;
    const id = registryOf(this.map)?.getObjectByName(ApplicationObjectNames.CONNECTION_ID) ?? '';
    const connection = Connections[id];
    const address = (connection?.getBaseUrl() ?? '') + page + encodeURIComponent(path);
    // Without a connection the address has no base in front and is used as it is.
    return connection?.finalizeUrl(address) ?? address;
  }

  private begin(record: Record, symbolizers: Symbolizer[]): void {
    this.inStep(() => {
      const { renderingProperty } = symbolizers[0];
      // Has to be read before the next line overwrites it; skip and stretchTo give it back.
      this.opacity = renderingProperty.OPACITY;
      renderingProperty.OPACITY = PLACING;
      this._record = record;
      this.selectionSet.addRecord(record, symbolizers, this.savesState);
    });
    // Comes after the record was added, so followRecord doesn't hear of that change. This is why
    // `_record` is set by hand above.
    this.startInput();
  }

  /** Runs a step that can be undone. Who stores the image ends the last one. */
  private inStep(run: () => void, ends = true): void {
    if (!this.savesState) {
      run();
      return;
    }
    this.openGroup();
    // Saved before the step runs, since afterwards clickCount and controlPoints already hold the
    // new values.
    const operation = this.saveState(null, false);
    run();
    // skip and stretchTo pass transactOnComplete as `ends`, so without that option their last
    // operation is left open here.
    if (ends) OperationManager.endOperation(operation);
  }

  // Input

  private startInput(): void {
    const { map, selectionSet } = this;
    this._active = true;
    this.zoom = map.getZoom();
    const restoreCursor = showCursor(map, 'pointer');
    const letGo = takePointer(map, {
      onmousepause: null,
      onmouseclick: (event) => this.tap(event),
      onmousemove: (event) => {
        this.lastPointer = event;
        this.aimArrow();
      },
    });
    const follow = selectionSet.collectionChanged.addCallback((change: CollectionChange) =>
      this.followRecord(change),
    );
    // giveUp sets `_record` to null, so when setMemento starts the input again, the image has to
    // be found in the set.
    this._record ??= this.findImage();
    const viewChanged = addCallback(map, 'viewchangeend', () => this.followView());
    this.showDialog();
    this.releaseInput = () => {
      // The release replaces itself first, so a second call doesn't take the same callbacks away
      // twice.
      this.releaseInput = () => {};
      selectionSet.collectionChanged.removeCallback(follow);
      letGo();
      removeCallback(viewChanged);
      restoreCursor();
    };
  }

  private followRecord({ newItems, oldItems }: CollectionChange): void {
    // The arrow and the pin are points, so a box is enough to tell the image from the helpers.
    const changed = newItems?.find((record) => geometryOf(record) instanceof Bounds);
    if (changed) this._record = changed;
    else if (!newItems && oldItems?.some((record) => geometryOf(record) instanceof Bounds))
      this._record = null;
  }

  private findImage(): Record | null {
    for (let place = 0; place < this.selectionSet.getRecordCount(); place++) {
      const record = this.selectionSet.getRecord(place)!;
      if (geometryOf(record) instanceof Bounds) return record;
    }
    return null;
  }

  private get box(): Bounds | null {
    const geometry = this._record && geometryOf(this._record);
    return geometry instanceof Bounds ? geometry : null;
  }

  private get symbolizers(): Symbolizer[] {
    return this.selectionSet.getSymbolizers(this._record?.getKey()) ?? [];
  }

  private get northwest(): Point {
    // Throws without a box, so tap and followView check for one before anything here is used.
    return latLngToPixel(this.map, this.box!.getNorthWest());
  }

  /** Until it has a place on the ground, a new image stays in the middle of the view. */
  private followView(): void {
    const { map, box, _record: record } = this;
    if (!box || !record) return;
    if (this.isNew && this.clickCount < 2) {
      const { box: fitted, size } = fitIntoView(map, this.image);
      this.size = size;
      // The box is changed in place and not added anew, so following the view makes no undo step.
      // That is why draw has to be called by hand.
      box.setBounds(fitted.xMin, fitted.yMin, fitted.xMax, fitted.yMax);
      this.selectionSet.draw(String(record.getKey()));
      this.moveArrow();
    } else if (map.getZoom() !== this.zoom) {
      this.zoom = map.getZoom();
      const { width, height } = sizeOnMap(map, box);
      const { image } = this;
      // One side is measured and the other worked out from the picture's proportions, so that
      // rounding doesn't distort them. A picture of 200 by 100 that is now 540 wide becomes 270
      // high.
      this.size = isLimitedByWidth(map, image)
        ? { width, height: Math.round((width * image.height) / image.width) }
        : { width: Math.round((height * image.width) / image.height), height };
      this.selectionSet.draw(String(record.getKey()));
    }
  }

  private moveArrow(): void {
    const arrow = this.selectionSet.getRecord(ARROW);
    if (!arrow) return;
    // followView calls this only before the first place is chosen, so an arrow that exists belongs
    // to the first point.
    const start = pixelInImage(this.northwest, this.size, this.controlPoints[0]);
    arrow.setByName('GEOMETRY', pixelToLatLng(this.map, start));
    this.selectionSet.draw(ARROW);
    this.aimArrow();
  }

  private aimArrow(): void {
    const arrow = this.selectionSet.getRecord(ARROW);
    if (!arrow || !this.lastPointer || isTouchDevice()) return;
    const start = latLngToPixel(this.map, geometryOf(arrow) as Point);
    const end = latLngToPixel(this.map, this.lastPointer);
    for (const { renderingProperty } of this.selectionSet.getSymbolizers(ARROW) ?? []) {
      // The arrow is two pixels shorter than the distance, but not below zero: 100 gives 98, and 1
      // gives 0.
      renderingProperty.WIDTH = Math.round(Math.max(0, distanceOf(start, end) - 2));
      renderingProperty.ANGLE = Math.round(directionOf(start, end));
    }
    this.selectionSet.draw(ARROW);
  }

  // The four points

  private tap(event: MapPointerEvent): void {
    if (!this.box) return;
    const pixel = latLngToPixel(this.map, event);
    // At 1 and 3 a place on the map is due, at 0 and 2 a point on the picture. From 4 on taps do
    // nothing.
    if (this.clickCount === 1) this.moveOnto(pixel);
    else if (this.clickCount === 3) this.stretchTo(pixel);
    else if (this.clickCount < 4) this.chooseOnImage(pixel);
  }

  private chooseOnImage(pixel: Point): void {
    const { width, height } = this.size;
    const { ANGLE, ORIGIN } = this.symbolizers[0]?.renderingProperty ?? {};
    const corner = this.northwest;
    // The tap is turned back to where it would lie on the upright picture. This works on a clone,
    // because the arrow below still needs the pixel that was tapped.
    const upright = pixel.getClone();
    const angle = wholeNumber(ANGLE);
    if (angle) getUnrotatedPosition(upright, corner, width, height, angle, ORIGIN);
    const [x, y] = [upright.x - corner.x, upright.y - corner.y];
    // Written as a negation so that a coordinate that isn't a number counts as outside too.
    if (!(x >= 0 && x < width && y >= 0 && y < height)) return;
    // The fractions run from 0 at the first pixel to 1 at the last, hence the minus one: with a
    // width of 270, pixel 269 gives 1.
    const point = { x: x / (width - 1), y: y / (height - 1) };
    const [first] = this.controlPoints;
    // Two points in one place tell no scale.
    if (this.clickCount === 2) {
      const between = distanceOf({ x, y }, { x: first.x * (width - 1), y: first.y * (height - 1) });
      if (between < LEAST_DISTANCE) return;
    }
    this.inStep(() => {
      // The count is 0 or 2 here, which gives the places 0 and 1. It must be raised only
      // afterwards.
      this.controlPoints[this.clickCount / 2] = point;
      this.clickCount += 1;
      this.showAgain(this._record!, { OPACITY: FADED });
      const arrow = this.selectionSet.getNewRecord();
      arrow.val('ID', ARROW);
      arrow.val('GEOMETRY', pixelToLatLng(this.map, pixel));
      this.selectionSet.addRecord(arrow, [this.makeArrow()], this.savesState);
    });
    this.tellNext();
  }

  /** From the chosen point to the pointer. A finger is nowhere between two taps, so there the point itself is marked. */
  private makeArrow(): ImageSymbolizer {
    if (isTouchDevice()) {
      return new ImageSymbolizer({ IMAGE: LAST_CORNER, WIDTH: HANDLE_SIZE, HEIGHT: HANDLE_SIZE });
    }
    const folder = registryOf(this.map)?.getObjectByName(ApplicationObjectNames.IMAGE_LOCATION) ?? '';
    // Anchor and origin both lie in the middle of the left edge, so the arrow starts at the chosen
    // point and turns about it. Its width stays 0 until aimArrow gives it a length.
    return new ImageSymbolizer({
      IMAGE: `${folder}long_arrow.png`,
      WIDTH: 0,
      HEIGHT: 30,
      ANCHOR_POINT: new Point(0, 0.5, true),
      ORIGIN: new Point(0, 0.5, true),
    });
  }

  /** Puts the image on the selection set once more, with its looks changed and in another place when one is given. */
  private showAgain(record: Record, changes: { [name: string]: unknown }, box?: Bounds): void {
    // Clones take the new looks, so that the symbolizers already in the set keep the old ones for
    // undo.
    const symbolizers = this.symbolizers.map((symbolizer) => symbolizer.getClone());
    for (const { renderingProperty } of symbolizers) {
      for (const [name, value] of Object.entries(changes)) {
        // An undefined value takes the property away, which is how stretchTo drops an angle too
        // small to be seen.
        if (value === undefined) delete renderingProperty[name];
        else renderingProperty[name] = value;
      }
    }
    // Only a new place needs a new record; the earlier one then keeps its own box.
    const changed = box ? record.clone() : record;
    if (box) changed.val('GEOMETRY', box);
    this._record = changed;
    this.selectionSet.addRecord(changed, symbolizers, this.savesState);
  }

  private moveOnto(target: Point): void {
    const { ANGLE, ORIGIN } = this.symbolizers[0]?.renderingProperty ?? {};
    const corner = this.northwest;
    const [point] = this.controlPoints;
    const place = pixelInTurnedImage(corner, this.size, point, wholeNumber(ANGLE) ?? 0, ORIGIN);
    // The corner moves as far as the chosen point has to. With the point at 50,50 and the target
    // at 60,70, a corner at 15,33 goes to 25,53.
    const moved = { x: corner.x + target.x - place.x, y: corner.y + target.y - place.y };
    this.inStep(() => {
      this.clickCount = 2;
      this.showAgain(this._record!, { OPACITY: PLACING }, boxAt(this.map, moved, this.size));
      this.selectionSet.removeRecord(ARROW, this.savesState);
      const pin = this.selectionSet.getNewRecord();
      pin.val('ID', PIN);
      // The pin holds the first place on the ground and not in pixels, so stretchTo can start from
      // it even after the view has moved.
      pin.val('GEOMETRY', pixelToLatLng(this.map, target));
      pin.val('TYPE', AnchorHandle.TYPE);
      this.selectionSet.addRecord(pin, null, this.savesState);
    });
    this.tellNext();
  }

  /** Scales and turns the image about its first point until the second one lies where it belongs. */
  private stretchTo(target: Point): void {
    const pin = this.selectionSet.getRecord(PIN);
    if (!pin) return;
    const fixed = latLngToPixel(this.map, geometryOf(pin) as Point);
    const wanted = distanceOf(fixed, target);
    // Too near the first place there is no usable direction or scale. The tap is ignored and the
    // tool goes on waiting.
    if (wanted < LEAST_DISTANCE) return;
    const [first, second] = this.controlPoints;
    const ratio = this.size.height / this.size.width;
    // The root is the distance between the two points for a picture one pixel wide. Points at 0,0
    // and 0.5,0 that shall lie 200 pixels apart need a width of 400, and with a ratio of 0.5 a
    // height of 200. chooseOnImage keeps the points apart, so the root isn't zero.
    const width = wanted / Math.hypot(second.x - first.x, (second.y - first.y) * ratio);
    const size = { width, height: width * ratio };
    // Worked back from the fixed place, so that the first point lies on it at the new size. As it
    // also becomes the ORIGIN, turning doesn't move it away.
    const corner = {
      x: fixed.x - (size.width - 1) * first.x,
      y: fixed.y - (size.height - 1) * first.y,
    };
    // Measured against the upright picture, so the result replaces an earlier ANGLE and isn't
    // added to it. A second point to the right of the first whose place is straight below gives
    // 90.
    const turn = directionOf(fixed, target) - directionOf(fixed, pixelInImage(corner, size, second));
    this.inStep(() => {
      this.clickCount = 4;
      this.selectionSet.removeRecord(ARROW, this.savesState);
      const looks = {
        OPACITY: this.opacity,
        ORIGIN: new Point(first.x, first.y, true),
        ANGLE: Math.abs(turn) > LEAST_TURN ? Math.round(turn) : undefined,
      };
      this.showAgain(this._record!, looks, boxAt(this.map, corner, size));
    }, this.options.transactOnComplete);
    this.deactivate();
  }

  // The dialog

  private showDialog(): void {
    // Not modal, since the map has to take taps while the dialog is open.
    this.dialog = openDialog({
      title: 'Set Control Points',
      content: this.nextStep(),
      isModal: false,
      className: 'is-beside-work',
      buttons: [
        { label: 'Skip', onPress: () => this.skip() },
        { label: 'Cancel', onPress: () => this.giveUp() },
      ],
      onClose: (dialog) => {
        // deactivate clears the field before it removes the dialog, so dialogClosed tells only of
        // a dialog closed while the tool was still using it.
        if (this.dialog !== dialog) return;
        this.dialog = null;
        this.dialogClosed._notify(this);
      },
    });
  }

  /** What the user has to do now. */
  nextStep(): string {
    if (this.clickCount === 2) return AGAIN_ON_IMAGE;
    return this.clickCount % 2 === 1 ? ON_MAP : ON_IMAGE;
  }

  private tellNext(): void {
    this.dialog?.setContent(this.nextStep());
  }

  /** Keeps the image as it lies. */
  skip(): void {
    this.inStep(() => {
      for (const { renderingProperty } of this.symbolizers) renderingProperty.OPACITY = this.opacity;
    }, this.options.transactOnComplete);
    this.deactivate();
  }

  giveUp(): void {
    // Without a record deactivate doesn't count the drawing as complete and empties the selection
    // set, arrow and pin included.
    this._record = null;
    this.deactivate();
  }

  override cancel(callback?: Answer): void {
    // What comes late must not start beside another tool.
    this.loading = null;
    super.cancel(callback);
  }

  override deactivate(callback?: Answer): void {
    // Released first, so that emptying the set below no longer reaches followRecord.
    this.releaseInput();
    // Complete only with an image, without a callback waiting for an answer, and not while an undo
    // step is being restored.
    this._drawingComplete = !callback && this._record !== null && !this.isRestoring;
    if (!this._drawingComplete) this.selectionSet.clearRecords();
    const { dialog } = this;
    this.dialog = null;
    dialog?.remove();

    const isInGroup = this.savesState && OperationManager.isGroupOpen();
    this.end(isInGroup, () => OperationManager.endOperationGroup(), callback);
  }

  /** Who listens stores the image, whoever ends the group. */
  protected override get handsOn(): boolean {
    return true;
  }

  // Undo

  override getMemento(): any {
    return new ImageOverlayMemento(this.layer, this.controlPoints, this.clickCount, this._active);
  }

  protected override setMemento(memento: any): void {
    const { layer, controlPoints, clickCount, active } = memento as ImageOverlayMemento;
    // Going back to before the start ends the tool. Going forward again starts only the input, as
    // the picture needn't be loaded a second time.
    if (!active && this._active) this.giveUp();
    else if (active && !this._active) {
      this.isNew = true;
      this.startInput();
    }
    this.layer = layer;
    // Copied, because chooseOnImage writes into this array and would otherwise change the memento
    // too.
    this.controlPoints = controlPoints.map(({ x, y }) => ({ x, y }));
    this.clickCount = clickCount;
    // startInput opens the dialog while the old clickCount still stands, so its text is set again
    // once the restored one is in place.
    this.tellNext();
  }
}
