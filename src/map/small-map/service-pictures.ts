import type { IConnection } from '../../foundation/connection/types.ts';
import { ApplicationObjectNames, appRegistry } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { EMPTY_IMAGE } from '../../platform/map-control/empty-image.ts';
import type { SmallMap } from '../../platform/map-control/small-map.ts';
import { isGiven, type RequestPair, requestText } from '../layers/request-text.ts';
import { imageAddressOf } from '../layers/server-layer.ts';
import { SmallMapLayer } from './small-map-layer.ts';

/** What the pictures of a resource are asked for with. */
export interface PictureOptions {
  /** Name of the resource. */
  layers: string;
  /** Path of the style file. */
  sld?: string;
  minZoom: number;
  maxZoom: number;
  /** The deepest level for which tiles are drawn. */
  maxNativeZoom?: number;
  zIndex?: number;
}

/** A picture of a resource, drawn by the app's data service. */
function pictureAddress({ layers, sld }: PictureOptions, place: RequestPair[], host?: string): string {
  const id = appRegistry()?.getObjectByName(ApplicationObjectNames.CONNECTION_ID);
  const connection: IConnection | undefined = Connections[id ?? ''];
  const address = imageAddressOf(connection, layers, host);
  if (!connection || !address) return EMPTY_IMAGE;
  const pairs: RequestPair[] = [['layers', layers], ...place, ['sld', sld]];
  return connection.finalizeUrl(`${address}GetMap.aspx?${requestText(pairs.filter(isGiven))}`);
}

/** The imagery beneath all layers. */
export class VerdelBingTileLayer extends SmallMapLayer {
  override addTo(map: SmallMap): void {
    map.showImagery();
  }
}

/** A resource as one picture for each view. */
export class VerdelWmsLayer extends SmallMapLayer {
  constructor(private readonly options: PictureOptions) {
    super();
  }

  override addTo(map: SmallMap): void {
    const { options } = this;
    map.addPictures({
      ...options,
      zIndex: options.zIndex ?? 1,
      addressOf: ({ xMin, yMin, xMax, yMax }, width, height) =>
        pictureAddress(options, [
          ['bbox', [xMin, yMin, xMax, yMax].join(',')],
          ['width', width],
          ['height', height],
        ]),
    });
  }
}

/** A resource as tiles. */
export class VerdelQelTileLayer extends SmallMapLayer {
  constructor(private readonly options: PictureOptions) {
    super();
  }

  override addTo(map: SmallMap): void {
    const { options } = this;
    map.addTiles({
      ...options,
      maxNativeZoom: options.maxNativeZoom ?? options.maxZoom,
      zIndex: options.zIndex ?? 1,
      addressOf: ({ quadKey }) => pictureAddress(options, [['tileId', quadKey]], quadKey.at(-1)),
    });
  }
}
