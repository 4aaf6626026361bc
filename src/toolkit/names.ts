import { publish, publishAll } from '../foundation/names/names.ts';
import { Factory, getClassFromString, getCommand } from './command-configuration.ts';
import { Battery, isPhoneShell, Mode } from './device-mode.ts';
import { ImageResampler } from './image-resampler.ts';
import {
  loadDisplayScripts,
  loadRecordProcessors,
  loadUserScripts2,
  uniqueScripts,
} from './record-scripts.ts';
import { TTSService } from './tts-service.ts';

publishAll('Qel.Util', {
  Factory,
  getClassFromString,
  getCommand,
  ImageResampler,
  isPhoneShell: () => isPhoneShell(),
  loadDisplayScripts,
  loadRecordProcessors,
  loadUserScripts2,
  uniqueScripts,
});
publishAll('Qel.Util.Mobile', { Battery, Mode });
publish('Qel.Toolkit.TTSService', TTSService);
