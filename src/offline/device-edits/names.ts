/*
 * Importing this makes the local transaction client available by its published name.
 */
import { publish } from '../../foundation/names/names.ts';
import { TransactionClientLocal } from './device-edit-client.ts';

publish('Qel.TransactionClientLocal', TransactionClientLocal);
