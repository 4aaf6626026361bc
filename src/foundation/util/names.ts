/*
 * Publishes the utility functions under dotted names such as `Qel.Util`, so that they can be
 * reached by name and not only by import. All of it happens while the module loads, and nothing is
 * exported, so it has to be imported for its effect. The keys of each table are the published
 * names, some of them a second spelling of the same function.
 */
import { publishAll, publishGlobal } from '../names/names.ts';
import {
  GetProperty,
  GetResource,
  GetResourceRef,
  getKnownFolderLocations,
  loadClass,
  parseLinks,
  ResolveAliases,
} from './aliases.ts';
import {
  createPackage,
  getConnectionId,
  getGuid,
  getPackage,
  getTemporaryPath,
  isInstanceOf,
  isInstanceOfAny,
} from './basics.ts';
import { CssClassToggler } from './class-toggler.ts';
import { _populateFromJson, clone, objectsAreEqual } from './copies.ts';
import { getDatePortion, setupDateWrapper } from './dates.ts';
import { debug, error, warn } from './log.ts';
import { getMapView, getName, getRootElement, getZoomLevel } from './map-element.ts';
import { fieldReplace, resolveFolderAliases } from './texts.ts';
import { convertUnit, normalizeUnit, resizeGrid } from './units.ts';
import {
  encodeHtmlValue,
  encodeXmlAttributeValue,
  encodeXmlName,
  encodeXmlValue,
  getChildNodeByName,
  getChildNodesByName,
  getNodeInnerXml,
  getNodeValue,
  getNodeXml,
  getXmlDom,
  htmlEscape,
  setNodeValue,
  XML2JSON,
} from './xml.ts';
import {
  getFirstRow,
  getHashCode,
  getRecordSet,
  getRowAt,
  json2xml,
  nodeVal,
  parseXml,
  surfaceTransformerPathGenerator,
  transformToXML,
  transformXml,
} from './xml-json.ts';

publishAll('Qel.Map', { getName, getRootElement });
// A shorthand key takes its name from the import, so renaming a function there renames the
// published member too, unless the old key is written out. `Error`, `Debug` and `Warn` are the
// very same functions as their lower-case forms.
publishAll('Qel.Util', {
  error,
  Error: error,
  debug,
  Debug: debug,
  warn,
  Warn: warn,
  getGuid,
  clone,
  objectsAreEqual,
  getPackage,
  createPackage,
  isInstanceOf,
  isInstanceOfAny,
  _populateFromJson,
  getConnectionId,
  getTemporaryPath,
  getZoomLevel,
  getMapView,
  getDatePortion,
});
// `ResolveFolderAliases` is only another spelling, whereas `ResolveAliases` is a function of its
// own from another module.
publishAll('Qel.Util', {
  fieldReplace,
  resolveFolderAliases,
  ResolveFolderAliases: resolveFolderAliases,
  ResolveAliases,
  getKnownFolderLocations,
  GetProperty,
  GetResource,
  GetResourceRef,
  parseLinks,
  loadClass,
  normalizeUnit,
  convertUnit,
  resizeGrid,
});
// `getNodeXml` goes out under three names, so a change to it reaches callers of all three.
publishAll('Qel.Util', {
  getXmlDom,
  getChildNodeByName,
  getChildNodesByName,
  getNodeValue,
  setNodeValue,
  getNodeXml,
  getNodeOuterXml: getNodeXml,
  getXmlFromNode: getNodeXml,
  getNodeInnerXml,
  encodeHtmlValue,
  encodeXmlValue,
  encodeXmlAttributeValue,
  encodeXmlName,
  XML2JSON,
  json2xml,
  transformXml,
  parseXml,
  nodeVal,
  transformToXML,
  getHashCode,
  getRecordSet,
  getFirstRow,
  getRowAt,
  surfaceTransformerPathGenerator,
});
// Publishing only offers the function; the date constructor is replaced when somebody calls it.
publishAll('Qel.Core.DateTime', { setupDateWrapper });
publishAll('Qel.Toolkit.UI', { CssClassToggler });
publishGlobal('htmlEscape', htmlEscape);
