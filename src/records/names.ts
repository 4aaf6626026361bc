/*
 * Publishes the record classes, answer helpers and row actions under dotted names as soon as the
 * module is evaluated. It exports nothing, so an import for its effect is enough.
 */
import { publishAll } from '../foundation/names/names.ts';
import { JSON2RecordSet } from './answers/answer-reader.ts';
import {
  buildJsonResponse,
  evaluateCalculatedFields,
  getJSONRow,
  serverXml2Json,
} from './answers/answer-rows.ts';
import { FieldType, FieldTypes } from './answers/field-types.ts';
import { isSameObject } from './compare.ts';
import { OrderedHashtable } from './field-table.ts';
import { Record } from './record.ts';
import { RecordUtils } from './record-output.ts';
import { RecordSet } from './record-set.ts';
import {
  BufferRowAction,
  GetByGeometryRowAction,
  GetByKeyRowAction,
  GetQueryRowAction,
  IRowAction,
  StringRowAction,
} from './row-actions.ts';

// Shorthand keys make the imported identifier the last part of the public name: renaming
// `RecordSet` here would also change what `Qel.Core.Collections.RecordSet` finds.
publishAll('Qel.Core.Collections', {
  FieldType,
  FieldTypes,
  JSON2RecordSet,
  OrderedHashtable,
  Record,
  RecordSet,
  RecordUtils,
});
publishAll('Qel.Util', {
  buildJsonResponse,
  evaluateCalculatedFields,
  getJSONRow,
  isSameObject,
  serverXml2Json,
});
publishAll('Qel.Core.Transaction', {
  IRowAction,
  GetByKeyRowAction,
  GetQueryRowAction,
  GetByGeometryRowAction,
  BufferRowAction,
  StringRowAction,
});
