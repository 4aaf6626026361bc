import {
  ApplicationObjectNames,
  ApplicationObjects,
} from '../../foundation/registries/application-objects.ts';
import { getName } from '../../foundation/util/basics.ts';
import { SldStyle } from '../../records/styles/style.ts';
import type { QelMap } from '../object/types.ts';
import { layerNameOf } from '../resources/resource-names.ts';
import type { ResourceReference } from '../resources/resource-reference.ts';

/** The path templates under which the map's application looks for style files. */
export function styleTemplatesOf(map: QelMap): Element[] {
  const registered = ApplicationObjects[getName(map)]?.getObjectByName(ApplicationObjectNames.APP_SETTINGS);
  const settings: Element | null = registered ?? map.appSettings;
  const styles = settings?.getElementsByTagName('Styles')[0];
  return styles ? [...styles.getElementsByTagName('Style')] : [];
}

/** The style, when it is given by a bare name, whose folder has to be found. */
export function bareStyleOf(reference: ResourceReference): SldStyle | null {
  const style = reference.attr('style');
  return style instanceof SldStyle && style.getStyleValue() && !style.getStyleValue().includes('/')
    ? style
    : null;
}

/** What the placeholders of the templates stand for: the known folders, and where the layer and its style lie. */
export function styleReplacements(map: QelMap, { resourceName }: ResourceReference, style: SldStyle): object {
  const registry = ApplicationObjects[getName(map)];
  return {
    ...registry?.getObjectByName(ApplicationObjectNames.KNOWN_FOLDER_LOCATIONS),
    LAYER_FOLDER: resourceName.slice(0, Math.max(resourceName.lastIndexOf('/'), 0)),
    LAYER_NAME: layerNameOf(resourceName),
    FILE_NAME: style.getStyleValue(),
  };
}
