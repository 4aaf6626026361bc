/*
 * Loads the foundation for its side effect of publishing, then checks that each listed name can be
 * found under its namespace. A name counts as published when `resolveName` gives anything but
 * undefined; what kind of thing it finds isn't checked.
 */
import './names.ts';
import { expect, test } from 'vitest';
import { resolveName } from './names/names.ts';

/** What configuration files, templates and configured scripts call by name. */
const PUBLISHED = {
  'Qel.Env': 'Connections ApplicationObjects ApplicationObjectNames Resources',
  'Qel.Core': 'Event StaticEvent StaticEventHandler',
  'Qel.Core.Collections': 'ObservableCollection ObservableObject CollectionChangedAction',
  'Qel.Core.DateTime': 'setupDateWrapper',
  'Qel.Toolkit.UI': 'CssClassToggler',
  'Qel.Map': 'getRootElement getName',
  'Qel.Util': `EventManager EventPriority getGuid clone getPackage createPackage isInstanceOf isInstanceOfAny
    _populateFromJson getConnectionId getTemporaryPath objectsAreEqual getZoomLevel getMapView error Error debug Debug
    warn Warn fieldReplace resolveFolderAliases ResolveFolderAliases getXmlDom getChildNodeByName getChildNodesByName
    getXmlFromNode getNodeValue getNodeXml getNodeOuterXml getNodeInnerXml setNodeValue encodeHtmlValue encodeXmlValue
    encodeXmlAttributeValue encodeXmlName XML2JSON getDatePortion json2xml transformXml parseXml nodeVal getHashCode
    getRecordSet getFirstRow getRowAt surfaceTransformerPathGenerator transformToXML ResolveAliases GetProperty
    GetResource GetResourceRef getKnownFolderLocations parseLinks loadClass normalizeUnit convertUnit resizeGrid`,
};

test.each(Object.entries(PUBLISHED))('the names of %s are published', (namespaceName, names) => {
  // Splitting at any run of whitespace lets a long list wrap over several lines. 'Event' under
  // 'Qel.Core' is looked up as 'Qel.Core.Event'. The missing names are gathered first, so that a
  // failure shows all of a namespace's gaps at once.
  const missing = names.split(/\s+/).filter((name) => resolveName(`${namespaceName}.${name}`) === undefined);
  expect(missing).toEqual([]);
});
