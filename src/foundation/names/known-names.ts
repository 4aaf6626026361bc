/**
 * The names by which code finds what it doesn't import, and what it finds there. A name that isn't in these tables is an
 * error of the compiler, unless it comes from configuration. Who registers or publishes something that others look up
 * adds a row, with `import type` from whichever room the type is in.
 */

import type { SurfaceFactory } from '../../cards/widgets/base-map-widget.ts';
import type { DefaultAudioRecorder } from '../../commands/capture/audio-recorder.ts';
import type { CommandNotice } from '../../commands/command-event.ts';
import type { EditCommand } from '../../drawing/editing/edit-command.ts';
import type { SelectionSet } from '../../drawing/editing/selection-set.ts';
import type { getDrawingSurface } from '../../drawing/surface/drawing-surface.ts';
import type { TransactionClient } from '../../edits/transaction-client.ts';
import type { ComposedMap } from '../../map/composition/composition.ts';
import type { MapViewComponent } from '../../map/composition/default-composition.ts';
import type { HotCommandClass } from '../../map/composition/legend-entries.ts';
import type { LayerTemplates } from '../../map/composition/on-demand/on-demand-templates.ts';
import type { ImageryManager } from '../../map/layers/imagery-manager.ts';
import type { IMapLayer } from '../../map/object/map-layer.ts';
import type { SmartSelector } from '../../map/selection/smart-selector.ts';
import type { LocalCacheEngine } from '../../offline/replication/local-cache.ts';
import type { GeoLocationRecorder } from '../../position/trail-recorder.ts';
import type { Resource } from '../../resources/resource.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import type { DisplayMapSelect } from '../../screens/commands/display-map-select.ts';
import type { DisplaySettings } from '../../search/classic/display-result.ts';
import type { VantuList } from '../../search/record-list.ts';
import type { VantuLocateUI } from '../../search/search-bar-link.ts';
import type { CommandContext, FolderTable } from '../../state/application-context.ts';
import type { DisplayCache } from '../../streaming/collisions/display-cache.ts';
import type { SFLHiLiteLayer } from '../../streaming/layer/hilite-layer.ts';
import type { StreamingFeatureLayer } from '../../streaming/layer/streaming-feature-layer.ts';
import type { Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import type { SurfaceContainerFactory } from '../../surfaces/container-factory.ts';
import type { DisambiguationDialog } from '../../surfaces/tooltips/disambiguation-dialog.ts';
import type { TooltipSwitch } from '../../surfaces/tooltips/tooltip.ts';
import type { getJson } from '../connection/scripts/script-requests.ts';
import type { IConnection, IResponseCache } from '../connection/types.ts';
import type { QelEvent } from '../events/event.ts';
import type { ObjectRegistry } from '../registries/application-objects.ts';
import type { GridObject, Unit } from '../util/units.ts';

/**
 * What a map's registry holds, by the names in `ApplicationObjectNames` and a few that only stand here. What the app's
 * start doesn't put there before all else may be missing, and has a question mark.
 */
export interface SharedObjects {
  map?: ComposedMap;
  mapName: string;
  appName: string;
  appID: string;
  appFolder: string;
  /** The folder of the app's own page. */
  appLocation: string;
  appDB: string;
  connectionID: string;
  localConnectionId: string;
  KNOWNFOLDERLOCATIONS: FolderTable;
  /** Names of the known folders that a text never gets back as their aliases. */
  systemFolders: string[];
  /** The settings of the map composition. */
  appSettings?: Element;
  mapCompName: string;
  /** Where the map composition was found. */
  mapCompositionFile?: string;
  /** Where the app configuration was found. */
  appConfigFile?: string;
  knowMapCompositionLocations: FolderTable;
  mapViewComponent?: MapViewComponent;
  imgLocation: string;
  transformerPaths: string[];
  imageryManager?: ImageryManager;
  smartSelector?: SmartSelector;
  /** How far beside a thing, in pixels, a finger may land. */
  PixelTolerance?: number;
  /** The layers that show what is chosen. */
  hiliteParcelLayer?: IMapLayer[];
  /** What runs each command, by menu type and the item's id. */
  menuCommands?: Record<string, Record<string, () => void>>;
  CommandExecuteEvent?: QelEvent<CommandNotice>;
  GeoLocationRecorder?: { recorder: GeoLocationRecorder | null };
  conversionTable?: Record<string, Unit>;
  appLogger?: { [operation in 'Error' | 'Debug' | 'Warn']?: (text: string) => void };
  gridObject?: GridObject;
  resultsListContainer?: HTMLElement;
  /** The search box, and the list that searches may fill. */
  locateUI?: VantuLocateUI;
  listObject?: VantuList;
  /** The layer of the account's own addresses, and the name under which it is published. */
  customAddressLayer?: string;
  publishedCustomAddressLayer?: string;
  /** What taps on the map have found, where a page around the app shows it in a list. */
  mapObservers?: { selectObserver?: { getMoreResults?(): { hide(): void } | null | undefined } };
  /** Shows the one point that a search has found. */
  pushpinLayer?: StreamingFeatureLayer;
  /** The control's own entities of a search result. */
  locateLayer?: any;
  /** Tells whether what is chosen is to be measured. */
  drawingtools?: { isMeasureOn?(): boolean };

  /** The parts of each surface, which configuration registers: by surface, then by part. */
  stMap?: Record<string, any>;
  /** What tells the records at a place on the map. */
  DisambiguationDialog?: DisambiguationDialog;
  mapTooltip?: HTMLElement;
  globalTooltipToggle?: TooltipSwitch;
  /** Lets the user choose the tooltip fields of a layer, for which a record may stand. */
  tooltipPicker?: { load(reference: ResourceReference, recordKey?: string): void };
  /** Identifies with one layer before all others. Nobody registers one yet. */
  identifyCommand?: { setPreferredResource(kind: 'USER', reference: ResourceReference): void };
  /** Tools that draw, with the properties of what they would draw next. */
  drawCommand?: { renderingProperties: Record<string, unknown> };
  placeIconCommand?: { renderingProperties: Record<string, unknown> };
  freehandDrawCommand?: object;
  placeLabelCommand?: object;
  imageOverlayCommand?: object;
  measureCommand?: object;
  selectionSet?: SelectionSet;
  /** Finds room for symbols and labels, where a page wants that: on the map, and on a print. */
  displayCache?: DisplayCache;
  printDisplayCache?: DisplayCache;
  /** Factories of surfaces that a page around the app offers. */
  surfaces?: { _default?: SurfaceFactory };
  /** The text "false" hides what only helps while an application is being set up. */
  debugMode?: string;
  /** A link of the page around the app that shows its target in a lightbox. */
  surfaceEditorBox?: HTMLElement;
  /** Limits of streamed layers, which configuration registers. */
  SFLConfig?: { maxCftidNumPerRequest?: number | string };

  /** How a found place is zoomed to and shown, where configuration registers it. */
  selectStyleOverrides?: DisplaySettings;
}

/**
 * What code looks up among the published names. What may not be published when somebody asks has a question mark here
 * too, and what nobody has built yet is `any`.
 */
export interface PublishedNames {
  applicationObjects?: ObjectRegistry;
  connectionID?: string;
  map?: ComposedMap;
  MAPKEY?: string;
  /** Takes the selection's balloon and shape off the map. A page around the app may offer it. */
  resetBalloonAndShape?: (map: ComposedMap | undefined) => void;
  /** Puts commands that log activities into places of a page. A page around the app may offer it. */
  setupLogActivityToolbar?: (mapName: string, places: Record<string, ArrayLike<Element>>) => void;
  'Qel.CommandContext': CommandContext;
  'Qel.Command.EditCommand'?: typeof EditCommand;
  'Qel.Core.Cache'?: IResponseCache & { init?(connection: IConnection, registry: ObjectRegistry): void };
  'Qel.Core.Drawing.Symbolizer': typeof Symbolizer;
  'Qel.Core.Geometry.Handle'?: new (...settings: any[]) => object;
  'Qel.Layer.Resource': typeof Resource;
  'Qel.Layer.ResourceReference': typeof ResourceReference;
  'Qel.Layer.SFLHiLiteLayer'?: typeof SFLHiLiteLayer;
  'Qel.Map.getDrawingSurface'?: typeof getDrawingSurface;
  'Qel.Toolkit.Commands.EditSystems'?: HotCommandClass;
  'Qel.Toolkit.UI.Surfaces.SurfaceContainerFactory'?: typeof SurfaceContainerFactory;
  'Qel.TransactionClient': typeof TransactionClient;
  /** Templates of layers that are made when they are needed, by tag. */
  'Qel.Util.OnDemandLayers'?: LayerTemplates;
  /** The next number of `getGuid`. */
  'Qel.Util._guidCount'?: number;
  'Qel.Util.getJson': typeof getJson;

  'Qel.Core.LocalCache'?: LocalCacheEngine;
  'Qel.Cookbook.Action'?: any;
  'Qel.Cookbook.DefaultAudioRecorder'?: typeof DefaultAudioRecorder;
  'Qel.Toolkit.Commands.DisplayMapSelect'?: typeof DisplayMapSelect;
  'Qel.Toolkit.Commands.EditLocation'?: any;
}

/** The next step of each published name that begins with those before it. */
type StepAfter<Steps extends string, Name = keyof PublishedNames> = Name extends `${Steps}.${infer Rest}`
  ? Rest extends `${infer Step}.${string}`
    ? Step
    : Rest
  : never;

/** What stands below some steps, as an object: `NameTree<'Qel'>` has what the rows say under `Layer.Resource`. */
export type NameTree<Steps extends string> = {
  [Step in StepAfter<Steps>]: (`${Steps}.${Step}` extends infer Name extends keyof PublishedNames
    ? PublishedNames[Name]
    : unknown) &
    ([StepAfter<`${Steps}.${Step}`>] extends [never] ? unknown : NameTree<`${Steps}.${Step}`>);
};

/** `never` for a literal text, so that a parameter which also takes texts from configuration refuses a misspelt name. */
export type Configured<Name extends string> = Record<never, never> extends Record<Name, 1> ? unknown : never;

/** A parameter of this type takes the name of a member, or a text from configuration. */
export type Named<Owner, Name extends string> = Name extends keyof Owner ? unknown : Configured<Name>;
