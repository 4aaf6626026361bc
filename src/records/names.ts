import { publishAll } from '../foundation/names/names.ts';
import { JSON2RecordSet } from './answer-reader.ts';
import { buildJsonResponse, evaluateCalculatedFields, getJSONRow, serverXml2Json } from './answer-rows.ts';
import { isSameObject } from './compare.ts';
import { OrderedHashtable } from './field-table.ts';
import { FieldType, FieldTypes } from './field-types.ts';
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
