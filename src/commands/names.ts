import { publish, publishAll } from '../foundation/names/names.ts';
import { AbstractCommand } from './base/abstract-command.ts';
import { InputValidator } from './base/input-validator.ts';
import { CommandLogger } from './command-logger.ts';
import { Barcode } from './field/barcode.ts';
import { DataReportingCommand } from './field/data-reporting-command.ts';
import { TextToSpeechCommand } from './field/text-to-speech-command.ts';
import { TransactRecord } from './field/transact-record.ts';
import { VantuSurfaceCommand } from './field/vantu-surface-command.ts';
import { QueryCommand } from './query/query-command.ts';
import { CommandMenu } from './toolbar/command-menu.ts';
import { DefaultCommands } from './toolbar/default-commands.ts';

publishAll('Qel.Toolkit.Commands', {
  AbstractCommand,
  Barcode,
  CommandLogger,
  DataReportingCommand,
  QueryCommand,
  TextToSpeechCommand,
  TransactRecord,
  VantuSurfaceCommand,
});
publish('Qel.Toolkit.UI.InputValidator', InputValidator);
publish('Qel.Cookbook.CommandMenu', CommandMenu);
publishAll('Qel.Cookbook.CommandMenu.DefaultCommands', DefaultCommands);
