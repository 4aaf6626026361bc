import { publishAll } from '../foundation/names/names.ts';
import { Factory, getClassFromString, getCommand } from './command-configuration.ts';
import {
  loadDisplayScripts,
  loadRecordProcessors,
  loadUserScripts2,
  uniqueScripts,
} from './record-scripts.ts';

publishAll('Qel.Util', {
  Factory,
  getClassFromString,
  getCommand,
  loadDisplayScripts,
  loadRecordProcessors,
  loadUserScripts2,
  uniqueScripts,
});
