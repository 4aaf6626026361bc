/*
 * Importing this module is enough to publish the query handler, the reader classes and the bucket
 * classes under their dotted names; it exports nothing itself.
 */
import { publish, publishAll } from '../../foundation/names/names.ts';
import { Bucket, BucketGenerator } from './buckets/bucket.ts';
import { BucketTree, BucketTreeNode } from './buckets/bucket-tree.ts';
import { HandleRequest } from './engine.ts';
import { WebSqlAdapter, WebSqlConnection, WebSqlReader } from './reader.ts';

publish('Qel.Core.Tier2.HandleRequest', HandleRequest);
publishAll('Qel.Kelvra.Tier2.DataAdapters', { WebSqlAdapter, WebSqlConnection, WebSqlReader });
publishAll('Qel.Core.DD', { Bucket, BucketGenerator, BucketTree, BucketTreeNode });
