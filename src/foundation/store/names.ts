/*
 * Hands the one store gateway to `publish` when the module is loaded.
 */
import { publish } from '../names/names.ts';
import { StoreManager } from './store-manager.ts';

publish('Qel.Core.StoreManager', StoreManager);
