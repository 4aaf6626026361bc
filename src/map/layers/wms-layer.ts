import { findFile } from '../../foundation/connection/files.ts';
import { IndexedCallbacks } from '../../foundation/events/indexed-callbacks.ts';
import { registryOf } from '../../foundation/registries/application-objects.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { _populateFromJson } from '../../foundation/util/copies.ts';
import { countDown } from '../../foundation/util/count-down.ts';
import { isTrue } from '../../foundation/util/texts.ts';
import { MXDataResourceReference } from '../../resources/mxdata-resource-reference.ts';
import { type PropertyChange, ResourceReference } from '../../resources/resource-reference.ts';
import type { ZoomRange } from '../../resources/visibility.ts';
import {
  bareStyleOf,
  stylePaths,
  styleReplacements,
  styleTemplatesOf,
} from '../../styles/layers/style-files.ts';
import type { SldStyle } from '../../styles/style.ts';
import { subclassNamed } from '../composition/configured-class.ts';
import { notify } from '../facade/callbacks.ts';
import type { LayerSetting } from '../object/map-layer.ts';
import type { QelMap } from '../object/types.ts';
import { ImageOverlay } from './image-overlay.ts';
import { getImageRequest, type ImageRequestCallback } from './image-request.ts';
import { readLayerElement, resourceElementsOf, writeLayerElement } from './layer-element.ts';
import { isElement, type LayerParameters, ServerLayer } from './server-layer.ts';

/** A range that no zoom level satisfies. */
const isNowhere = ({ min, max }: ZoomRange) => min === 0 && max === 0;

/** All references of the layer as one image, which the data service draws for the map's view. */
export class WmsLayer extends ServerLayer {
  static _domToDict = readLayerElement;

  declare params: LayerParameters | null | undefined;
  /** The reference attached last. */
  declare res: ResourceReference | undefined;
  /** The address of the latest image, and the same without what the session adds. */
  declare srcUrl: string;
  declare _lastRequest: string;
  declare overlay: any;
  /** The overlay's element while it is on the page. */
  declare _imgTag: HTMLElement | null;
  declare legendImage: string | undefined;
  /** One zoom range for all references, and one set of settings. */
  declare showVisibleOnly: boolean;
  declare shareResRefProps: boolean;
  declare outputWriters: object[] | undefined;
  /** How many style files are being looked for, and whether to draw when they are found. */
  declare _lookups: number;
  declare _isDrawWaiting: boolean;

  constructor(
    tagOrXml?: string | Element | null,
    connectionId?: string | null,
    params?: LayerParameters | null,
    map?: QelMap | null,
  ) {
    super();
    this.id = typeof tagOrXml === 'string' && tagOrXml ? tagOrXml : `WMSLayer_${getGuid()}`;
    this.params = params;
    this._construct(tagOrXml, connectionId, params, map);
  }

  override _setDefaults(): void {
    super._setDefaults();
    this.srcUrl = '';
    this._lastRequest = '';
    this.overlay = null;
    this._imgTag = null;
    this.showVisibleOnly = false;
    this.shareResRefProps = false;
    this._lookups = 0;
    this._isDrawWaiting = false;
  }

  getClassName(): string {
    return 'WmsLayer';
  }

  // Settings.

  override attr<Name extends string>(property: LayerSetting<Name>, value?: any): any;
  override attr(property: string, value?: any): any {
    if (property !== 'zoomRange') return super.attr(property, value);
    if (value == null) return this._getZoomRange();
    this._setZoomRange(value);
    return null;
  }

  override _write(property: string, value: any): void {
    // The legend takes the layer up, or drops it, with these two events.
    const map = property === 'showInLegend' ? this._map : null;
    if (map) notify(map, 'layerremoved', { layer: this });
    super._write(property, value);
    if (property === 'zIndex' && this._imgTag) this._imgTag.style.zIndex = String(value);
    if (map) notify(map, 'layeradded', { layer: this });
  }

  /** The range over all references that share their settings, else that of a single one. */
  _getZoomRange(): ZoomRange | null {
    const ranges = this._resourceReferences.map((reference) => reference.zoomRange);
    if (!this.showVisibleOnly || !this.shareResRefProps) return ranges.length === 1 ? ranges[0] : null;
    const span = { min: 23, max: 0 };
    for (const range of ranges) {
      if (isNowhere(range)) continue;
      span.min = Math.min(span.min, range.min);
      span.max = Math.max(span.max, range.max);
    }
    return span;
  }

  _setZoomRange(range: ZoomRange): void {
    const { min, max } = range;
    const references = this._resourceReferences;
    if (!this.showVisibleOnly || !this.shareResRefProps) {
      if (references.length === 1) references[0].attr('zoomRange', range);
      return;
    }
    for (const reference of references) {
      const { min: least = min, max: most = max } = reference.maxZoomRange ?? {};
      const isMissed = most < min || least > max;
      const overlap = { min: Math.max(min, least), max: Math.min(max, most) };
      reference.attr('zoomRange', isMissed ? { min: 0, max: 0 } : overlap);
    }
  }

  // References.

