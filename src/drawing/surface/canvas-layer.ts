import { mapControl } from '../../platform/map-control/map-control.ts';
import type { CustomOverlay } from '../../platform/map-control/types.ts';

export interface CanvasLayer extends CustomOverlay {
  container: HTMLElement;
  canvas: HTMLCanvasElement;
  /** Lies over a part of the first one, and is hidden until it is needed. */
  partCanvas: HTMLCanvasElement;
  /** Shows a picture in place of the first one, and is hidden until there is one. */
  stillCanvas: HTMLCanvasElement;
}

/** The control's classes exist only once the control is loaded, so this one is made on first use. */
function makeCanvasLayerClass() {
  return class CanvasLayer extends mapControl().CustomOverlay {
    readonly container = document.createElement('div');
    readonly canvas = document.createElement('canvas');
    readonly partCanvas = document.createElement('canvas');
    readonly stillCanvas = document.createElement('canvas');

    constructor(id?: string | null, zIndex?: number | null) {
      super({ beneathLabels: false });
      if (id) this.container.id = id;
      if (zIndex) this.container.style.zIndex = String(zIndex);
      this.canvas.style.touchAction = 'none';
      for (const each of [this.partCanvas, this.stillCanvas]) {
        each.width = each.height = 0;
        each.style.cssText = 'position: absolute; left: 0; top: 0; display: none';
      }
    }

    override onAdd(): void {
      const { style } = this.container;
      style.position = 'absolute';
      style.left = '0';
      style.top = '0';
      // Taps and drags go to the map beneath.
      style.pointerEvents = 'none';
      this.container.append(this.canvas, this.stillCanvas, this.partCanvas);
      this.setHtmlElement(this.container);
    }

    override onLoad(): void {}

    override onRemove(): void {
      this.container.replaceChildren();
    }
  };
}

let CanvasLayerClass: ReturnType<typeof makeCanvasLayerClass> | undefined;

/** A transparent canvas over the whole map, above its labels. */
export const CanvasLayer = {
  create(id?: string | null, zIndex?: number | null): CanvasLayer {
    CanvasLayerClass ??= makeCanvasLayerClass();
    return new CanvasLayerClass(id, zIndex);
  },
};
