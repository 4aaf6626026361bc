/*
 * Opens a surface container, fills it from a template or from built-in markup, loads a small map
 * and ties the buttons to a trail recorder. Each recorded point goes through `showPoint` into a
 * queue, and on to the map layer as soon as that exists. Closing the panel leaves an unfinished
 * recorder in the registry of application objects, where the next panel looks for it; stopping
 * puts null there. The template, the map and the name check answer through callbacks, so
 * `container` being set is what tells late answers that the panel is still open.
 */
import { toElements } from '../../cards/templates/markup.ts';
import { Templates } from '../../cards/templates/templates.ts';
import { errorMessage } from '../../foundation/connection/types.ts';
import type { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { debug, error } from '../../foundation/util/log.ts';
import { resolveFolderAliases } from '../../foundation/util/texts.ts';
import { getPointFromDistance } from '../../geometry/earth/sphere.ts';
import { Point } from '../../geometry/point.ts';
import { Polygon } from '../../geometry/polygon.ts';
import { geometryToGeoJSON } from '../../geometry/texts/geojson.ts';
import { ModalMap, type ModalMapBinding, type SmallBaseMap } from '../../map/small-map/modal-map.ts';
import { LeafletGeoJSONLayer } from '../../map/small-map/small-map-layer.ts';
import { alertNatively } from '../../platform/shell/dialogs.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { isRealFix, type PositionFix } from '../../position/fix.ts';
import { GeoLocationManager } from '../../position/location-manager.ts';
import type { FixFeature } from '../../position/trail.ts';
import { GeoLocationRecorder, type TrailRecorderParameters } from '../../position/trail-recorder.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import { connectionOf } from '../../resources/connection-of.ts';
import type { SurfaceContainer, SurfaceContainerParameters } from '../../surfaces/container.ts';
import { SurfaceContainerFactory } from '../../surfaces/container-factory.ts';
import { drawRecorder, RecorderView } from './recorder-view.ts';

interface RecorderPanelParameters {
  /**
   * `modal` is a text here: just the exact text `true` makes the panel modal.
   */
  surfaceParams?: { containerId?: string; surfaceId?: string; title?: string; modal?: string };
  /** Further members go to the small map. */
  modalMapBinding?: ModalMapBinding;
  recorderParams?: Partial<TrailRecorderParameters>;
  layerStyle?: { recorder?: { stroke?: string; radius?: number } };
  /**
   * Called when a trail starts and again when it resumes after a pause.
   */
  onStart?: (trailId: string) => void;
  onPause?: (trailId: string | undefined) => void;
  onStop?: (trailId: string | undefined) => void;
}

interface RecorderPanelContext {
  remoteConnectionId?: string;
  mapName?: string;
  applicationObjects: Pick<ObjectRegistry, 'addObject' | 'getObjectByName'>;
}

const TITLE = 'Trail Recorder';
const TEMPLATE = 'geolocationrecordersurface';
const DONE_BUTTON = 'recorderDoneButton';
/** The registry name under which a recorder goes on without its panel. */
const PARKED = 'GeoLocationRecorder';
/** Pixels, where the surface has no size yet. */
const DEFAULT_SIZE = 500;
/** Metres from the device to the corners of the first view. */
const VIEW_DISTANCE = 500;
/** Metres from the device to the tip of its arrow; the rear corners are twice as far. */
const ARROW_LENGTH = 2;

/**
 * Reads a leading number out of a text, so `12.5 m` gives 12.5; undefined or a text without a
 * number gives 0.
 */
function numberOr0(value: unknown): number {
  return Number.parseFloat(String(value)) || 0;
}

/** An arrow head along the direction of travel; northward where the device knows none. */
function travelMarker(fix: PositionFix): FixFeature {
  const { longitude, latitude, heading } = fix.coords;
  // `turn` is in degrees, added to the heading. With a heading of 90 the rear corners below lie at
  // 240 and 300 degrees.
  const at = (turn: number, distance: number) =>
    getPointFromDistance(new Point(longitude, latitude), (heading || 0) + turn, distance);
  const tip = at(0, ARROW_LENGTH);
  // The tip comes first and last, because a polygon's ring has to end where it begins.
  const corners = [tip, at(150, 2 * ARROW_LENGTH), at(210, 2 * ARROW_LENGTH), tip];
  debug(`GLRecorder Surface displays travel point [${longitude}, ${latitude}]`);
  return { ...geometryToGeoJSON(new Polygon(corners)), properties: { gpsLocation: fix } } as FixFeature;
}

/**
 * The panel with which the user records a trail and watches it on a small map. The recording goes on when the panel is
 * closed, and the next panel takes it up again.
 */
export class GeoLocationRecorderPanel {
  private readonly surfaceParams: { containerId: string; surfaceId: string; title: string; modal: boolean };
  private readonly mapBinding: ModalMapBinding & { SurfaceId: string };
  /**
   * Replaced when a new trail gets its name, and when a parked recorder brings its own parameters.
   */
  private recorderParams: TrailRecorderParameters;
  private readonly layerStyle: { stroke: string; radius: number };
  private readonly context: RecorderPanelContext & { remoteConnectionId: string; mapName: string };

  /**
   * Set while the panel is open. `dispose` clears it, and the callbacks that may come late check
   * it.
   */
  private container: SurfaceContainer | undefined;
  private view: RecorderView | undefined;
  /**
   * Undefined before the first start and again after a stop, so that the start button then begins
   * a new trail.
   */
  private recorder: GeoLocationRecorder | undefined;
  private smallMap: ModalMap | undefined;
  private baseMap: SmallBaseMap | undefined;
  /**
   * Undefined until the small map has loaded; until then the points wait in `queue`.
   */
  private recorderLayer: LeafletGeoJSONLayer | undefined;
  /** Features that wait for the layer. */
  private queue: FixFeature[] = [];
  /** While the service is asked whether the name is free. */
  private isChecking = false;

  constructor(
    private readonly params: RecorderPanelParameters | null | undefined,
    context: RecorderPanelContext,
  ) {
    const { surfaceParams, modalMapBinding, recorderParams, layerStyle } = params ?? {};
    this.context = { remoteConnectionId: 'MX', mapName: 'qelMapDiv', ...context };
    // `modal` stands after the spread so that the boolean replaces the caller's text. The other
    // defaults stand before it, so the caller's values win; a member passed as undefined wins too.
    this.surfaceParams = {
      containerId: 'recorder_container',
      surfaceId: 'recorder_surface',
      title: TITLE,
      ...surfaceParams,
      modal: surfaceParams?.modal === 'true',
    };
    this.mapBinding = { SurfaceId: 'glRecorderMapViewDiv', ...modalMapBinding };
    // The two numbers come after the spread, or the caller's unconverted values would overwrite
    // them.
    this.recorderParams = {
      trailName: '',
      trailNote: '',
      resourceName: '',
      connectionId: 'LOCAL',
      fragmentInterval: 10,
      ...recorderParams,
      interval: numberOr0(recorderParams?.interval),
      distanceTolerance: numberOr0(recorderParams?.distanceTolerance),
    };
    this.layerStyle = { stroke: '#0000FF', radius: 2, ...layerStyle?.recorder };
  }

  isRunning(): boolean {
    return this.recorder?.isRunning() === true;
  }

  // Opening and closing

  render(): void {
    const { containerId, surfaceId, title, modal } = this.surfaceParams;
    const params: SurfaceContainerParameters = {
      surfaceContainerType: 'workflowpanel',
      id: containerId,
      options: {
        modal,
        title,
        buttons: [{ id: DONE_BUTTON, location: 'right', Name: 'Done' }],
        isMap: true,
      },
    };
    // The order matters: the surface is put into the container, the container is shown, and only
    // then does `fill` run, because it measures the surface.
    new SurfaceContainerFactory().createSurfaceContainer(params, (container) => {
      if (!container) return;
      this.container = container;
      // Closing the container by its own means has to end in `dispose` too, or the recorder would
      // not be parked.
      container.onDisposeListener?.addCallback(() => this.dispose());
      const surface = document.createElement('div');
      surface.id = surfaceId;
      // All the room that the panel has, for the map.
      surface.style.height = '100%';
      container.render(surface, () => container.show(() => this.fill(surface)));
    });
  }

  private fill(surface: HTMLElement): void {
    // The button belongs to the container and not to the surface, hence the search through the
    // whole document.
    document.getElementById(DONE_BUTTON)?.addEventListener('click', () => this.dispose());
    const size = {
      width: surface.clientWidth || DEFAULT_SIZE,
      height: surface.clientHeight || DEFAULT_SIZE,
    };
    // Runs when the template has been looked up. The panel may be closed by then, and there is
    // nothing left to fill. Without markup from a template the built-in content is drawn.
    const show = (markup?: string | null) => {
      if (!this.container) return;
      if (markup) surface.replaceChildren(toElements(markup));
      else drawRecorder(surface, this.mapBinding.SurfaceId, size.height);
      this.bind(surface);
    };
    Templates.runTemplate(TEMPLATE, null, size, this.context.mapName, show);
  }

  private bind(surface: HTMLElement): void {
    // The view looks up its parts once, on creation, so the surface must have its content by now.
    this.view = new RecorderView(surface);
    this.view.startButton?.addEventListener('click', () => this.startOrPause());
    this.view.stopButton?.addEventListener('click', () => this.stop());
    // Not only when the map is there: until then the user could start a second recorder.
    this.takeUpParkedRecorder();
    this.refresh();
    this.smallMap = new ModalMap(this.mapBinding, null, this.context);
    this.smallMap.render(null, null, (baseMap) => {
      // `baseMap` has to be set before `centre` can be called, since `centre` passes over a fix
      // while there is no map. The layer likewise comes before the request for the trail so far,
      // so that points can be drawn at once.
      this.baseMap = baseMap;
      this.addRecorderLayer(baseMap);
      this.recorder?.getCurrentTrailData();
      this.centreOnNextFix();
    });
  }

  private addRecorderLayer(baseMap: SmallBaseMap): void {
    const description = {
      className: 'Qel.Layer.LeafletGeoJSONLayer',
      options: { style: this.layerStyle },
    };
    const [layer] = baseMap.addLayers([description]);
    // Only this class is known to have `setData`. With any other result `recorderLayer` stays
    // undefined and the points remain in the queue.
    if (layer instanceof LeafletGeoJSONLayer) this.recorderLayer = layer;
    else debug('Recorder Layer is not ready. Cannot add data manually');
  }

  private takeUpParkedRecorder(): void {
    const recorder: GeoLocationRecorder | null | undefined =
      this.context.applicationObjects.getObjectByName(PARKED)?.recorder;
    // Nothing was parked, null was put there by `stop`, or the recorder has stopped since: in each
    // case the panel begins without a recorder.
    if (!recorder || recorder.isStopped()) return;
    // The recorder's own parameters replace those this panel was given, so that the name shown is
    // that of the running trail.
    this.recorderParams = recorder.getParams();
    if (this.view?.nameField) this.view.nameField.value = this.recorderParams.trailName;
    this.listenTo(recorder);
  }

  /** Closes the panel. A recorder that has not been stopped goes on by itself. */
  dispose(): void {
    const { container, recorder } = this;
    // The Done button and the container's listener both lead here; just the first call does the
    // work.
    if (!container) return;
    // Cleared before anything else, so that a call coming back from `container.remove()` below
    // returns at once.
    this.container = undefined;
    if (recorder) {
      // The recorder outlives the panel and must not go on calling it. Removal works because
      // `showPoint` and `complete` are fields holding one function each, the same that `listenTo`
      // added.
      recorder.getPointEventHandler.removeCallback(this.showPoint);
      recorder.stopEventHandler.removeCallback(this.complete);
      this.recorder = undefined;
      this.park(recorder);
      showToast('Trail Recorder is running in background', { header: TITLE });
    }
    // `centre` may still be waiting for its first real fix.
    GeoLocationManager.locationChangedEventHandler.removeCallback(this.centre);
    this.smallMap?.dispose();
    this.smallMap = undefined;
    this.baseMap = undefined;
    this.recorderLayer = undefined;
    this.queue = [];
    this.view = undefined;
    container.remove();
  }

  /**
   * Null says that there is no recorder to take up.
   */
  private park(recorder: GeoLocationRecorder | null): void {
    this.context.applicationObjects.addObject(PARKED, { recorder });
  }

  // Recording

  private startOrPause(): void {
    // One button for three cases: without a recorder it begins a new trail, with a running one it
    // pauses, with a paused one it resumes. The first case returns early because the name check
    // answers later and `record` then refreshes the view itself.
    const { recorder } = this;
    if (!recorder) {
      this.startNewTrail();
      return;
    }
    if (recorder.isRunning()) recorder.pause();
    else {
      recorder.start();
      this.centreOnNextFix();
    }
    this.refresh();
  }

  private startNewTrail(): void {
    // A second click during the check would otherwise lead to a second recorder.
    if (this.isChecking) return;
    this.isChecking = true;
    const trailName = this.view?.nameField?.value ?? '';
    // Remembered so that the answer can be matched with the panel that asked; after `dispose` the
    // field is undefined and the comparison fails.
    const { container } = this;
    // Both outcomes pass through here. If `isChecking` stayed true after a failure, the start
    // button would do nothing from then on.
    const finish = (next: () => void) => {
      this.isChecking = false;
      // Without its panel nobody could stop the recording.
      if (container === this.container) next();
    };
    this.checkName(
      trailName,
      (isFree) =>
        finish(() => {
          if (isFree) this.record(trailName);
          else this.refuseName(trailName);
        }),
      (failure) =>
        finish(() => {
          error(`Error in check Trail Name ${errorMessage(failure)}`);
          // Whoever walks on would believe that the way is recorded.
          showToast('The recording has not started. The data service does not answer.', { header: TITLE });
        }),
    );
  }

  /**
   * Looks in the trail resource for records with this name and reports through one of the two
   * callbacks. No records, or no record set at all, means that the name is free; one record or
   * more means that it is taken.
   */
  private checkName(
    name: string,
    onAnswer: (isFree: boolean) => void,
    onFailure: (failure: unknown) => void,
  ): void {
    const { connectionId, resourceName } = this.recorderParams;
    // Aliases in the resource name are resolved with the remote connection, even where
    // `connectionId` names another one, such as the default `LOCAL`.
    const dataSource = resolveFolderAliases(resourceName, Connections[this.context.remoteConnectionId]);
    const connection = connectionOf(dataSource, connectionId);
    if (!connection) {
      onFailure(`there is no connection "${connectionId}"`);
      return;
    }
    const params = { fields: '_TRAIL_NAME', keyName: '_TRAIL_NAME', keyValue: name, dataSource };
    const take = (answer: any) => {
      const sets = JSON2RecordSet(answer);
      // An answer that can't be read counts as a failure. Taken as an empty set, it would pass the
      // name off as free.
      if (sets.parseError) onFailure(sets.parseError);
      else onAnswer(!sets[0]?.getCount());
    };
    connection.getJson('getByKey.aspx', params, take, onFailure);
  }

  private refuseName(name: string): void {
    const message = `Trail Recorder cannot start. The Trail Name [${name}] exists. Please rename the trail.`;
    alertNatively(message, undefined, TITLE);
  }

  private record(trailName: string): void {
    // A copy, so the object that the earlier trail's recorder was given keeps its name.
    this.recorderParams = { ...this.recorderParams, trailName };
    const recorder = new GeoLocationRecorder(this.recorderParams, this.context);
    // The caller's callbacks are tied to the recorder and not to the panel: `dispose` leaves them
    // in place, and a panel that takes the recorder up does not add its own.
    const { onStart, onPause, onStop } = this.params ?? {};
    recorder.startEventHandler.addCallback(onStart);
    recorder.resumeEventHandler.addCallback(onStart);
    recorder.pauseEventHandler.addCallback(onPause);
    recorder.stopEventHandler.addCallback(onStop);
    // Listening begins before `start`, so that no point or stop event is missed.
    this.listenTo(recorder);
    recorder.start();
    // The layer may still show the trail recorded before in this same panel.
    this.recorderLayer?.clearData();
    this.centreOnNextFix();
    this.refresh();
  }

  private listenTo(recorder: GeoLocationRecorder): void {
    this.recorder = recorder;
    recorder.getPointEventHandler.addCallback(this.showPoint);
    recorder.stopEventHandler.addCallback(this.complete);
  }

  private stop(): void {
    if (!this.recorder) return;
    this.recorder.stop();
    // An earlier panel may have parked this recorder; without this the registry would go on
    // holding it.
    this.park(null);
  }

  /** The recorder has stopped; without a trail if it never came to record. */
  private readonly complete = (trailId: string | undefined): void => {
    // The order of refreshing and forgetting decides the status line. With a trail id the view is
    // refreshed while the recorder is still set, so it can name the saved trail. Without one the
    // recorder is forgotten first, and the view says that it is ready. Either way the next start
    // makes a new recorder.
    const { recorder } = this;
    if (trailId) this.refresh();
    this.recorder = undefined;
    recorder?.dispose();
    if (!trailId) this.refresh();
  };

  private refresh(): void {
    const { recorder } = this;
    // Shared by the two states in which nothing is being recorded: no recorder yet, and one that
    // has just stopped.
    const state = { startLabel: 'Start', startIcon: 'play', canStop: false, canRename: true } as const;
    if (!recorder) this.view?.show({ ...state, status: 'Trail Recorder is ready' });
    else if (recorder.isStopped()) {
      const status = `Recorder is stopped. Trail [${recorder.getParams().trailName}] is saved.`;
      this.view?.show({ ...state, status });
    } else {
      const isRunning = recorder.isRunning();
      this.view?.show({
        status: isRunning ? 'Trail Recorder is running' : 'Trail Recorder is paused',
        startLabel: isRunning ? 'Pause' : 'Resume',
        startIcon: isRunning ? 'pause' : 'play',
        canStop: true,
        canRename: false,
      });
    }
  }

  // The small map

  private readonly showPoint = (feature: FixFeature): void => {
    // Each point adds two features, itself and its arrow. Three points before the layer is ready
    // leave six waiting, and the fourth hands over all eight in order.
    this.queue.push(feature, travelMarker(feature.properties.gpsLocation));
    if (!this.recorderLayer) return;
    for (const waiting of this.queue) this.recorderLayer.setData(waiting);
    this.queue = [];
  };

  private centreOnNextFix(): void {
    const { locationChangedEventHandler } = GeoLocationManager;
    // Starting and resuming before a fix has come would otherwise register `centre` more than
    // once.
    if (!locationChangedEventHandler.hasCallback(this.centre)) {
      locationChangedEventHandler.addCallback(this.centre);
    }
  }

  private readonly centre = (fix: PositionFix): void => {
    // Without a map or a real fix the callback stays registered and waits for the next one.
    if (!this.baseMap || !isRealFix(fix)) return;
    const place = new Point(fix.coords.longitude, fix.coords.latitude);
    // The south-west and north-east corners. 500 metres along each diagonal make a view of about
    // 707 by 707 metres with the device in the middle.
    this.baseMap.setView(
      getPointFromDistance(place, 225, VIEW_DISTANCE),
      getPointFromDistance(place, 45, VIEW_DISTANCE),
    );
    // Centres once only, so later fixes do not pull the map away from where the user has moved it.
    GeoLocationManager.locationChangedEventHandler.removeCallback(this.centre);
  };
}
