/*
 * Guards the names that the app publishes for callers outside its own code, by looking them up
 * once the rooms have loaded. The import of the rooms is there for its effect alone: it runs the
 * modules that define the names, before the first test starts. One list groups names by namespace,
 * the other holds names without a prefix, and both go through the same helper, which hands back
 * those that lead to nothing. Only presence is checked: a name that leads to something else than
 * before still passes, and a published name that neither list holds goes unnoticed.
 */
import { expect, test } from 'vitest';
import { resolveName } from '../foundation/names/names.ts';
import './rooms.ts';

/**
 * What configuration files, templates and configured scripts on the data service call by name. A name that is missing
 * here breaks files that nobody can find from this code, so names are only ever added.
 */
const PUBLISHED = {
  Qel: `Abstraction Cookbook Identify ImageSource Layers Legacy UI Exception TransactionClient
    TransactionClientLocal`,
  'Qel.Cookbook': 'AppInstantiator CommandMenu Commands DefaultAudioRecorder SetupMenu VantuMenu',
  'Qel.Cookbook.CommandMenu.DefaultCommands': 'CheckIn GeoLocate HomeView Logout Redo Undo',
  'Qel.Toolkit': 'AALProcessMode FileCacheManager FileDownloader IOFileManager Help Log Query ShakeEvent UI',
  'Qel.Toolkit.UI': 'CssClassToggler HelpEnabledControl',
  'Qel.Env': 'ApplicationObjectNames ApplicationObjects Connections Resources',
  'Qel.Env.ApplicationObjects': 'addMap',
  'Qel.Env.Connections': 'getConnectionId getConnectionObject',
  'Qel.Conn': 'Connection NumberOfConnections OfflineMessage isOnline',
  'Qel.Command': 'BaseCommand CommandController',
  'Qel.Map': 'getName getRootElement',
  'Qel.Drawing': 'IStyle SldBodyStyle SldStyle',

  'Qel.Core': `Cache Event Memento NamedStack OperationManager QueryModel QueryProxy QueryProxyArcGIS StaticEvent
    StaticEventHandler StoreManager TransactionDescriptions TransactionNames`,
  'Qel.Core.Collections': `CollectionChangedAction FieldType FieldTypes JSON2RecordSet ObservableCollection
    ObservableObject OrderedHashtable Record RecordSet RecordUtils`,
  'Qel.Core.DateTime': 'setupDateWrapper',
  'Qel.Core.Drawing': 'Constants Shape SldBodyStyle SldStyle hexToRgba rgbaToHex',
  'Qel.Core.Geometry': `Bounds Circle ComplexPolygon LatLongToMercator LineSegment LineString MercatorToLatLong
    MultiLineString MultiPolygon NPointPolygon Point Point3D Polygon Polyline complexPolygon distanceBetweenLatLongs
    geoJsonGeomToWKT getUnrotatedPosition multiLineString multiPolygon parseWKT`,
  'Qel.Core.Layers': 'MapLayers',
  'Qel.Core.Memento': `DataSetMemento DrawingMemento EditMemento FieldMemento NameValueMemento RecordMemento
    RecordSetModifiedMemento ValueMemento ViewMemento`,
  'Qel.Core.Tier2.GeoUtils': 'Buffer DistanceUnit',
  'Qel.Core.Transaction': `BufferRowAction GetByGeometryRowAction GetByKeyRowAction GetQueryRowAction IRowAction
    StringRowAction`,
  'Qel.Core.TransactionEngine': 'TeTransaction',
  'Qel.Core.WktTools': '_deleteBlankStringFromArray getGeoStructFromWkt',

  'Qel.Util': `DoPostDirect Debug Error EventManager EventPriority Factory GeometryToGeoJSON GetPointFromDistance
    GetProperty GetResource GetResourceRef MRU ResolveAliases ResolveFolderAliases Warn XML2JSON _constructParamsDict
    _constructUrlFromHashtable _constructUrlFromHashtableUseEncoding _getType _joinArr _populateFromJson addBuffer
    buildJsonResponse clone convertUnit createPackage createPlexaGeom debug decodeRenderingProperty encodeHtmlValue
    encodeRenderingProperty encodeXmlAttributeValue encodeXmlName encodeXmlValue error evaluateCalculatedFields
    fieldReplace findFile getAllFiles getChildNodeByName getChildNodesByName getClassFromString getCommand
    getConnectionId getCookie getDatePortion getFile getFirstRow getGuid getHashCode getJSONRow getJson
    getKnownFolderLocations getLdr getMapView getNodeInnerXml getNodeOuterXml getNodeValue getNodeXml getPackage
    getRecordSet getRowAt getSpatialX2 getSubstore getTemporaryPath getXmlDom getXmlFromNode getZoomLevel isInstanceOf
    isInstanceOfAny isPhoneShell isSameObject json2xml loadClass loadDisplayScripts loadRecordProcessors
    loadUserScripts2 nodeVal normalizeUnit objectsAreEqual parseLinks parseStyleOverrides parseXml putFile
    resizeGrid resolveFolderAliases serializeStyleOverrides serverXml2Json setCookie setNodeValue
    surfaceTransformerPathGenerator transformToXML transformXml uniqueScripts warn`,
  'Qel.MX.Form': 'reducers',
  'Qel.Toolkit.UI.StatorForm': 'Constants InputValidator defaultWidgetConfig widgets',
  'Qel.Toolkit.UI.StatorForm.Listeners': 'Hide Refresh SetValue Show',
  'Qel.Toolkit.UI.StatorForm.Util': 'compile getDefinition getFieldValues resolveAliases validateData',
  'Qel.Toolkit.UI.StatorForm.Validators': `Date Digits Email Equality Length Numeric Range Regex Required Script Url
    UsPhone`,
  'Library.StoreSurfaces': `AALPanelActions AALPanelContainer ADD_AALPANEL_COMMAND ADD_ROUTE CLOSE_AALPANEL
    CLOSE_ALL_AALPANEL CLOSE_COMMAND_MENU CLOSE_DETAILS_PAGE COMMAND_MENU_BACK COMMAND_MENU_SET_PATH CONFIRM_ADD_BUTTON
    CONFIRM_BUTTON_CLICKED CONFIRM_CLEAR CONFIRM_CLOSE CONFIRM_OPEN CONFIRM_SETUP CREATE_AALPANEL CREATE_COMMAND_MENU
    CommandMenu CommandMenuPanelCommands CommandMenuPanelContainer CommandMenuPanelReducer Confirm ConfirmContainer
    Desktop DetailsContainer ExternalWrapper FullScreenPanelCommands FullScreenPanelContainer Modal ModalCommands
    ModalContainer ModalContainerV2 ModalFooter ModalV2 OPEN_AALPANEL OPEN_DETAILS_PAGE PAUSE_RECORDING POP_DETAILS_PAGE
    PUSH_DETAILS_PAGE REMOVE_AALPANEL REMOVE_ALL_DETAILS_PAGE REMOVE_DETAILS_PAGE REMOVE_ROUTE ROUTE_SELECTED
    RUN_COMMAND_MENU_ITEM SAVE_RECORDING SELECT_COMMAND_MENU_ITEM SET_DETAILS_PAGE START_RECORDING TOGGLE_PREVIEW_MODE
    UPDATE_AALPANEL_DETAIL WorkflowPanelCommands WorkflowPanelContainer aalPanelReducer addAALPanelCommand addRoute
    closeAALPanel closeAllAALPanel closeAllFullScreenPanel closeAllModal closeAllWorkflowPanel closeCommandMenu
    closeDetailsPage commandMenuBack commandMenuReducer confirmAddButton confirmButtonClicked confirmClear confirmClose
    confirmOpen confirmReducer confirmSetup createAALPanel createCommandMenu detailsReducer fullScreenPanelReducer
    modalReducer modalReducerV2 openAALPanel openDetailsPage pauseRecording popDetailsPage pushDetailsPage removeAALPanel
    removeAllDetailsPage removeDetailsPage removeRoute routeSelected runCommandMenuItem saveRecording
    selectCommandMenuItem setDetailsPage setPath startRecording togglePreviewMode updateAALPanelDetail
    workflowPanelReducer`,
  'Qel.Toolkit.UI.Surfaces': `AALPanel Balloon ClassicUIDialog CommandMenu CommandMenuPanel CommandMenuPanelEvents
    Confirm Detail FullScreenPanel Modal ModalV2 Page Panel ShowMoreResults Summary SurfaceContainerFactory WorkflowPanel
    WorkflowPanelEvents`,
  'Qel.Toolkit.Commands': 'DetailsCommand DisplayMapSelect',
  'Qel.Locate': 'displayResult',
  'Qel.Toolkit.Locate': 'DisplayResult Generic GetBoundsForDisplayResults',
  'Qel.Toolkit.Commands.Locate': 'Address Query',
  'Qel.Toolkit.UI.Locate': `AddressAutocomplete Autocomplete ContactAutocomplete ProximityAddressAutocomplete
    ProximityAutocomplete
    VantuAutocomplete`,
  'Qel.MXD.Locate': 'OwnerLocate',
  'Qel.Util.Query': 'ContextQuery',
  'Qel.Util.Factory': 'load',
  'Qel.Util.Mobile': 'Battery Mode',
};

