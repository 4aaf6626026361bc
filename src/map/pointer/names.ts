/*
 * Publishes the pointer event manager and its initializer under `Qel.Map`.
 */
import { publishAll } from '../../foundation/names/names.ts';
import { EventManager, initEventManager } from './event-manager.ts';

publishAll('Qel.Map', { EventManager, initEventManager });
