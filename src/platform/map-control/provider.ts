import type { ControlMap, LabelOverlayValue, MapControl, MapCreationOptions, ViewOptions } from './types.ts';

const SCRIPT_ADDRESS = 'https://www.bing.com/api/maps/mapcontrol';
const LONGEST_WAIT = 15_000;

/** Loads the provider's script, which calls a function of the page by name when its control is ready. */
export async function loadProviderControl(
  mapKey: string,
  scriptAddress: string = SCRIPT_ADDRESS,
): Promise<MapControl> {
  const page = window as unknown as Record<string, any>;
  const callbackName = 'onMapControlLoaded';
  const address = new URL(scriptAddress, document.baseURI);
  address.searchParams.set('callback', callbackName);
  address.searchParams.set('key', mapKey);

  const script = document.createElement('script');
  await new Promise<void>((resolve, reject) => {
    const timer = setTimeout(
      () => reject(new Error("The map provider's script doesn't answer.")),
      LONGEST_WAIT,
    );
    page[callbackName] = () => {
      clearTimeout(timer);
      resolve();
    };
    script.onerror = () => {
      clearTimeout(timer);
      reject(new Error("The map provider's script can't be loaded."));
    };
    script.async = true;
    script.src = address.href;
    document.head.append(script);
  });
  return withLabelOverlay(page.Microsoft.Maps);
}

/** The provider's namespace as it is, but its maps also tell which label overlay they show. */
export function withLabelOverlay(namespace: MapControl): MapControl {
  class ProviderMap extends namespace.Map {
    declare shownLabels: LabelOverlayValue;

    constructor(element: HTMLElement, options?: MapCreationOptions) {
      super(element, options);
      this.shownLabels ??= options?.labelOverlay ?? namespace.LabelOverlay.visible;
    }

    override setView(options: ViewOptions): void {
      if (options.labelOverlay !== undefined) this.shownLabels = options.labelOverlay;
      super.setView(options);
    }

    override getLabelOverlay(): LabelOverlayValue {
      return super.getLabelOverlay?.() ?? this.shownLabels;
    }
  }
  // Modules that the provider loads later appear in its own namespace, and so in this one too.
  return Object.create(namespace, {
    Map: { value: ProviderMap as new (element: HTMLElement, options?: MapCreationOptions) => ControlMap },
  });
}
