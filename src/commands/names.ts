/*
 * Makes command classes and a few related pieces reachable under dotted `Qel` names. All of it
 * happens as a side effect of loading the module: nothing is exported, so it has to be imported
 * somewhere before anyone looks up a name.
 */
import { publish, publishAll } from '../foundation/names/names.ts';
import { AbstractCommand } from './base/abstract-command.ts';
import { ParameterDialog } from './base/parameter-dialog.ts';
import { DefaultAudioRecorder } from './capture/audio-recorder.ts';
import { CaptureAudioCommand } from './capture/capture-audio.ts';
import { ImageSource, TakePhotoCommand } from './capture/take-photo.ts';
import { CommandLogger } from './command-logger.ts';
import { EditShapeCommand } from './drawing/edit-shape.ts';
import { DrawMenu, MeasureMenu } from './drawing/tool-menus.ts';
import { AutoPanningCommand } from './field/auto-panning-command.ts';
import { Barcode } from './field/barcode.ts';
import { DataReportingCommand } from './field/data-reporting-command.ts';
import { LaunchNavigatorCommand } from './field/launch-navigator-command.ts';
import { NavigateToJob } from './field/navigate-to-job.ts';
import { TextToSpeechCommand } from './field/text-to-speech-command.ts';
import { TransactRecord } from './field/transact-record.ts';
import { VantuSurfaceCommand } from './field/vantu-surface-command.ts';
import { QueryCommand } from './query/query-command.ts';
import { CommandMenu } from './toolbar/command-menu.ts';
import { DefaultCommands } from './toolbar/default-commands.ts';

// The shorthand keys are the published names, so renaming one of these imports also changes the
// name that others look up.
publishAll('Qel.Toolkit.Commands', {
  AbstractCommand,
  AutoPanningCommand,
  Barcode,
  CommandLogger,
  DataReportingCommand,
  DrawMenu,
  EditShapeCommand,
  MeasureMenu,
  QueryCommand,
  TextToSpeechCommand,
  TransactRecord,
  VantuSurfaceCommand,
});
publishAll('Qel.Cookbook.Commands', {
  CaptureAudioCommand,
  LaunchNavigatorCommand,
  NavigateToJob,
  TakePhotoCommand,
});
publishAll('Qel', { ImageSource });
publish('Qel.Cookbook.DefaultAudioRecorder', DefaultAudioRecorder);
// The published name differs from that of the class; whoever looks it up depends on the text here.
publish('Qel.Toolkit.UI.InputValidator', ParameterDialog);
publish('Qel.Cookbook.CommandMenu', CommandMenu);
// These names lie beneath `Qel.Cookbook.CommandMenu`, which the line before publishes.
publishAll('Qel.Cookbook.CommandMenu.DefaultCommands', DefaultCommands);