  /**
   * Adds a resource reference: the object itself, with the callback as second argument, a `Resource` element, or a tag
   * with the name of the resource. The callback comes when the reference is attached, which may take a search for the
   * file of its style.
   */
  addChild(
    child: string | Element | ResourceReference,
    resourceName?: string | null | ((...args: any[]) => void),
    style?: any,
    params?: { [name: string]: any } | null,
    callback?: (() => void) | null,
  ): void {
    const isObject = typeof (child as ResourceReference)?.isVisible === 'function';
    const whenAttached = isObject && typeof resourceName === 'function' ? resourceName : callback;
    const reference = this._referenceOf(child, resourceName as string, style, params);
    const isAlone = (other: ResourceReference) => other instanceof MXDataResourceReference;
    const [first] = this._resourceReferences;
    if (first && (isAlone(reference) || isAlone(first))) {
      throw new Error(
        'Only a single MXDataResourceReference (and no other ResourceReferences) is allowed in a MapLayer!',
      );
    }
    if (!reference.id) reference.attr('id', `ResourceReference_${getGuid()}`);

    const attach = () => {
      this._resourceReferences.push(reference);
      this.res = reference;
      this._tellOf('onResourceReferenceAdded', reference);
      if (typeof whenAttached === 'function') whenAttached();
    };
    const templates = this._map && bareStyleOf(reference) ? styleTemplatesOf(this._map) : [];
    if (templates.length === 0) {
      attach();
      return;
    }
    this._lookups++;
    this._qualifyStyle(reference, this._map!, templates, () => {
      attach();
      this._lookups--;
      if (this._lookups > 0 || !this._isDrawWaiting) return;
      this._isDrawWaiting = false;
      this.draw();
    });
  }

  _referenceOf(
    child: string | Element | ResourceReference,
    resourceName?: string | null,
    style?: any,
    params?: { [name: string]: any } | null,
  ): ResourceReference {
    const isFirst = this._resourceReferences.length === 0;
    if (isElement(child)) {
      const Reference =
        subclassNamed(child.getAttribute('Class'), ResourceReference) ?? this._referenceClass();
      return new Reference(child, this.connectionId, { connectionUrl: this.connectionUrl });
    }
    if (typeof (child as ResourceReference)?.isVisible === 'function') {
      const reference = child as ResourceReference;
      const { connectionId, connectionUrl, connectionObj } = reference;
      if (isFirst && connectionId && connectionObj) {
        Object.assign(this, { connectionId, connectionUrl, connectionObj });
      }
      return reference;
    }
    const { connectionId, connectionUrl, ...settings } = params ?? {};
    const takesConnection = isFirst && connectionId;
    if (takesConnection) Object.assign(this, { connectionId, connectionUrl });
    const reference = this._newReference(child, resourceName, style, takesConnection ? settings : params);
    if (takesConnection) this.connectionObj = reference.connectionObj;
    return reference;
  }

  override removeChildById(id: string): ResourceReference | null {
    const reference = super.removeChildById(id);
    if (reference) this._tellOf('onResourceReferenceRemoved', reference);
    return reference;
  }

  _tellOf(
    eventType: 'onResourceReferenceAdded' | 'onResourceReferenceRemoved',
    resourceReference: ResourceReference,
  ): void {
    this._observers.notify(eventType, { sender: this, eventType, resourceReference });
  }

  // Style files.

  /**
   * Tries the templates from the index on, until one leads to a file, whose path the style then takes. The callback gets
   * whether there is one.
   */
  _findStyle(
    style: SldStyle,
    replacements: object,
    templates: ArrayLike<Element>,
    index: number,
    callback: (isFound: boolean) => void,
  ): void {
    const paths = stylePaths(templates, replacements).slice(index);
    if (paths.length === 0 || !this.connectionObj) {
      callback(false);
      return;
    }
    const take = (path?: string) => {
      if (path) style.setStyleValue(path);
      callback(path !== undefined);
    };
    findFile(this.connectionObj, paths, take, style.useStagingFolder ? { FOLDER_LOCATION: 'staging' } : {});
  }

  /** Finds the file of a style that is given by a bare name; other styles are done at once. */
  _qualifyStyle(reference: ResourceReference, map: QelMap, templates: Element[], done: () => void): void {
    const style = bareStyleOf(reference);
    if (!style) {
      done();
      return;
    }
    const registry = registryOf(map);
    const replacements = styleReplacements(registry, reference.resourceName, style.getStyleValue());
    this._findStyle(style, replacements, templates, 0, done);
  }

  /** Finds the style files of all references side by side, then those of references that came meanwhile. */
  _qualifyStyles(map: QelMap, done: () => void): void {
    const templates = styleTemplatesOf(map);
    const handled = new Set<ResourceReference>();
    const findNew = () => {
      const references = this._resourceReferences.filter((reference) => !handled.has(reference));
      if (references.length === 0 || templates.length === 0) {
        done();
        return;
      }
      const finishOne = countDown(references.length, findNew);
      for (const reference of references) {
        handled.add(reference);
        this._qualifyStyle(reference, map, templates, finishOne);
      }
    };
    findNew();
  }

