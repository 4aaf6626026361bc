import type { RequestParameters } from '../../foundation/connection/types.ts';

/** Members of a command's bag that say how to ask, and are no part of the question. */
const NOT_SENT = [
  'applicationContextObject',
  'applicationObjects',
  'balloon',
  'binding',
  'record',
  'recordSet',
  'resource',
  'isLoaded',
  'ResourceName',
  'PositionTimeoutDuration',
  'PositionThreshold',
  'PenaltyScale',
  'HeadingRange',
  'HeadingTimeoutDuration',
  'HeadingThreshold',
  'BufferDist',
  'ConnectionId',
  'IsOnDisplay',
  'Service',
  'IgnoreRecord',
  'WatchPosition',
  'WatchHeading',
  'listenToResource',
  'connectionId',
  'validatorPaths',
];

/**
 * What is sent of a command's bag: texts, numbers and flags, under names that begin with a small letter. Where a name is
 * there in both spellings, the one with the small letter wins.
 */
export function queryParameters(bag: Readonly<RequestParameters>): RequestParameters {
  const request: RequestParameters = { ...bag };
  for (const name of NOT_SENT) if (request[name]) delete request[name];
  for (const name of ['renderAfterTransform', 'KeyFields', 'KeyValues']) delete request[name];
  for (const name of Object.keys(request)) {
    if (!['string', 'number', 'boolean'].includes(typeof request[name])) delete request[name];
  }
  for (const name of Object.keys(request)) {
    const small = name.charAt(0).toLowerCase() + name.slice(1);
    if (!request[small]) request[small] = request[name];
    if (small !== name && request[name]) delete request[name];
  }
  return request;
}
