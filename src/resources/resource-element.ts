/*
 * Reads a `Resource` element into a reference and writes a reference back as such an element's
 * text. One table of settings drives both directions, and its order is the order of the output.
 * Reading takes the attributes first, because names and folder aliases in the children are
 * resolved with the connection found there; then it runs through the table, and takes the style
 * conditions last. A child element that is missing leaves the reference's value as it was, so
 * defaults such as `zoomRange`, `conditionStyles` and `_styleOverrides` must be there before
 * reading starts.
 */
import { resolveName } from '../foundation/names/names.ts';
import { appRegistry } from '../foundation/registries/application-objects.ts';
import { tellCompositionSlip } from '../foundation/registries/composition-slip.ts';
import { getConnectionObject } from '../foundation/registries/connections.ts';
import { getGuid } from '../foundation/util/basics.ts';
import { isTrue, resolveFolderAliases } from '../foundation/util/texts.ts';
import { getNodeInnerXml, getXmlDom } from '../foundation/util/xml.ts';
import { Bounds } from '../geometry/bounds.ts';
import { readWkt } from '../geometry/texts/wkt.ts';
import type { QelMap } from '../map/object/types.ts';
import { ValueMap } from '../records/field-table.ts';
import { withSessionNames } from '../records/resource-names.ts';
import { IStyle } from '../styles/style.ts';
import { parseStyleOverrides, serializeStyleOverrides } from '../styles/symbology-texts.ts';
import { processorClasses, processorDescriptors } from './processors.ts';
import type { CalculatedTooltipField, ReferenceStyle, ResourceReference } from './resource-reference.ts';
import { scaleToZoomLevel, zoomLevelToScale } from './scale.ts';
import {
  asText,
  attribute,
  cdataElement,
  ElementIndex,
  leadingNumber,
  never,
  onlyFalse,
  onlyTrue,
  optionalAttribute,
  plain,
  type Setting,
  textElement,
  textOfTrue,
  trueElseFalse,
  trueOrFalse,
  whenFalse,
  whenGiven,
  whenNotZero,
  whenSet,
  whenTrue,
  wholeNumber,
} from './settings.ts';

/** A zoom level stands in the element as the scale of the map (1 : n). */
function zoomLevelIn({ textContent }: Element): number | null {
  // Null stands for text that is empty or no whole number, and tells the callers to leave their
  // limit alone.
  return textContent && wholeNumber(textContent) !== undefined ? scaleToZoomLevel(textContent) : null;
}

/**
 * The names run against the numbers: the limit for zooming out is the lowest level, `min`, and the
 * one for zooming in is the highest, `max`.
 */
function zoomLimit(element: string, end: 'min' | 'max'): Setting {
  return {
    element,
    read(reference, node) {
      const level = zoomLevelIn(node);
      if (level !== null) reference.zoomRange[end] = level;
    },
    // An end that is unset or 0 counts as no limit and writes no element.
    write: ({ zoomRange }) => (zoomRange[end] ? textElement(element, zoomLevelToScale(zoomRange[end])) : ''),
  };
}

/** The outer limit. Without the flag, and where there is no other, it is the limit itself. */
function outerZoomLimit(
  element: string,
  end: 'min' | 'max',
  flag: 'renderUnderMin' | 'renderOverMax',
  innerElement: string,
): Setting {
  return {
    element,
    // Suppose `MaxZoomOutLimit` gives level 5. With the flag, only `maxZoomRange.min` becomes 5
    // and `renderUnderMin` is set. Without the flag and without a `ZoomOutLimit`, `zoomRange.min`
    // becomes 5 as well, so a later write gives both elements. Where a `ZoomOutLimit` exists,
    // `zoomRange` is left to that one. The index is asked for it, not the reference, so the
    // default already in `zoomRange` isn't mistaken for a given limit.
    read(reference, node, elements) {
      const level = zoomLevelIn(node);
      if (level === null) return;
      // The range starts out at its widest. If just one end is given, the other stays at 1 or 21
      // and is treated as an outer limit too when the reference is written.
      reference.maxZoomRange ??= { min: 1, max: 21 };
      reference.maxZoomRange[end] = level;
      if (isTrue(node.getAttribute('renderOutsideZoom'))) reference.maxZoomRange[flag] = true;
      else if (elements.all(innerElement).length === 0) reference.zoomRange[end] = level;
    },
    write({ maxZoomRange }) {
      // Without an outer range the level is undefined. The assertion below relies on the scale
      // then being null.
      const scale = zoomLevelToScale(maxZoomRange?.[end]);
      if (scale === null) return '';
      return textElement(element, scale, optionalAttribute('renderOutsideZoom', maxZoomRange![flag]));
    },
  };
}

