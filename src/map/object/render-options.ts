const RENDER_OPTIONS = new Set([
  'color',
  'viewintime',
  'activeversionid',
  'showfield',
  'showvalues',
  'hidefield',
  'hidevalues',
  'output',
  'transformer',
  'antialias',
  'ignoreholes',
]);

/** The members that a map image or tile request takes over, under their names as written. */
export function _checkRenderOptions(options: object | null | undefined): Record<string, any> {
  return Object.fromEntries(
    Object.entries(options ?? {}).filter(([name]) => RENDER_OPTIONS.has(name.toLowerCase())),
  );
}
