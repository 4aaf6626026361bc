import { findPlugin, MissingAbilityError } from './runtime.ts';

/** Degrees. */
export type LatitudeLongitude = [latitude: number, longitude: number];

export function canNavigate(): boolean {
  return Boolean(findPlugin('launchnavigator.navigate'));
}

/** Opens a navigation app with the way to the destination, from the device's own position unless a start is given. */
export function navigateTo(destination: LatitudeLongitude, start?: LatitudeLongitude): Promise<void> {
  const plugin = findPlugin('launchnavigator');
  if (!plugin?.navigate) return Promise.reject(new MissingAbilityError('navigation app'));
  // The plugin tells the two forms apart by what stands in the second place.
  const places = start ? [destination, start] : [destination];
  return new Promise((resolve, reject) => {
    plugin.navigate(
      ...places,
      () => resolve(),
      (failure: unknown) => reject(new Error(String(failure))),
    );
  });
}