const title: Setting = {
  element: 'Title',
  // Empty text keeps the former title, but the prefix is replaced in either case: an element
  // without the attribute clears it.
  read(reference, element) {
    if (element.textContent) reference.title = element.textContent;
    reference.titlePrefix = element.getAttribute('prefix') ?? undefined;
  },
  // A prefix is written only together with a title.
  write: ({ title: text, titlePrefix }) =>
    text ? textElement('Title', text, optionalAttribute('prefix', titlePrefix)) : '',
};

const displayResources: Setting = {
  element: 'DisplayResource',
  // Names and override texts are collected side by side. An empty text still holds its place, so
  // that the position in `styleOverrides` tells the resource: with three names and overrides X on
  // the second alone, the result is ",X,". Elements without a name are left out of both lists.
  read(reference, _element, elements) {
    const overrides: string[] = [];
    reference.resourceNames = [];
    for (const element of elements.all('DisplayResource')) {
      const givenName = element.getAttribute('Name');
      if (!givenName) continue;
      const name = withSessionNames(givenName, reference.connectionObj);
      const text = element.getAttribute('StyleOverrides') ?? '';
      reference.resourceNames.push(name);
      overrides.push(text);
      // The parsed overrides are kept under the upper-case name, and the writer looks them up the
      // same way. Both sides have to change together.
      if (text) reference._styleOverrides[name.toUpperCase()] = parseStyleOverrides(text);
    }
    if (overrides.some(Boolean)) reference.styleOverrides = overrides.join(',');
  },
  write({ resourceNames, _styleOverrides }) {
    // Written this way round, the test also covers a missing list, since undefined is not greater
    // than 1.
    if (!(resourceNames?.length > 1)) return '';
    return resourceNames
      .map((name) => {
        const overrides = _styleOverrides[name.toUpperCase()];
        const text = overrides && serializeStyleOverrides(overrides);
        return `<DisplayResource${attribute('Name', name)}${optionalAttribute('StyleOverrides', text)}/>`;
      })
      .join('');
  },
};

const visibilityPreference: Setting = {
  element: 'VisibilityPreference',
  // Text that is neither true nor false keeps the present preference. The two conditions are taken
  // over in any case and become null where the attribute is absent.
  read(reference, element) {
    reference.visibilityPreference = trueOrFalse(element.textContent ?? '') ?? reference.visibilityPreference;
    reference.visibilityTrueCondition = element.getAttribute('TrueCondition');
    reference.visibilityFalseCondition = element.getAttribute('FalseCondition');
  },
  // A highlight is written as not visible, whatever its preference says.
  write: (reference) =>
    textElement(
      'VisibilityPreference',
      Boolean(reference.visibilityPreference && !reference.isHighlight),
      optionalAttribute('TrueCondition', reference.visibilityTrueCondition) +
        optionalAttribute('FalseCondition', reference.visibilityFalseCondition),
    ),
};

const bounds: Setting = {
  element: 'Bounds',
  // Both the geometry and its box are kept, so that a shape that isn't a rectangle can be written
  // back as it was. Text that can't be read changes neither.
  read(reference, { textContent }) {
    const geometry = readWkt(textContent);
    if (!geometry) return;
    reference._bounds = geometry;
    reference.bounds = geometry.getBounds();
  },
  write({ bounds: box, _bounds: geometry }) {
    if (!box) return '';
    // The geometry takes precedence over the box. Code that changes `bounds` alone must therefore
    // also clear or replace `_bounds`, or the old shape is written.
    if (geometry?.TYPE) return textElement('Bounds', geometry);
    // Of the box only the four edges are used, so it needn't be a `Bounds` itself.
    const area = new Bounds();
    area.setBounds(box.xMin, box.yMin, box.xMax, box.yMax);
    return textElement('Bounds', area);
  },
};

