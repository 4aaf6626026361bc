/*
 * Publishes the local connection and its query back end under dotted names.
 */
import { publish } from '../../foundation/names/names.ts';
import { LocalConnection } from './local-connection.ts';
import { LCQueryProxy } from './local-query-proxy.ts';

publish('Qel.Conn.LocalConnection', LocalConnection);
publish('Qel.Core.LCQueryProxy', LCQueryProxy);
