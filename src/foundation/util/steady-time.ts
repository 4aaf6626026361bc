/** Milliseconds since 1970 that only grow while the page lives: the device's clock may be put back by its user or the network. */
export const steadyTime = (): number => performance.timeOrigin + performance.now();
