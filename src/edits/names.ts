import { publish } from '../foundation/names/names.ts';
import { TransactionDescriptions } from './edit-versions.ts';
import './persistence.ts';
import { TransactionClient } from './transaction-client.ts';

publish('Qel.TransactionClient', TransactionClient);
publish('Qel.Core.TransactionDescriptions', TransactionDescriptions);
