/*
 * Registers the layer classes, the tile sources and the imagery manager under dotted names while
 * the module loads; it exports nothing, so it is imported for that effect.
 */
import { publish, publishAll } from '../../foundation/names/names.ts';
import { DefaultTileSource } from './default-tile-source.ts';
import { ImageryManager } from './imagery-manager.ts';
import { TileLayer } from './tile-layer.ts';
import { AbstractTileSource, QuadKeyTileSource, XyzTileSource } from './tile-sources.ts';
import { TileJsonLayer } from './utf-grid/tile-json-layer.ts';
import { DefaultTileJsonSource, TileJsonSource } from './utf-grid/tile-json-source.ts';
import { WmsLayer } from './wms-layer.ts';

// Shorthand keys are the published names, so renaming an import changes one; WMSLayer and WmsLayer
// lead to the same class.
publishAll('Qel.Layer', {
  AbstractTileSource,
  DefaultTileJsonSource,
  DefaultTileSource,
  QuadKeyTileSource,
  TileJsonLayer,
  TileJsonSource,
  TileLayer,
  WMSLayer: WmsLayer,
  WmsLayer,
  XyzTileSource,
});
// The names that map compositions carry.
publishAll('Qel.Core.Layers.MapLayers', { TileJsonLayer, TileLayer, WmsLayer });
publish('Qel.Toolkit.ImageryManager', ImageryManager);
