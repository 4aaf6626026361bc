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

const KINDS: Record<number, string> = {
  [DrawType.Image]: 'Symbol',
  [DrawType.Line]: 'Line',
  [DrawType.Polygon]: 'Area',
  [DrawType.Circle]: 'Circle',
  [DrawType.ImageOverlay]: 'Plan',
  [DrawType.Bounds]: 'Box',
};

/** What a drawing is called, which has no name of its own: a text by its words, all others by their kind. */
export function drawingName({ DRAW_TYPE, LABEL }: Record<string, any>): string | undefined {
  const kind = Number(DRAW_TYPE);
  return kind === DrawType.Label && LABEL ? String(LABEL) : KINDS[kind];
}
