/*
 * Keeps the layers of the legend by their ids, and beside them whether the legend is shown. The
 * two change independently: a layer may come or go while the legend is closed, and closing it
 * forgets no layer.
 */
import { emptyTable, type Table, withEntry, withoutEntry } from './tables.ts';

const UPDATE_LAYER = 'UPDATE_LAYER';
const REMOVE_LAYER = 'REMOVE_LAYER';
const SHOW_LEGEND = 'SHOW_LEGEND';
const CLOSE_LEGEND = 'CLOSE_LEGEND';
const TOGGLE_LEGEND = 'TOGGLE_LEGEND';

/** What the legend needs of a map layer; the state holds the layer itself. */
interface LegendLayer {
  id: string;
}

export interface LegendPanelState {
  /** By layer id. */
  qelLayers: Table<LegendLayer>;
  isShown: boolean;
}

export const updateLayer = (layer: LegendLayer) => ({ type: UPDATE_LAYER, layer }) as const;
export const removeLayer = (layer: LegendLayer) => ({ type: REMOVE_LAYER, layer }) as const;
export const show = () => ({ type: SHOW_LEGEND }) as const;
export const close = () => ({ type: CLOSE_LEGEND }) as const;
export const toggle = () => ({ type: TOGGLE_LEGEND }) as const;

type LegendAction = ReturnType<
  typeof updateLayer | typeof removeLayer | typeof show | typeof close | typeof toggle
>;

export function legendReducer(
  state: LegendPanelState = { qelLayers: emptyTable(), isShown: false },
  action: LegendAction,
): LegendPanelState {
  switch (action.type) {
    case UPDATE_LAYER:
      // Adds the layer or replaces the one with its id. The table is a new one each time, so a
      // comparison by reference notices the change even if the same layer object comes in again.
      return { ...state, qelLayers: withEntry(state.qelLayers, action.layer.id, action.layer) };
    case REMOVE_LAYER: {
      const qelLayers = withoutEntry(state.qelLayers, action.layer.id);
      // `withoutEntry` hands back the very same table for an id that it doesn't hold, so comparing
      // references is enough to leave the state alone.
      return qelLayers === state.qelLayers ? state : { ...state, qelLayers };
    }
    case SHOW_LEGEND:
      return { ...state, isShown: true };
    case CLOSE_LEGEND:
      return { ...state, isShown: false };
    case TOGGLE_LEGEND:
      return { ...state, isShown: !state.isShown };
    default:
      return state;
  }
}
