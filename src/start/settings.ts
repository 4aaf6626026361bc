import type { StandIn } from '../platform/shell/position.ts';
import { settingsOf } from './product-settings.ts';

/** The build takes the product's own settings from the folder `settings/`. */
export const settings = settingsOf(import.meta.env.PRODUCT_SETTINGS, document.baseURI);

/** Whether the app is being tried out: on the dev server, or in a build that is made to be looked at. */
export const isTrial = import.meta.env.DEV || import.meta.env.MODE === 'preview';

/** Where everybody is who tries the app out from outside of its data: in the middle of the sample county. */
export const standIn: StandIn | undefined = isTrial
  ? { latitude: 38.4207, longitude: -98.1214, reach: 0.1 }
  : undefined;
