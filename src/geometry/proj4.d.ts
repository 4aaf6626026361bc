/**
 * Types the default export of this proj4 module by its names.
 */
declare module 'proj4/lib/projections/etmerc' {
  const projection: { names: string[] };
  export default projection;
}
