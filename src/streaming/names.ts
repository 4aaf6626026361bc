/*
 * Publishes the streaming classes under dotted names as a side effect of being imported. It
 * exports nothing, so it has to be loaded before anything looks those names up.
 */
import { publish, publishAll } from '../foundation/names/names.ts';
import { DisplayCache } from './collisions/display-cache.ts';
import { StreamingDataManager } from './data-manager.ts';
import { SFLHiLiteLayer } from './layer/hilite-layer.ts';
import { StreamingFeatureLayer } from './layer/streaming-feature-layer.ts';
import { BucketNode, QuadTree } from './quad-tree.ts';
import { SFLResourceReference } from './reference/sfl-resource-reference.ts';
import { CanvasRenderer } from './renderer/canvas-renderer.ts';
import { PublishMeridax } from './worker/published-buckets.ts';

// BucketNode goes out under another name, Node; the other classes keep theirs.
publishAll('Qel', { Node: BucketNode, QuadTree });
publishAll('Qel.Layer', {
  DisplayCache,
  PublishMeridax,
  SFLHiLiteLayer,
  SFLResourceReference,
  StreamingDataManager,
  StreamingFeatureLayer,
});
publish('Qel.Core.CanvasRenderer', CanvasRenderer);
