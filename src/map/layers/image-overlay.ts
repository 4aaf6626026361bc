import { error } from '../../foundation/util/log.ts';
import { getMapView, type MapViewBox } from '../../foundation/util/map-element.ts';
import { Retry } from '../../platform/line/retry.ts';
import { EMPTY_IMAGE } from '../../platform/map-control/empty-image.ts';
import { mapControl } from '../../platform/map-control/map-control.ts';
import type { HandlerId } from '../../platform/map-control/types.ts';
import { PixelReference } from '../../resources/pixels.ts';
import { addCallback, removeCallback } from '../facade/callbacks.ts';
import type { LayerOverlay, QelMap } from '../object/types.ts';
import type { WmsLayer } from './wms-layer.ts';

/** What an image shows: the edges in degrees, and the size of the map. */
interface View extends MapViewBox {
  width: number;
  height: number;
}

function viewOf(map: QelMap): View {
  return { ...getMapView(map), width: map.getWidth(), height: map.getHeight() };
}

function isSameView(one: View, other: View | undefined): boolean {
  return (
    other !== undefined && Object.entries(one).every(([name, value]) => other[name as keyof View] === value)
  );
}

/** Servers refuse longer addresses. */
const LONGEST_ADDRESS = 8000;

/** Loads an image; a very long address is sent as a form. Gives the way to end it. */
function load(image: HTMLImageElement, address: string, fail: () => void): () => void {
  if (address.length <= LONGEST_ADDRESS) {
    image.src = address;
    return () => {
      image.onload = image.onerror = null;
      // The browser would never let go of an image without an address.
      image.src = EMPTY_IMAGE;
    };
  }
  const request = new AbortController();
  loadByForm(image, address, request.signal).catch((failure) => {
    if (request.signal.aborted) return;
    error(failure);
    fail();
  });
  return () => request.abort();
}

async function loadByForm(image: HTMLImageElement, address: string, signal: AbortSignal): Promise<void> {
  const mark = address.indexOf('?');
  const answer = await fetch(address.slice(0, mark), {
    method: 'POST',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
    body: address.slice(mark + 1),
    signal,
  });
  if (!answer.ok) throw new Error(`No map image: ${answer.status} from ${address.slice(0, mark)}`);
  const copy = URL.createObjectURL(await answer.blob());
  const forget = () => URL.revokeObjectURL(copy);
  image.addEventListener('load', forget);
  image.addEventListener('error', forget);
  image.src = copy;
}

/**
 * The image of a layer on the map. While the view moves, the image stays on its ground; when the view has come to rest,
 * a new one is asked for and takes its place when it arrives.
 */
export class ImageOverlay implements LayerOverlay {
  readonly element = document.createElement('div');
  private image = new Image();
  /** The view of the image on show. */
  private shownView?: View;
  private requestedView?: View;
  private stopLoading?: () => void;
  private handlers: HandlerId[] = [];
  private isRemoved = false;
  private readonly retry = new Retry(() => this.request());
  private readonly map: QelMap;

  constructor(
    private readonly layer: WmsLayer,
    private readonly parameters: { [name: string]: any },
    zIndex?: number | null,
  ) {
    this.map = layer._map!;
    this.element.id = `${layer.id}_MAPLAYER`;
    this.element.style.cssText =
      'display: block; position: absolute; left: 0; top: 0; transform-origin: 0 0; will-change: transform; pointer-events: none';
    if (zIndex != null) this.element.style.zIndex = String(zIndex);
  }

  /** Goes on showing the image of the overlay before this one until its own arrives. */
  continueFrom({ image, shownView }: ImageOverlay): void {
    this.image = image;
    this.shownView = shownView;
  }

  onAdd(): void {
    this.element.append(this.image);
    this.place();
    this.redraw();
    this.layer.onSetHtmlElement(this.map, this);
  }

  onLoad(): void {
    if (this.isRemoved) return;
    const { map } = this;
    map.putInCollection(this.element, this.layer.isAboveLabels());
    if (this.requestedView && !isSameView(viewOf(map), this.requestedView)) this.redraw();
    const place = () => this.place();
    const redraw = () => this.redraw();
    this.handlers = [
      addCallback(map, 'viewchange', place),
      addCallback(map, 'mapresize', place),
      addCallback(map, 'viewchangeend', redraw),
      addCallback(map, 'resizeend', redraw),
    ];
  }

  onRemove(): void {
    this.isRemoved = true;
    this.retry.stop();
    this.stopLoading?.();
    for (const handler of this.handlers) removeCallback(handler);
    this.element.remove();
  }

  private redraw(): void {
    const { layer, map } = this;
    layer._notify('onStartValidate');
    this.retry.stop();
    this.stopLoading?.();
    this.stopLoading = undefined;
    const isShown =
      layer.visibility === true && layer._resourceReferences.some((reference) => reference.isVisible(map));
    this.image.style.visibility = isShown ? 'visible' : 'hidden';
    if (isShown) this.request();
    else {
      this.requestedView = undefined;
      layer._notify('onDisplayComplete', { success: true });
    }
    layer._clean();
  }

  private request(): void {
    const view = viewOf(this.map);
    this.requestedView = view;
    this.parameters.view = view;
    this.layer._drawAddon(this.parameters, () => {
      // The connection may have taken its time.
      if (this.isRemoved || this.requestedView !== view) return;
      this.loadImage(view);
      this.layer._notify('onEndValidate');
    });
  }

  private loadImage(view: View): void {
    const image = new Image();
    image.alt = '';
    // The new image replaces the old one within a frame, and is unpacked before, beside the page's work.
    image.decoding = 'sync';
    const show = () => {
      if (this.isRemoved || this.requestedView !== view) return;
      this.retry.succeeded();
      // From now on it is the image on show, which stays when the next one is asked for.
      this.stopLoading = undefined;
      image.style.cssText = `display: block; width: ${view.width}px; height: ${view.height}px`;
      this.image.replaceWith(image);
      this.image = image;
      this.shownView = view;
      this.place();
      const isEmpty = image.naturalWidth === 1 && image.naturalHeight === 1;
      this.layer._notify('onDisplayComplete', { success: !isEmpty });
    };
    // The image before it stays on show meanwhile.
    const fail = () => {
      if (!this.isRemoved && this.requestedView === view) this.retry.failed();
    };
    image.onload = () => image.decode().then(show, show);
    image.onerror = fail;
    this.stopLoading = load(image, this.layer.srcUrl, fail);
  }

  /** Puts the image on its ground. Runs with every step of a moving view, so the page is neither read nor laid out. */
  private place(): void {
    if (!this.shownView) return;
    const { xMin, xMax, yMin, yMax, width, height } = this.shownView;
    const { Location } = mapControl();
    const northwest = this.map.tryLocationToPixel(new Location(yMax, xMin), PixelReference.Control);
    const southeast = this.map.tryLocationToPixel(new Location(yMin, xMax), PixelReference.Control);
    if (!northwest || !southeast) return;
    // An image at rest lies exactly on the screen's pixels, else it would be blurred.
    const position = [northwest.x, northwest.y].map((pixels) => `${pixels.toFixed(2)}px`);
    const stretch = [(southeast.x - northwest.x) / width, (southeast.y - northwest.y) / height];
    this.element.style.transform = `translate(${position}) scale(${stretch.map((part) => part.toFixed(6))})`;
  }
}