/** Before version 2 the element said something else. */
const identifiablePreference: Setting = {
  element: 'IdentifiablePreference',
  read(reference, element) {
    // A missing or unreadable version gives NaN, for which every comparison is false. The negated
    // form therefore skips such elements, while a plain `< 2` would let them through. "1.9" is
    // skipped too, and "2.0" is read.
    if (!(Number.parseFloat(element.getAttribute('version') ?? '') >= 2)) return;
    reference.identifiablePreference =
      trueOrFalse(element.textContent ?? '') ?? reference.identifiablePreference;
  },
  write: (reference) =>
    textElement(
      'IdentifiablePreference',
      Boolean(reference.identifiablePreference),
      attribute('version', '2.0'),
    ),
};

const styleConditions: Setting = {
  element: 'StyleConditions',
  // Conditions are separated by single spaces, here and when they are written, so the name of a
  // condition can't contain one.
  read(reference, { textContent }) {
    if (textContent) reference.styleConditions = textContent.split(' ');
  },
  write: (reference) =>
    reference.styleConditions?.length
      ? textElement('StyleConditions', reference.styleConditions.join(' '))
      : '',
};

/** The document of an inline style stands in its element as markup, or as text where it isn't well-formed. */
function styleValueIn(element: Element, reference: ResourceReference): string {
  // Markup is recognised by child elements. This is the counterpart of `styleXml`, which writes a
  // document that can't be parsed as plain text, so that it comes back unchanged through
  // `textContent`.
  const value = element.childElementCount > 0 ? getNodeInnerXml(element) : (element.textContent ?? '');
  const registry = appRegistry();
  // If the aliases resolve to null or undefined, the value stays as it stood in the element.
  return String(resolveFolderAliases(value, reference.connectionObj, registry) ?? value);
}

function styleXml(style: ReferenceStyle, condition?: string): string {
  let xml = style.toXml();
  // A body that isn't well-formed would spoil the whole `Resource` element. The parser reports it
  // with a `parsererror` element, and the style is then written again as text, with its class and
  // attribute link put on the tag by hand.
  if (style.getType() === 'body' && getXmlDom(xml).getElementsByTagName('parsererror').length > 0) {
    const attributes =
      attribute('Class', 'Qel.Core.Drawing.SldBodyStyle') +
      optionalAttribute('AttributeLink', style.getAttributeLink());
    xml = textElement('Style', style.getStyleValue(), attributes);
  }
  // The anchor limits the change to the opening tag, so a `<Style` inside the document stays as it
  // is. The replacement is a function because in a replacement string a `$` in the condition would
  // be read as a pattern.
  return condition ? xml.replace(/^<Style/, (start) => start + attribute('Condition', condition)) : xml;
}

/** The default style, and those with a condition. */
const styles: Setting = {
  element: 'Style',
  read(reference, _element, elements) {
    for (const element of elements.all('Style')) {
      const className = element.getAttribute('Class');
      const StyleClass = resolveName(className ?? '');
      // The class name comes from configuration and may resolve to nothing or to something else
      // altogether. Only classes derived from `IStyle` pass; `IStyle` itself doesn't. A wrong one
      // is reported and skipped, and the remaining styles are still read.
      if (!(StyleClass?.prototype instanceof IStyle)) {
        const wrong = `There is no style class "${className}".`;
        tellCompositionSlip(wrong, `A style of ${reference.resourceName} is passed over.`);
        continue;
      }
      const link = element.getAttribute('AttributeLink') ?? undefined;
      const style: ReferenceStyle = new StyleClass(styleValueIn(element, reference), link);
      const condition = element.getAttribute('Condition');
      // Conditional styles are appended to those already present, in document order. The default
      // goes through `attr`, which is why no conditions may be in force yet.
      if (condition) reference.conditionStyles.push({ condition, style });
      else reference.attr('style', style);
    }
  },
  write(reference) {
    const defaultStyle: ReferenceStyle | null = reference.attr('style');
    const conditional = reference.conditionStyles.map(({ condition, style }) => styleXml(style, condition));
    return (defaultStyle ? styleXml(defaultStyle) : '') + conditional.join('');
  },
};

/** Names such as `style.Color` as a tree whose leaves are true. The first step is kept in lower case. */
function treeOf(names: string): ValueMap {
  // "Style.Color,Tooltip" becomes { style: { Color: true }, tooltip: true }. Later steps keep
  // their case.
  const tree = new ValueMap();
  for (const name of names.split(',').filter(Boolean)) {
    const [first, ...others] = name.split('.');
    const steps = [first.toLowerCase(), ...others];
    const last = steps.pop()!;
    let branch = tree;
    for (const step of steps) {
      // A leaf in the way gives place to a branch: after "style", the name "style.Color" leaves
      // only Color excluded. In the opposite order the later "style" replaces the whole branch.
      if (typeof branch[step] !== 'object') branch[step] = new ValueMap();
      branch = branch[step];
    }
    branch[last] = true;
  }
  return tree;
}

