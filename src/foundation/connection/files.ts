/**
 * Configuration files may lie in several folders: the user's own, the account's, the application's. These functions
 * try an ordered list of paths, strictly one after the other, and stop at the first that works.
 */
import { Retry } from '../../platform/line/retry.ts';
import {
  type FileSource,
  type IConnection,
  isRefusal,
  mayComeLater,
  type RequestError,
  type RequestParameters,
} from './types.ts';

/** Calls back with the first path that exists and its position in the list, or with nothing. */
export function findFile(
  connection: IConnection,
  paths: string[],
  callback: (path?: string, index?: number) => void,
  params: RequestParameters = {},
  index = 0,
): void {
  if (index >= paths.length) {
    callback();
    return;
  }
  const next = () => findFile(connection, paths, callback, params, index + 1);
  params.SEARCH_PATTERN = paths[index];
  connection.getJson(
    'BrowsePath.aspx',
    params,
    (answer: any) => (answer?.Files?.File ? callback(paths[index], index) : next()),
    next,
  );
}

/**
 * As `findFile`, for who acts on a file's absence: the callback also gets the failure of a question that was left without an
 * answer, and whose file may be there all the same.
 */
export function searchFile(
  connection: IConnection,
  paths: string[],
  callback: (path?: string, unanswered?: RequestError) => void,
  params?: RequestParameters,
): void {
  let unanswered: RequestError | undefined;
  const asking: Pick<IConnection, 'getJson'> = {
    getJson(page: string, question: any, success?: any, failure?: any) {
      connection.getJson(page, question, success, (reason) => {
        if (!isRefusal(reason)) unanswered ??= reason;
        failure(reason);
      });
    },
  };
  findFile(asking as IConnection, paths, (path) => callback(path, unanswered), params);
}

/** Calls back with the content of the first file that can be read, or with nothing. */
export function getFile(
  connection: IConnection,
  paths: string[],
  callback: (content?: any) => void,
  params: RequestParameters = {},
  index = 0,
): void {
  if (index >= paths.length) {
    callback();
    return;
  }
  const next = () => getFile(connection, paths, callback, params, index + 1);
  if (!paths[index]) {
    next();
    return;
  }
  params.FILE = paths[index];
  connection.getFile(params, callback, next);
}

/**
 * As `getFile`, but "no such file" and "no answer" are kept apart: while a path has got no answer, the next best file
 * stands in for it, and the path is asked for again. A better file calls back once more; nothing does when the service
 * has none of them. The callback also gets the path of the file, or in place of it the last failure.
 */
export function getBestFile(
  connection: FileSource,
  paths: string[],
  callback: (content: any, path?: string, failure?: RequestError) => void,
  params: RequestParameters = {},
): void {
  let handedOn: number | undefined;
  let isUncertain = false;
  const finish = (index: number, content?: any, failure?: RequestError) => {
    const isKnown = index < paths.length || !isUncertain;
    if (isKnown && index !== handedOn) {
      handedOn = index;
      callback(content, paths[index], failure);
    }
    if (isUncertain) retry.failed();
  };
  const tryFrom = (index: number, last?: RequestError) => {
    if (index >= paths.length) {
      finish(index, undefined, last);
      return;
    }
    connection.getFile(
      { ...params, FILE: paths[index] },
      (content) => finish(index, content),
      (failure) => {
        isUncertain ||= mayComeLater(failure);
        tryFrom(index + 1, failure);
      },
    );
  };
  const retry = new Retry(() => {
    isUncertain = false;
    tryFrom(0);
  });
  retry.now();
}

/**
 * Writes to the first path that accepts it, and calls back with that path, or with nothing. Only a refusal by the service
 * leads on to the next path: after a lost answer the text may stand in the first one, and the next is often shared.
 */
export function putFile(
  connection: IConnection,
  paths: string[],
  data: any,
  callback?: (path?: string) => void,
  index = 0,
): void {
  if (index >= paths.length) {
    callback?.();
    return;
  }
  connection.getJson(
    'PutFile.aspx',
    { File: paths[index], Data: data },
    () => callback?.(paths[index]),
    (failure) => {
      if (isRefusal(failure)) putFile(connection, paths, data, callback, index + 1);
      else callback?.();
    },
  );
}

interface FileResponse {
  file: any;
  /** Null when the request failed. */
  response: any;
}

/** Sends one request for each parameter object and calls back with all answers. */
export function getAllFiles(
  connection: IConnection,
  service: string,
  requests: RequestParameters[],
  callback: (responses: FileResponse[]) => void,
  responses: FileResponse[] = [],
  index = 0,
): void {
  if (index >= requests.length) {
    callback(responses);
    return;
  }
  const keep = (response: any) => {
    responses.push({ file: requests[index].file, response });
    getAllFiles(connection, service, requests, callback, responses, index + 1);
  };
  connection.getJson(service, requests[index], keep, () => keep(null));
}
