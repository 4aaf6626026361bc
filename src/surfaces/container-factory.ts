import { error } from '../foundation/util/log.ts';
import type { SurfaceContainer, SurfaceContainerClass, SurfaceContainerParameters } from './container.ts';

const FALLBACK = '_default';

/**
 * Makes surface containers by the name of their kind. Kinds are registered by writing into the tables, under names in
 * lower case; all factories share them.
 */
export class SurfaceContainerFactory {
  static surfaceContainers: Record<string, SurfaceContainerClass> = Object.create(null);
  /** Parameters of a kind that hold where a request gives none. */
  static params: Record<string, SurfaceContainerParameters> = Object.create(null);

  /**
   * Makes the container and hands it over before returning. Of a kind that nobody registered there is none: the
   * callback then gets nothing.
   */
  createSurfaceContainer(
    parameters: SurfaceContainerParameters,
    callback: (container?: SurfaceContainer) => void,
  ): void {
    if (typeof callback !== 'function') return;
    const { surfaceContainers, params } = SurfaceContainerFactory;
    const wanted = String(parameters.surfaceContainerType ?? '').toLowerCase();
    const kind = Object.hasOwn(surfaceContainers, wanted) ? wanted : FALLBACK;
    const Container = Object.hasOwn(surfaceContainers, kind) ? surfaceContainers[kind] : undefined;
    if (!Container) {
      error(`SurfaceContainerFactory: no surface container is registered as "${wanted}"`);
      callback();
      return;
    }
    const defaults = Object.hasOwn(params, kind) ? params[kind] : undefined;
    callback(new Container(defaults ? { ...defaults, ...parameters } : parameters));
  }
}
