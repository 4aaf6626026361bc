/*
 * Keeps the two lists of what a map shows: adding an item to a list puts it on the map, and
 * removing it takes it off. An item already listed isn't added again, and removing one that isn't
 * listed does nothing. Tile layers, shapes and pushpins show themselves through showOn(), while
 * custom overlays go through addOverlay() and removeOverlay(). Pushpins also need place() after a
 * change of the view.
 */
import type * as L from 'leaflet';
import type * as contract from '../types.ts';
import { addOverlay, CustomOverlay, removeOverlay } from './custom-overlay.ts';
import { MIDDLE_OVERLAY_PANE, OVERLAY_PANE, PUSHPIN_PANE, TOP_OVERLAY_PANE } from './panes.ts';
import { Pushpin } from './pushpin.ts';
import type { Polygon, Polyline } from './shapes.ts';
import { TileLayer } from './tiles.ts';

/** The layers of a map, each shown on it while it is on the list. */
export class Layers implements contract.LayerCollection {
  private readonly list: contract.ControlLayer[] = [];

  constructor(
    private readonly map: contract.ControlMap,
    private readonly canvas: L.Map,
  ) {}

  insert(layer: contract.ControlLayer): void {
    if (this.list.includes(layer)) return;
    this.list.push(layer);
    if (layer instanceof TileLayer) layer.showOn(this.canvas);
    else if (layer instanceof CustomOverlay) {
      // The pin setting counts only when beneathLabels is false: with both true the overlay goes
      // into OVERLAY_PANE, with both false into TOP_OVERLAY_PANE.
      const above = layer.beneathPins ? MIDDLE_OVERLAY_PANE : TOP_OVERLAY_PANE;
      const pane = layer.beneathLabels ? OVERLAY_PANE : above;
      // The panes must have been created on the canvas before the first overlay is inserted.
      addOverlay(layer, this.map, this.canvas.getPane(pane)!);
    }
  }

  remove(layer: contract.ControlLayer): void {
    const index = this.list.indexOf(layer);
    if (index < 0) return;
    this.list.splice(index, 1);
    if (layer instanceof TileLayer) layer.showOn(undefined);
    else if (layer instanceof CustomOverlay) removeOverlay(layer);
  }

  indexOf(layer: contract.ControlLayer): number {
    return this.list.indexOf(layer);
  }
}

type OwnEntity = Pushpin | Polyline | Polygon;

/** Pushpins, lines and areas, likewise. */
export class Entities implements contract.EntityCollection {
  private readonly list: OwnEntity[] = [];

  constructor(
    private readonly map: contract.ControlMap,
    private readonly canvas: L.Map,
  ) {}

  add(entity: contract.Entity): void {
    const own = entity as OwnEntity;
    if (this.list.includes(own)) return;
    this.list.push(own);
    // A pushpin is a plain element in a pane and needs the control map to turn its location into
    // pixels; lines and areas need only the Leaflet map.
    if (own instanceof Pushpin) own.showOn(this.map, this.canvas.getPane(PUSHPIN_PANE));
    else own.showOn(this.canvas);
  }

  remove(entity: contract.Entity): void {
    const index = this.list.indexOf(entity as OwnEntity);
    if (index < 0) return;
    this.list.splice(index, 1)[0].showOn(undefined);
  }

  indexOf(entity: contract.Entity): number {
    return this.list.indexOf(entity as OwnEntity);
  }

  /** Pushpins keep to their locations; lines and areas are moved by the drawing library. */
  place(): void {
    for (const entity of this.list) if (entity instanceof Pushpin) entity.place();
  }
}
