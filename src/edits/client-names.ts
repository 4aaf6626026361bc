/** What a connection needs when it is made, before the rest of the app has loaded. */
import { publish } from '../foundation/names/names.ts';
import { TransactionDescriptions, TransactionNames } from './edit-versions.ts';
import { TransactionClient } from './transaction-client.ts';

publish('Qel.TransactionClient', TransactionClient);
publish('Qel.Core.TransactionDescriptions', TransactionDescriptions);
publish('Qel.Core.TransactionNames', TransactionNames);
