import { publish, publishAll } from '../foundation/names/names.ts';
import { CommandMenu } from './toolbar/command-menu.ts';
import { DefaultCommands } from './toolbar/default-commands.ts';

publish('Qel.Cookbook.CommandMenu', CommandMenu);
publishAll('Qel.Cookbook.CommandMenu.DefaultCommands', DefaultCommands);