/**
 * Names that are looked up with no namespace in front. Several stand in the lists above as well,
 * such as ValueMemento, which is also under 'Qel.Core.Memento'. The two entries are checked apart,
 * one as 'ValueMemento' and the other as 'Qel.Core.Memento.ValueMemento', so neither makes the
 * other needless.
 */
const PUBLISHED_GLOBALS = `DataSetMemento DrawingMemento EditMemento FieldMemento Memento MenuBalloon NameValueMemento
  PageTransitions QEVBaseCommand
  RecordMemento RecordSetModifiedMemento ValueMemento ViewMemento WKT distanceBetweenLatLongs geoJsonGeomToWKT
  htmlEscape`;

/**
 * Gives back the names that lead to nothing, in the order of the list. The prefix goes in front
 * for the lookup alone, so the result holds the short names: for 'getName getRootElement' with the
 * prefix 'Qel.Map.', it looks up 'Qel.Map.getName' and 'Qel.Map.getRootElement', and returns
 * ['getRootElement'] if just the second is missing. The prefix must bring its own dot at the end,
 * because none is added here.
 */
function missingOf(names: string, prefix = ''): string[] {
  // A run of spaces and line breaks counts as one separator, which lets the long lists wrap and be
  // indented. White space at the very start or end of a list would yield an empty name, and so a
  // lookup of the bare prefix. Only undefined counts as missing; a name that holds null or false
  // is there.
  return names.split(/\s+/).filter((name) => resolveName(prefix + name) === undefined);
}

// Each namespace gets a test of its own: its key and its list are spread over the two parameters,
// and the key fills the %s in the title. One namespace that fails doesn't keep the others from
// being checked.
test.each(Object.entries(PUBLISHED))('the names of %s are published', (namespaceName, names) => {
  // Comparing the whole result with an empty array puts all the missing names of a namespace into
  // one failure message, where a check name by name would stop at the first. The keys have no dot
  // at their end, so it is added here.
  expect(missingOf(names, `${namespaceName}.`)).toEqual([]);
});

// With no second argument the prefix is empty, and the names are looked up as they stand.
test('the names of the page itself are published', () => {
  expect(missingOf(PUBLISHED_GLOBALS)).toEqual([]);
});
