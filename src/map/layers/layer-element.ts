import {
  asText,
  attribute,
  ElementIndex,
  leadingNumber,
  optionalAttribute,
  type Parser,
  textElement,
  trueOrFalse,
  whenNotZero,
  whenSet,
} from '../../resources/settings.ts';
import type { ServerLayer } from './server-layer.ts';

/** What a `Layer` element says about the layer itself. */
interface LayerSettings {
  connectionId?: string;
  connectionUrl?: string;
  groupName?: string;
  /** Made of the attribute alone; null without it. */
  groupID: string | null;
  groupType?: string;
  zIndex?: number;
  opacity?: number;
  visibility?: boolean;
  showInLegend?: boolean;
  id?: string;
  legendImage?: string;
}

const decimal: Parser = (text) => (Number.isNaN(Number(text)) ? undefined : Number(text));

/** A group's name as part of a page element's id. */
export function groupIdOf(groupName: unknown): string {
  return String(groupName).replace(/\W/g, '');
}

interface LayerSetting {
  member: Exclude<keyof LayerSettings, 'groupID'>;
  /** Name of the attribute, and of the child element that takes its place. */
  attribute?: string;
  element?: string;
  parse: Parser;
  /** The attribute or element; empty when the setting isn't saved. */
  write?(layer: ServerLayer): string;
}

const attributeSetting = (name: string, member: 'connectionId' | 'connectionUrl'): LayerSetting => ({
  member,
  attribute: name,
  parse: asText,
  write: (layer) => optionalAttribute(name, layer[member]),
});

const groupSetting = (name: string, member: 'groupName' | 'groupType'): LayerSetting => ({
  ...attributeSetting(name, member as 'connectionId'),
  element: name,
});

/** Every setting in the order in which it is written: first those that are attributes, then the elements. */
const SETTINGS: LayerSetting[] = [
  attributeSetting('Source', 'connectionId'),
  attributeSetting('ConnectionUrl', 'connectionUrl'),
  groupSetting('GroupName', 'groupName'),
  groupSetting('GroupType', 'groupType'),
  {
    member: 'zIndex',
    attribute: 'ZIndex',
    parse: leadingNumber,
    write: ({ zIndex, _staticZIndex }) =>
      typeof zIndex === 'number' && _staticZIndex ? attribute('ZIndex', zIndex) : '',
  },
  {
    member: 'id',
    element: 'Tag',
    parse: asText,
    write: ({ id }) => (whenSet(id) ? textElement('Tag', id) : ''),
  },
  {
    member: 'opacity',
    element: 'Opacity',
    parse: decimal,
    write: ({ opacity }) => (whenNotZero(opacity) ? textElement('Opacity', opacity) : ''),
  },
  {
    member: 'visibility',
    element: 'Visibility',
    parse: trueOrFalse,
    write: ({ visibility }) => (visibility == null ? '' : textElement('Visibility', visibility)),
  },
  {
    member: 'showInLegend',
    element: 'ShowInLegend',
    parse: trueOrFalse,
    write: ({ showInLegend }) => textElement('ShowInLegend', Boolean(showInLegend)),
  },
  { member: 'legendImage', element: 'LegendImage', parse: asText },
];

/**
 * Reads the layer's own settings; nothing from what is no element. Most elements may stand anywhere inside, so that the
 * `LegendImage` of a resource serves the layer; the `Tag` is the layer's own child.
 */
export function readLayerElement(root: Element | null | undefined): LayerSettings | undefined {
  if (root?.nodeType !== Node.ELEMENT_NODE) return undefined;
  const elements = new ElementIndex(root);
  const groupName = root.getAttribute('GroupName');
  const settings: LayerSettings = { groupID: groupName ? groupIdOf(groupName) : null };
  const take = ({ member, parse }: LayerSetting, text: string | null | undefined) => {
    const value = text ? parse(text) : undefined;
    if (value !== undefined) Object.assign(settings, { [member]: value });
  };
  for (const setting of SETTINGS) {
    if (setting.attribute) take(setting, root.getAttribute(setting.attribute));
    if (!setting.element) continue;
    const found = elements.all(setting.element);
    const isOwn = ({ parentNode }: Element) => parentNode === root;
    take(setting, (setting.element === 'Tag' ? found.find(isOwn) : found[0])?.textContent);
  }
  return settings;
}

/** The layer as a `Layer` element, with what it holds. */
export function writeLayerElement(layer: ServerLayer, className: string, content: string): string {
  const written = (isAttribute: boolean) =>
    SETTINGS.filter((setting) => Boolean(setting.attribute) === isAttribute)
      .map((setting) => setting.write?.(layer) ?? '')
      .join('');
  return `<Layer${attribute('Class', className)}${written(true)}>${written(false)}${content}</Layer>`;
}

/** The `Resource` elements of a layer, and the element that holds them. */
export function resourceElementsOf(root: Element): { holder: Element | undefined; resources: Element[] } {
  const holder = new ElementIndex(root).all('LayerResources')[0];
  return { holder, resources: holder ? new ElementIndex(holder).all('Resource') : [] };
}
