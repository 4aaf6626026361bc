/**
 * Tile layers of the map control get their layer's z-index plus this; below it the control draws them in the wrong
 * order among its own.
 */
export const ZIndexOffset = 1000;

/** One counter for the page, not one per map: the highest z-index handed out so far. */
export const zOrder = { MaxZIndex: 0 };
