/*
 * Makes the connection classes, file functions and helpers available under page-wide `Qel` names.
 * Importing the module is enough, since all of it runs at the top level. Connection settings get
 * their starting values here too.
 */
import { publish, publishAll } from '../names/names.ts';
import {
  _constructParamsDict,
  _constructUrlFromHashtable,
  _constructUrlFromHashtableUseEncoding,
  _getType,
  _joinArr,
  DoPostDirect,
  Exception,
  getCookie,
  setCookie,
} from './classic-helpers.ts';
import { connectionValues } from './connectivity.ts';
import { findFile, getAllFiles, getFile, putFile } from './files.ts';
import { QueryProxy } from './query-proxy.ts';
import { QueryProxyArcGIS } from './query-proxy-arcgis.ts';
import { Connection } from './remote-connection.ts';
import { responseCache } from './response-cache.ts';
import { getJson } from './scripts/script-requests.ts';
import { OFFLINE_MESSAGE } from './types.ts';

publish('Qel.Conn.OfflineMessage', OFFLINE_MESSAGE);
// Values that are already set stay: a page that has put `isOnline` to false beforehand remains
// switched off.
connectionValues.isOnline ??= true;
connectionValues.NumberOfConnections ??= 0;
publish('Qel.Conn.Connection', Connection);
publishAll('Qel.Core', { QueryProxy, QueryProxyArcGIS });
// The cache on the device takes this name over once its room is loaded.
publish('Qel.Core.Cache', responseCache);
publish('Qel.Exception', Exception);
// `getJson` in this list is the function from script-requests.ts, not the method of a connection.
publishAll('Qel.Util', {
  findFile,
  getFile,
  putFile,
  getAllFiles,
  getJson,
  _constructParamsDict,
  _constructUrlFromHashtable,
  _constructUrlFromHashtableUseEncoding,
  _getType,
  _joinArr,
  DoPostDirect,
  getCookie,
  setCookie,
});