  // On the map.

  override _addEntity(map: QelMap, callback?: (event?: any) => void): void {
    const finishAdding = this._beginAdding(callback);
    this._qualifyStyles(map, () =>
      finishAdding(() => {
        this._map = map;
        this._joinMap(map);
        this.draw();
      }),
    );
  }

  override _removeEntity(_map?: QelMap): boolean {
    const wasWaiting = this._cancelAdding();
    const wasOnMap = this._leaveMap();
    if (!wasWaiting && !wasOnMap && !this.overlay) return false;
    this._dropOverlay();
    this._observers = new IndexedCallbacks();
    this._map = null;
    return true;
  }

  _dropOverlay(): void {
    this.overlay?.onRemove();
    this.overlay = null;
    this._imgTag = null;
  }

  /** Replaces the image by a new one; a layer whose first reference is switched off has none. */
  override draw(): void {
    if (!this._isAdded) return;
    if (this._lookups > 0) {
      this._isDrawWaiting = true;
      return;
    }
    const [first] = this._resourceReferences;
    const former = this.overlay;
    const overlay =
      first?.visibilityPreference === true ? this.createLayer({ ...this.params }, this.zIndex) : null;
    if (overlay && former) overlay.continueFrom(former);
    this._dropOverlay();
    if (overlay) {
      this.overlay = overlay;
      this._imgTag = overlay.element;
      overlay.onAdd();
      return;
    }
    this._notify('onStartValidate');
    this._notify('onDisplayComplete', { success: first !== undefined || former !== null });
    this._clean();
  }

  createLayer(params?: any, zIndex?: any): any {
    return new ImageOverlay(this, params ?? {}, zIndex);
  }

  /** Builds the address of the image of the present view into `srcUrl`, and calls back when it is there. */
  _drawAddon(inputParams?: object | null, whenBuilt?: () => void): void {
    this.getImageRequest((request) => {
      if (!request) return;
      this._lastRequest = request.fullUrl;
      this.srcUrl = this.connectionObj?.finalizeUrl(request.fullUrl) ?? request.fullUrl;
      whenBuilt?.();
    }, inputParams);
  }

  getImageRequest(callback: ImageRequestCallback, overrideParams?: object | null): void {
    getImageRequest(this, callback, overrideParams);
  }

  /** What the references of the whole map say about being visible or not; styles may depend on it. */
  _getStyleConditions(): string[] {
    const map = this._map;
    if (!map) return [];
    return map.qelLayers.flatMap((layer) =>
      layer.getResourceReferences().flatMap((reference) => {
        const { visibilityTrueCondition, visibilityFalseCondition } = reference;
        if (!visibilityTrueCondition || !visibilityFalseCondition) return [];
        return [reference.isVisible(map) ? visibilityTrueCondition : visibilityFalseCondition];
      }),
    );
  }

  // The `Layer` element of the map composition.

  override _load(root: Element): void {
    _populateFromJson(this, readLayerElement(root));
    const { holder, resources } = resourceElementsOf(root);
    if (!holder) return;
    this.showVisibleOnly = isTrue(holder.getAttribute('ShowVisibleOnly'));
    this.shareResRefProps = isTrue(holder.getAttribute('ShareProperties'));
    const finishOne = countDown(resources.length, () => {
      if (this.shareResRefProps) this._shareProperties();
    });
    for (const element of resources) this.addChild(element, null, null, null, finishOne);
  }

  /** From now on, a setting that is changed on one reference is changed on all. */
  _shareProperties(): void {
    let isSharing = false;
    const share = ({ sender, property, val }: PropertyChange) => {
      // What the others tell meanwhile is this very change.
      if (isSharing || val === undefined) return;
      isSharing = true;
      try {
        for (const other of this._resourceReferences) {
          if (other !== sender && this._differs(other, property, val)) other.attr(property, val);
        }
      } finally {
        isSharing = false;
      }
    };
    for (const reference of this._resourceReferences) {
      reference.maxZoomRange ??= reference.zoomRange;
      reference.addCallback('onPropertyChange', share);
    }
  }

  _differs(reference: ResourceReference, property: string, value: any): boolean {
    if (property.toLowerCase() !== 'zoomrange') return reference.attr(property) !== value;
    const { min, max } = reference.zoomRange;
    return !this.showVisibleOnly && (min !== value.min || max !== value.max);
  }

  _className(): string {
    return `Qel.Core.Layers.MapLayers.${this.getClassName()}`;
  }

  /** Empty for a layer without a named resource, which isn't saved. */
  override toXml(): string {
    const references = this._resourceReferences;
    if (!references.some((reference) => reference.resourceName || reference._unreadElement)) return '';
    const flags =
      (this.showVisibleOnly ? " ShowVisibleOnly='true'" : '') +
      (this.shareResRefProps ? " ShareProperties='true'" : '');
    const resources = references.map((reference) => reference.toXml(this._map)).join('');
    return writeLayerElement(
      this,
      this._className(),
      `<LayerResources${flags}>${resources}</LayerResources>`,
    );
  }
}
