import { publish, publishGlobal } from '../../foundation/names/names.ts';
import { BaseCommand } from './base-command.ts';
import { CommandController } from './command-controller.ts';

publish('Qel.Command.BaseCommand', BaseCommand);
publishGlobal('QEVBaseCommand', BaseCommand);
publish('Qel.Command.CommandController', CommandController);
