/*
 * Publishes the toolkit under three namespaces, so that its members can be reached by name. The
 * keys are the public names and may differ from those in the code, as with MRU for RecentList and
 * Log for ApplicationLog.
 */
import { getClassFromString, publishAll } from '../foundation/names/names.ts';
import { ApplicationLog } from './application-log.ts';
import { Factory, getCommand } from './command-configuration.ts';
import { Battery, isPhoneShell, Mode } from './device-mode.ts';
import { ImageResampler } from './image-resampler.ts';
import {
  CreateTransformersFromTemplates,
  setTooltipFieldFromBase,
  UpdateSymbolizers,
} from './layer-scripts.ts';
import { DrawShape, getMaxZIndex, ResetShape } from './map-highlight.ts';
import { RecentList } from './recent-list.ts';
import { ShakeEvent } from './shake-event.ts';
import { TTSService } from './tts-service.ts';

publishAll('Qel.Util', {
  CreateTransformersFromTemplates,
  DrawShape,
  getMaxZIndex,
  ResetShape,
  setTooltipFieldFromBase,
  UpdateSymbolizers,
  Factory,
  getClassFromString,
  getCommand,
  ImageResampler,
  MRU: RecentList,
  // The wrapper drops whatever arguments a caller passes.
  isPhoneShell: () => isPhoneShell(),
});
publishAll('Qel.Util.Mobile', { Battery, Mode });
publishAll('Qel.Toolkit', { Log: ApplicationLog, ShakeEvent, TTSService });