/**
 * The inverse of `treeOf`: { style: { Color: true } } gives "style.Color". The prefix gathers the
 * steps on the way down, and a missing tree gives an empty list.
 */
function namesIn(tree: ValueMap | null | undefined, prefix = ''): string[] {
  return Object.entries(tree ?? {}).flatMap(([step, branch]) =>
    branch === true ? [prefix + step] : namesIn(branch, `${prefix}${step}.`),
  );
}

/** Whether the map has the reference, or the element of a layer that couldn't be made yet. */
function isOnMap(map: QelMap, id: string): boolean {
  if (map.getByKey('id', id)) return true;
  // A layer that is still waiting has no reference to find, but its `Tag` element holds the id.
  // Without this look, writing the map in the meantime would drop the link to it.
  const missing = map.layersNotLoaded ?? [];
  return missing.some(({ layerNode }) =>
    [...layerNode.getElementsByTagName('Tag')].some(
      (tag) => tag.textContent?.toUpperCase() === id.toUpperCase(),
    ),
  );
}

const sharedProperties: Setting = {
  element: 'SharePropsWith',
  read(reference, element) {
    const excluded = element.getAttribute('exclude') ?? '';
    const targets = element.textContent ?? '';
    // An element that says nothing leaves `shareProps` as it is.
    if (!excluded && !targets) return;
    reference.shareProps = { exclude: treeOf(excluded), targetIds: targets ? targets.split(',') : [] };
  },
  write({ shareProps }, map) {
    if (!shareProps?.targetIds) return '';
    // Without a map there is nothing to check against, and all ids are kept. With one, ids that it
    // doesn't know are left out of the text but stay in `shareProps`.
    const targets = shareProps.targetIds.filter((id) => !map || isOnMap(map, id));
    const excluded = namesIn(shareProps.exclude).join(',');
    // Exclusions are worth writing even when no target is left.
    if (targets.length === 0 && !excluded) return '';
    return textElement('SharePropsWith', targets.join(','), optionalAttribute('exclude', excluded));
  },
};

/** Fields that are calculated for tooltips. One without a name has that of the plain field at its place. */
function calculatedFields(
  element: string,
  entryElement: string,
  field: 'tooltipCalcFields' | 'defaultTooltipCalcFields',
  namesField: 'tooltipFields' | 'defaultTooltipFields',
): Setting {
  return {
    element,
    read(reference, _element, elements) {
      // The plain fields have to be read already. This holds because `TooltipFields` and
      // `DefaultTooltipFields` stand before the calculated ones in the table of settings.
      const names = String(reference[namesField] || '').split(',');
      const fields = new ValueMap<CalculatedTooltipField>();
      elements.all(entryElement).forEach((entry, index) => {
        // With plain fields "A,B,C", a second entry without a name is called B. The index counts
        // skipped entries too, so they don't shift the ones after them. If a name comes twice, the
        // later entry replaces the earlier.
        const name = entry.getAttribute('name') || names[index];
        if (!entry.textContent || !name) return;
        fields[name] = {
          label: entry.getAttribute('label'),
          fields: entry.getAttribute('fields'),
          value: entry.textContent,
        };
      });
      reference[field] = fields;
    },
    // Names are written out in full, so the text no longer depends on the positions of the plain
    // fields. An empty table still gives an empty element; only a missing one gives none.
    write(reference) {
      const fields = reference[field];
      if (!fields) return '';
      const entries = Object.entries(fields).map(([name, { label, fields: sources, value }]) => {
        const attributes =
          attribute('name', name) + optionalAttribute('label', label) + optionalAttribute('fields', sources);
        return cdataElement(entryElement, value, attributes);
      });
      return `<${element}>${entries.join('')}</${element}>`;
    },
  };
}

const LINK_MEMBERS = ['ToResource', 'Pk', 'Fk'] as const;

