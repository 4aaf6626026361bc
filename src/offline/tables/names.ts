/*
 * Registers `TeTransaction` under a dotted name when the module is imported.
 */
import { publish } from '../../foundation/names/names.ts';
import { TeTransaction } from './versioned-rows.ts';

publish('Qel.Core.TransactionEngine.TeTransaction', TeTransaction);
