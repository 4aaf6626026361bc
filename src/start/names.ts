/*
 * Publishes AppInstantiator under Qel.Cookbook on import, after the menu names.
 */
import { publishAll } from '../foundation/names/names.ts';
import { AppInstantiator } from './app-instantiator.ts';
import './menus/names.ts';

publishAll('Qel.Cookbook', { AppInstantiator });
