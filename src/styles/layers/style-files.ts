import {
  ApplicationObjectNames,
  type ObjectRegistry,
  registryOf,
} from '../../foundation/registries/application-objects.ts';
import { fieldReplace } from '../../foundation/util/texts.ts';
import type { QelMap } from '../../map/object/types.ts';
import { layerNameOf } from '../../records/resource-names.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import { SldStyle } from '../style.ts';

type Registry = Pick<ObjectRegistry, 'getObjectByName'>;

/** The path templates under which the application settings look for style files. */
export function styleTemplatesIn(settings: Element | null | undefined): Element[] {
  return [...(settings?.getElementsByTagName('Styles')[0]?.getElementsByTagName('Style') ?? [])];
}

export function styleTemplatesOf(map: QelMap): Element[] {
  const registered = registryOf(map)?.getObjectByName(ApplicationObjectNames.APP_SETTINGS);
  return styleTemplatesIn(registered ?? map.appSettings);
}

/** What the placeholders of the templates stand for: the known folders, and where the layer and its style lie. */
export function styleReplacements(
  registry: Registry | null | undefined,
  resourceName: string,
  styleName: string,
): Record<string, any> {
  return {
    ...registry?.getObjectByName(ApplicationObjectNames.KNOWN_FOLDER_LOCATIONS),
    LAYER_FOLDER: resourceName.slice(0, Math.max(resourceName.lastIndexOf('/'), 0)),
    LAYER_NAME: layerNameOf(resourceName),
    FILE_NAME: styleName,
  };
}

/** The paths that the templates give, in their order. */
export function stylePaths(templates: ArrayLike<Element>, replacements: object): string[] {
  return Array.from(templates, ({ textContent }) =>
    String(fieldReplace(textContent, replacements) ?? textContent),
  );
}

/** The style, when it is given by a bare name, whose folder has to be found. */
export function bareStyleOf(reference: ResourceReference): SldStyle | null {
  const style = reference.attr('style');
  return style instanceof SldStyle && style.getStyleValue() && !style.getStyleValue().includes('/')
    ? style
    : null;
}
