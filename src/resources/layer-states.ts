/** Reasons for which a resource isn't shown, combined as bits; 0 is visible. */
export const VisibilityStates = {
  VISIBLE: 0,
  PREFERRED_INVISIBLE: 1,
  INVALID_MAP_MODE: 2,
  OUT_OF_BOUNDS: 4,
  OUT_OF_ZOOM_RANGE: 8,
} as const;

/** A layer is hot while its first resource reference shows tooltips. */
export const LayerStates = { COLD: 'Cold', HOT: 'Hot' } as const;

export type LayerState = (typeof LayerStates)[keyof typeof LayerStates];
