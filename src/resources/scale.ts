/** Screen pixels per metre of map at zoom level 0: 96 pixels an inch, at the fixed latitude of 38 degrees. */
const SCALE_AT_ZOOM_0 = 96 * 39.37 * 156543.04 * Math.cos((38 * Math.PI) / 180);

/** The scale (1 : n) that map compositions store for a zoom level; null for what is no number. */
export function zoomLevelToScale(zoomLevel: unknown): number | null {
  const level = Number.parseInt(String(zoomLevel), 10);
  return Number.isNaN(level) ? null : Math.round(SCALE_AT_ZOOM_0 / 2 ** level);
}

/** The nearest zoom level to a stored scale; null for 0 and for what is no scale. */
export function scaleToZoomLevel(scale: unknown): number | null {
  const unitless = Number.parseInt(String(scale), 10);
  return unitless > 0 ? Math.round(Math.log2(SCALE_AT_ZOOM_0 / unitless)) : null;
}
