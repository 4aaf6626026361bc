/*
 * Publishes the menu classes under Qel.Cookbook as soon as it is imported.
 */
import { publishAll } from '../../foundation/names/names.ts';
import { SetupMenu } from './app-menu.ts';
import { VantuMenu } from './menu.ts';

publishAll('Qel.Cookbook', { SetupMenu, VantuMenu });
