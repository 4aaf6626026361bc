import type { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { warn } from '../../foundation/util/log.ts';
import { setupHilite } from '../../map/selection/highlight.ts';
import { setupAppMenu } from '../menus/app-menu.ts';
import {
  setupAppLayers,
  setupGeoLocationManager,
  setupImageryManager,
  setupLegend,
  setupMapConfig,
  setupOnDemandLayers,
} from './map.ts';
import { setupLocate } from './search.ts';
import { setupCssToggler, setupSurfaceTransformers } from './surfaces.ts';

/** Set-up functions that the staged start-up calls in their places, once modules of this folder bring them. */
export interface LaterSteps {
  setupLegend(applicationObjects: ObjectRegistry): void;
  setupAppLayers(applicationObjects: ObjectRegistry): void;
  setupImageryManager(applicationObjects: ObjectRegistry): void;
  setupOnDemandLayers(applicationObjects: ObjectRegistry, callback: () => void): void;
  /** Creates the loader of the map composition ("mapViewComponent"), and calls back when it has loaded one or failed. */
  setupMapConfig(successCallback: () => void, errorCallback: () => void): void;
  setupLocate(
    applicationObjects: ObjectRegistry,
    params: { locateBoxId: string; locateButtonId: string },
  ): void;
  setupSurfaceTransformers(applicationObjects: ObjectRegistry): void;
  setupHilite(applicationObjects: ObjectRegistry): void;
  setupCssToggler(): void;
  setupGeoLocationManager(): unknown;
  setupAppMenu(): void;
}

const steps: Partial<LaterSteps> = {
  setupLegend,
  setupAppLayers,
  setupImageryManager,
  setupOnDemandLayers,
  setupMapConfig,
  setupLocate,
  setupSurfaceTransformers,
  setupHilite,
  setupCssToggler,
  setupGeoLocationManager,
  setupAppMenu,
};

/** Calls the set-up function of that name; false, with a word in the log, while there is none. */
export function callStep<Name extends keyof LaterSteps>(
  name: Name,
  ...values: Parameters<LaterSteps[Name]>
): boolean {
  const step = steps[name] as ((...values: unknown[]) => unknown) | undefined;
  if (!step) {
    warn(`${name} is not there, and the start-up goes on without it.`);
    return false;
  }
  step(...values);
  return true;
}