const links: Setting = {
  element: 'Links',
  read(reference, _element, elements) {
    // Of several `Links` elements the last one counts. There is at least one, because `read` is
    // called only when the element was found.
    const entries = [...elements.all('Links').at(-1)!.children].filter(({ nodeName }) => nodeName === 'Link');
    reference.links = entries.map((entry) => {
      const textOf = (name: string) =>
        [...entry.children].find(({ nodeName }) => nodeName === name)?.textContent;
      // Each link gets all three members, with empty text for one that is absent.
      return Object.fromEntries(LINK_MEMBERS.map((name) => [name, textOf(name) ?? '']));
    });
  },
  write({ links: entries }) {
    if (!entries?.length) return '';
    const written = entries.map((link) => {
      const members = LINK_MEMBERS.map((name) => textElement(name, link[name] ?? ''));
      return `<Link>${members.join('')}</Link>`;
    });
    return `<Links>${written.join('')}</Links>`;
  },
};

/** Every setting, in the order in which they are written. Reading and writing both run off this table. */
const SETTINGS: Setting[] = [
  title,
  plain('Abstract', 'abstract', asText, whenSet),
  plain('Attribution', 'attribution', asText, whenSet),
  // An older name.
  plain('AttributeLinks', 'attribution', asText, never),
  plain('Removable', 'removable', trueElseFalse, whenFalse),
  displayResources,
  visibilityPreference,
  zoomLimit('ZoomOutLimit', 'min'),
  zoomLimit('ZoomInLimit', 'max'),
  outerZoomLimit('MaxZoomOutLimit', 'min', 'renderUnderMin', 'ZoomOutLimit'),
  outerZoomLimit('MaxZoomInLimit', 'max', 'renderOverMax', 'ZoomInLimit'),
  bounds,
  identifiablePreference,
  plain('MobileCapture', 'mobileCapture', trueOrFalse, whenGiven),
  plain('MobileIdentify', 'mobileIdentify', trueOrFalse, whenGiven),
  styleConditions,
  styles,
  plain('Time', 'viewInTime', asText, whenSet),
  plain('DefaultFilter', 'defaultFilter', asText, whenSet),
  plain('Filter', 'filter', asText, whenSet),
  plain('Tag', 'id', asText, whenSet),
  sharedProperties,
  plain('LegendImage', 'legendImage', asText, whenSet),
  plain('HotspotPreference', 'hotspotPreference', trueOrFalse, whenTrue),
  plain('InclusionGeometries', 'inclusionGeometries', asText, whenSet),
  plain('ExclusionGeometries', 'exclusionGeometries', asText, whenSet),
  plain('InclusionGeometrySource', 'inclusionGeometrySource', asText, never),
  plain('ExclusionGeometrySource', 'exclusionGeometrySource', asText, never),
  plain('UTFGrid', 'utfGrid', textOfTrue, whenSet),
  plain('Heatmap', 'heatmap', textOfTrue, whenSet),
  plain('SortBy', 'sortBy', asText, whenSet),
  plain('Interactive', 'isInteractive', textOfTrue, whenSet),
  plain('Nested', 'nested', trueOrFalse, whenTrue),
  plain('DisableRendering', 'disableRendering', trueOrFalse, whenTrue),
  plain('ReturnFullWkt', 'returnFullWkt', trueOrFalse, whenTrue),
  plain('MinThreshold', 'minthreshold', asText, whenSet),
  plain('MaxThreshold', 'maxthreshold', asText, whenSet),
  plain('Output', 'output', asText, whenSet),
  plain('PointCollision', 'pointCollision', onlyTrue, whenTrue),
  plain('TimeSeries', 'timeSeries', textOfTrue, whenSet),
  plain('DynamicLinkedFields', 'dynamicLinkedFields', asText, whenSet),
  plain('DynamicFields', 'dynamicFields', asText, whenSet),
  plain('Fields', 'fields', asText, whenSet),
  {
    element: 'Tooltip',
    read(reference, element) {
      reference.tooltip = trueOrFalse(element.textContent ?? '') ?? reference.tooltip;
      // The attribute's presence matters: without it `toggleTooltip` isn't touched, and the writer
      // puts `canToggle` down only for a real boolean. An explicit false thus survives, distinct
      // from no statement.
      if (element.hasAttribute('canToggle')) {
        reference.toggleTooltip = isTrue(element.getAttribute('canToggle'));
      }
    },
    write: ({ tooltip, toggleTooltip }) =>
      textElement(
        'Tooltip',
        Boolean(tooltip),
        typeof toggleTooltip === 'boolean' ? attribute('canToggle', toggleTooltip) : '',
      ),
  },
  plain('TooltipFields', 'tooltipFields', asText, whenSet),
  plain('MinQueryLevel', 'minQueryLevel', asText, whenSet),
  plain('QueryLevel', 'queryLevel', leadingNumber, whenNotZero),
  plain('MaxQueryLevel', 'maxQueryLevel', asText, whenSet),
  plain('MinBucketSize', 'minBucketSize', asText, whenSet),
  plain('DynamicLink', 'dynamicLink', asText, whenSet),
  plain('DisplayPoint', 'displayPoint', trueElseFalse, whenGiven),
  plain('Priority', 'priority', wholeNumber, whenNotZero),
  plain('ModifyFields', 'modifyFields', trueElseFalse, whenGiven),
  plain('System', 'system', asText, whenSet),
  plain('DefaultFields', 'defaultFields', asText, whenSet),
  plain('DefaultTooltipFields', 'defaultTooltipFields', asText, whenSet),
  plain('FieldPickerFields', 'fieldPickerFields', asText, whenSet),
  plain('OverrideFields', 'overrideFields', asText, whenSet),
  calculatedFields('TooltipCalcFields', 'CalcField', 'tooltipCalcFields', 'tooltipFields'),
  calculatedFields(
    'DefaultTooltipCalcFields',
    'DefaultCalcField',
    'defaultTooltipCalcFields',
    'defaultTooltipFields',
  ),
  plain('CacheCanvas', 'cacheCanvas', onlyFalse, whenFalse),
  processorClasses('SFLRecordProcessors', 'RecordProcessor', 'recordProcessors'),
  processorClasses('DisplayFilters', 'DisplayFilter', 'displayFilters'),
  processorDescriptors,
  links,
];

