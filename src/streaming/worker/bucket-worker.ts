/*
 * A message leads to a reply under the number of its request. Bytes that came along are decoded at
 * once, while a published bucket is fetched first, through a layer object that stays between
 * messages. Since fetches are awaited, replies may leave in another order than the requests came.
 */
import { buffersOf } from '../flat-shapes.ts';
import { decodeBucket } from './decode.ts';
import type { BucketReply, BucketWorkerRequest, PublishedBucketRequest } from './messages.ts';
import { PublishMeridax, shapesOfFeatures } from './published-buckets.ts';

/** The thread that reads buckets, so that the page never waits for it. */

let publishedLayer: PublishMeridax | null = null;

async function fetchPublished(request: PublishedBucketRequest): Promise<BucketReply> {
  const [cftid, fields, parameters, override, number] = request;
  publishedLayer ??= new PublishMeridax(parameters);
  publishedLayer.setSessionKey(parameters.MX_CANDY);
  const { features, error } = await publishedLayer.fetchBucket(cftid.cftid, fields);
  try {
    // A geometry that can't be flat is written as text into the same property objects that become
    // the rows below.
    const shapes = shapesOfFeatures(features);
    const json = publishedLayer.answerOf(features.map(({ properties }) => properties));
    return { json, cftid, override, shapes, error, number };
  } catch (failure) {
    // Whoever asked waits for a reply, whatever the files hold.
    console.error('A published bucket holds broken geometries:', failure);
    return {
      json: publishedLayer.answerOf([]),
      cftid,
      override,
      shapes: null,
      error: String(failure),
      number,
    };
  }
}

function isDecodeRequest(
  request: BucketWorkerRequest,
): request is Exclude<BucketWorkerRequest, PublishedBucketRequest> {
  return request[1] instanceof ArrayBuffer;
}

addEventListener('message', async ({ data }: MessageEvent<BucketWorkerRequest>) => {
  const reply = isDecodeRequest(data) ? decodeBucket(data) : await fetchPublished(data);
  // The buffers are moved to the page, not copied, so nothing here may read the shapes afterwards.
  postMessage(reply, { transfer: reply.shapes ? buffersOf(reply.shapes) : [] });
});
