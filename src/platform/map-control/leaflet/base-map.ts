import type * as L from 'leaflet';
import type { BaseMapSettings } from '../map-control.ts';
import { LABEL_PANE } from './panes.ts';
import { TileGrid } from './tiles.ts';

export const MapTypeId = { mercator: 'mercator', road: 'road', aerial: 'aerial' };
export const LabelOverlay = { hidden: 0, visible: 1 };

/** How many levels the backdrop lies above the view. */
const BACKDROP = 3;

/** The imagery beneath all layers, and the labels above them. The type "mercator" has neither. */
export class BaseMap {
  private type = '';
  private imagery: TileGrid[] = [];
  private labels?: TileGrid;

  constructor(
    private readonly map: L.Map,
    private readonly settings: BaseMapSettings,
  ) {}

  show(type: string, labelOverlay: number): void {
    if (type !== this.type) {
      this.type = type;
      // What is drawn for dark images must also be seen where none come.
      this.map.getContainer().classList.toggle('is-aerial', type === MapTypeId.aerial);
      for (const grid of this.imagery) grid.remove();
      // Coarse tiles lie beneath, so that a fast move or a zoom out uncovers no blank ground.
      this.imagery =
        type === MapTypeId.mercator
          ? []
          : [this.tiles(type, { zIndex: -2 }, BACKDROP), this.tiles(type, { zIndex: -1 })];
    }
    const labelled = type !== MapTypeId.mercator && labelOverlay === LabelOverlay.visible;
    if (labelled) {
      this.labels ??= this.tiles('labels', { pane: LABEL_PANE });
    } else {
      this.labels?.remove();
      this.labels = undefined;
    }
  }

  private tiles(type: string, options: L.GridLayerOptions, coarser = 0): TileGrid {
    const { tileAddress, maxZoom, attribution } = this.settings;
    const addressOf = ({ x, y, zoom }: { x: number; y: number; zoom: number }) => {
      const values: Record<string, string | number> = { type, x, y, z: zoom };
      return tileAddress.replace(/\{(type|x|y|z)\}/g, (_, name: string) => String(values[name]));
    };
    const supply = {
      minZoom: 0,
      maxZoom,
      denser: false,
      enlarged: true,
      transparent: type === 'labels',
      coarser,
      downloadTimeout: 90_000,
      addressOf,
    };
    return new TileGrid(supply, { ...options, attribution }).addTo(this.map);
  }
}
