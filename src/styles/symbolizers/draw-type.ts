/** How a record was drawn, as its field `DRAW_TYPE` tells. */
export const DrawType = {
  None: 0,
  Label: 1,
  Image: 2,
  Line: 3,
  Polygon: 4,
  Circle: 5,
  ImageOverlay: 6,
  Bounds: 7,
} as const;
