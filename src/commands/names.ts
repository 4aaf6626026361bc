import { publish, publishAll } from '../foundation/names/names.ts';
import { AbstractCommand } from './base/abstract-command.ts';
import { InputValidator } from './base/input-validator.ts';
import { QueryCommand } from './query/query-command.ts';
import { CommandMenu } from './toolbar/command-menu.ts';
import { DefaultCommands } from './toolbar/default-commands.ts';

publish('Qel.Toolkit.Commands.AbstractCommand', AbstractCommand);
publish('Qel.Toolkit.Commands.QueryCommand', QueryCommand);
publish('Qel.Toolkit.UI.InputValidator', InputValidator);
publish('Qel.Cookbook.CommandMenu', CommandMenu);
publishAll('Qel.Cookbook.CommandMenu.DefaultCommands', DefaultCommands);