/** Reads everything that a `Resource` element says into the reference. */
export function readResourceElement(reference: ResourceReference, root: Element): void {
  // This has to come first: the display resources and the styles use `connectionObj`, and the
  // message about an unknown style class uses `resourceName`.
  readAttributes(reference, root);
  const elements = new ElementIndex(root);
  const read = (setting: Setting) => {
    // The first element of that name decides whether the setting is read at all. Settings that may
    // occur repeatedly fetch the others from the index themselves.
    const element = elements.all(setting.element)[0];
    if (element) setting.read?.(reference, element, elements);
  };
  for (const setting of SETTINGS) if (setting !== styleConditions) read(setting);
  // While conditions are in force, a style that is set is theirs; the default style has to be there before them.
  read(styleConditions);
  // Runs after the table, because `Tag` may have given the id. An id that the reference had before
  // is kept too.
  reference.id ||= `ResourceReference_${getGuid()}`;
}

function readAttributes(reference: ResourceReference, root: Element): void {
  const nameIn = (attributeName: string) => {
    const name = root.getAttribute(attributeName);
    return name ? withSessionNames(name, reference.connectionObj) : null;
  };
  reference.dataResourceName = nameIn('DataResourceName');
  // The data resource is read first because it stands in for a missing name. With neither, the
  // name is an empty string, not null.
  reference.resourceName = nameIn('Name') ?? reference.dataResourceName ?? '';
  const connectionId = root.getAttribute('ConnectionId');
  // Without the attribute, the reference keeps the connection that it already has.
  if (connectionId) {
    reference.connectionId = connectionId;
    reference.connectionObj = getConnectionObject(connectionId, reference.connectionUrl);
  }
  reference.dataConnectionId = root.getAttribute('DataConnectionId') || null;
}

/** The children of a `Resource` element. */
export function writeSettings(reference: ResourceReference, map?: QelMap): string {
  // The map is handed on for `SharePropsWith`, which checks its targets against it.
  return SETTINGS.map((setting) => setting.write?.(reference, map) ?? '').join('');
}

/** The opening tag. A class is named only where it isn't the one that the layer makes by itself. */
export function resourceElementStart(reference: ResourceReference, className?: string): string {
  // The data connection is written only for a reference that has a data resource and for which no
  // class is named. The caller adds the children and the closing tag.
  const { dataResourceName, dataConnectionId } = reference;
  return [
    '<Resource',
    optionalAttribute('Class', className),
    attribute('Name', reference.getResourceName() ?? ''),
    optionalAttribute('DataResourceName', dataResourceName),
    className || !dataResourceName ? '' : optionalAttribute('DataConnectionId', dataConnectionId),
    '>',
  ].join('');
}
