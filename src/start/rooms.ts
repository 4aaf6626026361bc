/**
 * Every room with the names that it publishes, from the ground up: a later definition of a name replaces an earlier one.
 * This is the bulk of the app. It comes after what the first screen shows, and is there before any configuration is read.
 */
import '../foundation/names.ts';
import '../geometry/names.ts';
import '../records/names.ts';
import '../edits/names.ts';
import '../styles/names.ts';
import '../resources/names.ts';
import '../offline/names.ts';
import '../position/names.ts';
import '../map/names.ts';
import '../drawing/names.ts';
import '../streaming/names.ts';
import '../toolkit/names.ts';
import '../commands/names.ts';
import '../cards/names.ts';
import '../surfaces/names.ts';
import '../panels/names.ts';
import '../search/names.ts';
import '../forms/names.ts';
import '../workflow/names.ts';
import '../screens/names.ts';
import './names.ts';

export { AppInstantiator, loadEngines } from './app-instantiator.ts';
