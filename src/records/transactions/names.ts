/*
 * Loading this module publishes the transaction client, its descriptions and the row action
 * classes by name.
 */
import { publish, publishAll } from '../../foundation/names/names.ts';
import { TransactionDescriptions } from './edit-versions.ts';
import {
  BufferRowAction,
  GetByGeometryRowAction,
  GetByKeyRowAction,
  GetQueryRowAction,
  IRowAction,
  StringRowAction,
} from './row-actions.ts';
import { TransactionClient } from './transaction-client.ts';

publish('Qel.TransactionClient', TransactionClient);
publish('Qel.Core.TransactionDescriptions', TransactionDescriptions);
// Each key is the class's identifier, so renaming a class also changes the key it is published by.
publishAll('Qel.Core.Transaction', {
  IRowAction,
  GetByKeyRowAction,
  GetQueryRowAction,
  GetByGeometryRowAction,
  BufferRowAction,
  StringRowAction,
});
