import { addCallback, notify, removeCallback } from '../../map/facade/callbacks.ts';
import { mapControl } from '../../platform/map-control/map-control.ts';
import type {
  ControlMap,
  ControlMapEvents,
  CustomOverlay,
  HandlerId,
  MapPointerEvent,
} from '../../platform/map-control/types.ts';
import { PixelReference } from '../../resources/pixels.ts';
import type { Pushpin } from './pushpin.ts';

export interface FeatureLayer extends CustomOverlay {
  container: HTMLElement;
  add(pushpin: Pushpin): void;
  remove(pushpin: Pushpin | string): void;
  /** Brings every pin to where its location is now. */
  updatePositions(): void;
}

/** The page's events on a pin, and the map's own that they become. */
const FORWARDED = {
  mousedown: 'mousedown',
  mouseup: 'mouseup',
  mousemove: 'mousemove',
  touchstart: 'mousedown',
  touchmove: 'mousemove',
  touchend: 'mouseup',
  touchcancel: 'mouseup',
} as const;

const SECONDARY_BUTTON = 2;

/** Position on the page; of a finger that has just left, where it was. */
function pagePositionOf(event: MouseEvent | TouchEvent): { pageX: number; pageY: number } {
  return 'touches' in event ? (event.touches[0] ?? event.changedTouches[0]) : event;
}

/**
 * The map of each pin whose input is told to it. It stays when the pin is removed: a finger goes on telling the element on
 * which it came down, also when that has left the page.
 */
const mapsOfPins = new WeakMap<HTMLElement, ControlMap>();

/** Tools hear what happens on a pin as the map's own events. */
function wire(map: ControlMap, element: HTMLElement): void {
  const isWired = mapsOfPins.has(element);
  mapsOfPins.set(element, map);
  if (isWired) return;
  for (const name of Object.keys(FORWARDED) as (keyof typeof FORWARDED)[]) {
    element.addEventListener(name, (event) => forward(mapsOfPins.get(element)!, event), { passive: false });
  }
  // The right button has no menu of the page here.
  element.addEventListener('contextmenu', (event) => event.preventDefault());
}

/** Pins on which a finger has come down, and of which the map still hears. */
const pressed = new WeakSet<EventTarget>();

function forward(map: ControlMap, event: MouseEvent | TouchEvent): void {
  if ('touches' in event && !isOneFinger(map, event)) return;
  if (event.cancelable) event.preventDefault();
  if ('button' in event && event.button === SECONDARY_BUTTON) return;
  tell(map, FORWARDED[event.type as keyof typeof FORWARDED], event, event);
}

function tell(
  map: ControlMap,
  name: keyof ControlMapEvents,
  event: MouseEvent | TouchEvent,
  originalEvent: MouseEvent | TouchEvent,
): void {
  const { pageX, pageY } = pagePositionOf(event);
  const mapEvent: MapPointerEvent = {
    getX: () => pageX - map.getPageX() - map.getWidth() / 2,
    getY: () => pageY - map.getPageY() - map.getHeight() / 2,
    originalEvent,
  };
  notify(map, name, mapEvent);
}

/**
 * Whether the map is to hear of a touch. Two fingers zoom it: the press of the first ends then, as it does with a phone call,
 * and the map is told so with a release that is no tap.
 */
function isOneFinger(map: ControlMap, event: TouchEvent): boolean {
  const pin = event.currentTarget!;
  const leaving = event.type === 'touchend' ? event.changedTouches.length : 0;
  const isAlone = event.touches.length + leaving <= 1 && event.type !== 'touchcancel';
  if (isAlone && event.type === 'touchstart') pressed.add(pin);
  const wasPressed = pressed.has(pin);
  if (!isAlone || event.type === 'touchend') pressed.delete(pin);
  if (!isAlone && wasPressed) {
    const { clientX, clientY } = event.touches[0] ?? event.changedTouches[0];
    const end = new PointerEvent('pointercancel', { pointerType: 'touch', clientX, clientY });
    tell(map, 'mouseup', event, end);
  }
  return isAlone && wasPressed;
}

/** The control's classes exist only once the control is loaded, so this one is made on first use. */
function makeFeatureLayerClass() {
  return class FeatureLayer extends mapControl().CustomOverlay {
    readonly container = document.createElement('div');
    private readonly pins = new Map<string, Pushpin>();
    private handlers: HandlerId[] = [];

    constructor(id?: string | null) {
      super({ beneathLabels: false });
      if (id) this.container.id = id;
    }

    override onAdd(): void {
      const { style } = this.container;
      style.position = 'absolute';
      style.left = '0';
      style.top = '0';
      this.setHtmlElement(this.container);
    }

    override onLoad(): void {
      const map = this.getMap();
      if (!map) return;
      const update = () => this.updatePositions();
      this.handlers = (['viewchange', 'mapresize', 'viewchangeend'] as const).map((name) =>
        addCallback(map, name, update),
      );
      update();
    }

    override onRemove(): void {
      for (const handler of this.handlers) removeCallback(handler);
      this.handlers = [];
    }

    add(pushpin: Pushpin): void {
      if (!this.pins.has(pushpin.id)) {
        this.pins.set(pushpin.id, pushpin);
        pushpin.locationChanged.addCallback(() => {
          // What is dragged needs no painting either, on a layer of its own.
          pushpin.element.style.willChange = 'transform';
          this.place(pushpin);
        });
        this.container.append(pushpin.element);
      }
      this.place(pushpin);
    }

    remove(given: Pushpin | string): void {
      const pushpin = this.pins.get(typeof given === 'string' ? given : given.id);
      if (!pushpin) return;
      pushpin.locationChanged.clear();
      this.pins.delete(pushpin.id);
      pushpin.element.remove();
    }

    updatePositions(): void {
      for (const pushpin of this.pins.values()) this.place(pushpin);
    }

    private place(pushpin: Pushpin): void {
      const map = this.getMap();
      if (!map || !pushpin.location) return;
      wire(map, pushpin.element);
      const pixel = map.tryLocationToPixel(pushpin.location, PixelReference.Control);
      if (!pixel) return;
      // Unlike another left edge, this has nothing laid out anew.
      const { x, y } = pushpin.anchor;
      pushpin.element.style.transform = `translate(${pixel.x - x}px, ${pixel.y - y}px)`;
    }
  };
}

let FeatureLayerClass: ReturnType<typeof makeFeatureLayerClass> | undefined;

/** Pins above the map's labels, which stay on their ground while the view moves. */
export const FeatureLayer = {
  create(id?: string | null): FeatureLayer {
    FeatureLayerClass ??= makeFeatureLayerClass();
    return new FeatureLayerClass(id);
  },
};
