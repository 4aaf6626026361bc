import type { ServerJSON } from '../../foundation/connection/types.ts';
import type { FlatShapes } from '../flat-shapes.ts';
import type { BucketMetadata } from '../types.ts';

/** A bucket as requests name it. */
export interface BucketName {
  cftid: string;
  query: string | null;
}

/** An answer of binary rows, to be read: an empty answer to fill, the bytes, and what they are the answer to. */
export type BdsDecodeRequest = [
  shell: ServerJSON,
  bytes: ArrayBuffer,
  bucket: BucketName | null,
  /** The quadkeys of a request for several buckets, each in single quotes. */
  override: string[] | null,
  number: number,
];

/** A bucket of a published layer, to be fetched. */
export type PublishedBucketRequest = [
  bucket: BucketName,
  /** Field names joined by ",". */
  fields: string,
  parameters: PublishedLayer,
  override: null,
  number: number,
];

export type BucketWorkerRequest = BdsDecodeRequest | PublishedBucketRequest;

/** Where a published layer lies and what it holds. */
export interface PublishedLayer {
  /** The session's token. */
  MX_CANDY: string;
  /** Addresses that end in "/". */
  pmx_jsonUrl: string;
  attr_jsonUrl: string;
  layer: string;
  layerAttr: BucketMetadata | null;
  fields: string;
  sdmParams: { resourceName: string; dataResourceName?: string | null };
}

/** The worker's reply to every request. */
export interface BucketReply {
  /** The rows, without their geometry where that comes flat. */
  json: ServerJSON;
  cftid: BucketName | null;
  override: string[] | null;
  /** The geometries of the rows, in their order. */
  shapes: FlatShapes | null;
  /** Why rows are missing, or may be. */
  error: unknown;
  /** That of the request. */
  number: number;
}
