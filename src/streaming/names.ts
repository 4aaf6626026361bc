import { publishAll } from '../foundation/names/names.ts';
import { StreamingDataManager } from './data-manager.ts';
import { BucketNode, QuadTree } from './quad-tree.ts';
import { PublishMeridax } from './worker/published-buckets.ts';

publishAll('Qel', { Node: BucketNode, QuadTree });
publishAll('Qel.Layer', { PublishMeridax, StreamingDataManager });
