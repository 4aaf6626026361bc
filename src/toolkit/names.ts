import { publishAll } from '../foundation/names/names.ts';
import { Factory, getClassFromString, getCommand } from './command-configuration.ts';
import { Battery, isPhoneShell, Mode } from './device-mode.ts';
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
  isPhoneShell: () => isPhoneShell(),
  loadDisplayScripts,
  loadRecordProcessors,
  loadUserScripts2,
  uniqueScripts,
});
publishAll('Qel.Util.Mobile', { Battery, Mode });
