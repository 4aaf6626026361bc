import type { windowAddressSettings } from '../foundation/registries/window-addresses.ts';
import type { MapControlSettings } from '../platform/map-control/map-control.ts';

/** What differs from one product to the next. All addresses of folders end in "/". */
export interface Settings {
  /** The data service: its pages stand right below. */
  serviceAddress: string;
  /** Names of the hosts that share the work of delivering map data and images. */
  imageHosts: string[];
  /** The data centre that hands out session keys to desktop browsers. */
  dataCentreAddress: string;
  /** The page on which a phone logs in, with "?" at its end. */
  loginAddress: string;
  /** Where a login leads back to with its session key. */
  loginReturnAddress: string;
  /** The file server from which configuration files are kept on the device. */
  cacheDomainName: string;
  /** The map provider's key. Without one the map comes from elsewhere. */
  mapKey: string;
  /** Where that map comes from. */
  baseMap: MapControlSettings['baseMap'];
  /**
   * Addresses of other hosts that configuration files lead to: map tiles, images, services. A built page reaches no host that
   * these settings don't name.
   */
  furtherHosts: string[];
  /** The stores that know the newest version of the app. */
  stores: {
    /** Answers JSON for the store's id of the app. */
    apple: { appId: string; lookupAddress: string; linkAddress: string };
    /** Shows a page for the app's package name. */
    google: { detailsAddress: string; linkAddress: string };
  };
  /** Hosts in addresses that the app opens in a window, and what stands in for them. */
  windowAddresses: Partial<typeof windowAddressSettings>;
}

/**
 * The settings of a product: its own, and for the others what follows from the address of its data service. Without an own
 * address, the service lies beside the page.
 */
export function settingsOf({ serviceAddress, ...own }: Partial<Settings>, page: string): Settings {
  const service = serviceAddress || new URL('/service/', page).href;
  return {
    serviceAddress: service,
    // Beside the page it has one host, and the page's policy lets it reach no other.
    imageHosts: serviceAddress ? ['t0', 't1', 't2', 't3'] : [],
    dataCentreAddress: service,
    loginAddress: `${service}login.aspx?`,
    loginReturnAddress: `${service}login-successful.html`,
    cacheDomainName: `${service}UserData/`,
    mapKey: '',
    baseMap: { tileAddress: `${service}basemap/{type}/{z}/{x}/{y}` },
    furtherHosts: [],
    stores: {
      apple: { appId: '1', lookupAddress: `${service}store/lookup`, linkAddress: `${service}store/details` },
      google: { detailsAddress: `${service}store/details`, linkAddress: `${service}store/details` },
    },
    windowAddresses: {},
    ...own,
  };
}
