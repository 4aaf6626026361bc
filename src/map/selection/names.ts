/*
 * Hands SmartSelector to publish under a dotted name, on import.
 */
import { publish } from '../../foundation/names/names.ts';
import { SmartSelector } from './smart-selector.ts';

publish('Qel.Identify.SmartSelector', SmartSelector);
