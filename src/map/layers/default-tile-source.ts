import type { IConnection } from '../../foundation/connection/types.ts';
import { getZoomLevel } from '../../foundation/util/map-element.ts';
import type { TileId, TileSource } from '../../platform/map-control/types.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import type { ZoomRange } from '../../resources/visibility.ts';
import { IMapLayer } from '../object/map-layer.ts';
import { _checkRenderOptions } from '../object/render-options.ts';
import type { QelMap } from '../object/types.ts';
import { isGiven, type RequestPair, requestText } from './request-text.ts';
import { imageAddressOf } from './server-layer.ts';
import { controlTileSource } from './tile-sources.ts';

/** Tiles of a resource, drawn by the data service. */
export class DefaultTileSource {
  /** As it was when the source was made; the reference may get another one. */
  private readonly zoomRange: ZoomRange | undefined;
  private layer?: IMapLayer;
  private map?: QelMap | null;

  constructor(private readonly reference: ResourceReference) {
    this.zoomRange = reference.zoomRange;
  }

  /** The tile source of the map control, for that layer with its map and render options. */
  draw(layer: IMapLayer): TileSource {
    this.layer = layer;
    this.map = layer._map;
    const { zoomRange, bounds } = this.reference;
    return controlTileSource((tile) => this.addressOf(tile), zoomRange, bounds);
  }

  private addressOf({ zoom, quadKey }: TileId): string {
    if (this.zoomRange && this.map) {
      const { min, max } = this.zoomRange;
      const level = Math.floor(getZoomLevel(this.map));
      if ((level < min || level > max) && zoom <= min) return IMapLayer.defaultImage;
    }
    return this.constructRequest(quadKey);
  }

  /** The address of one tile; a blank image while there is no connection to draw it. */
  constructRequest(quadKey: string): string {
    const { reference } = this;
    const resourceName = reference.getDisplayResourceName(quadKey.length);
    // Several resources drawn as one have no common entry in the registry, and data on the device has no images.
    const addressOn = (connection?: IConnection | null) =>
      imageAddressOf(connection, resourceName, quadKey.at(-1));
    const connection = [reference.getResource(resourceName)?.connectionObj, reference.connectionObj].find(
      addressOn,
    );
    if (!connection) return IMapLayer.defaultImage;
    const pairs: RequestPair[] = [
      ['layers', resourceName],
      ['tileId', quadKey],
      ...Object.entries(_checkRenderOptions(this.layer)),
      ...this.stylePairs(),
      ['query', reference.attr('filter')],
      ['viewInTime', reference.attr('viewInTime')],
      ['featureId', reference.featureId],
      ['date', reference.date],
    ];
    return connection.finalizeUrl(
      `${addressOn(connection)}GetMap.aspx?${requestText(pairs.filter(isGiven))}`,
    );
  }

  private stylePairs(): RequestPair[] {
    const style: any = this.reference.getCurrentStyle(this.reference.styleConditions);
    if (!style) return [];
    const pairs: RequestPair[] = [];
    const type = style.getType?.();
    if (type === 'body') pairs.push(['sld_body', style.getStyleValue()]);
    else if (type === 'path') {
      pairs.push(['sld', style.getStyleValue()]);
      if (style.useStagingFolder) pairs.push(['folder_location', 'staging'], ['rnd', style.id]);
    } else pairs.push(...Object.entries(style).filter(([, value]) => typeof value !== 'function'));
    return [...pairs, ['attributeLinks', style.getAttributeLink?.()]];
  }
}
