/*
 * Makes LocalCache available under its published name as soon as it is imported.
 */
import { publish } from '../../foundation/names/names.ts';
import { LocalCache } from './local-cache.ts';

publish('Qel.Core.LocalCache', LocalCache);
