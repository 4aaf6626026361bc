/** For tests of the search: as much of a map as tells that its view is the middle of the town. */
export const townView: any = {
  getZoom: () => 17,
  getWidth: () => 300,
  getHeight: () => 300,
  tryPixelToLocation: ({ x, y }: { x: number; y: number }) => ({
    longitude: -98.12 + x / 1e6,
    latitude: 38.42 - y / 1e6,
  }),
};
