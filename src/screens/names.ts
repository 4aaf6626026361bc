import { publishAll } from '../foundation/names/names.ts';
import {
  CloseDetailPanelCommand,
  CloseLegendPanelCommand,
  CloseModalContainerCommand,
  CloseSidePanelCommand,
  Logout,
  SidePanelCommandWrapper,
  SlideMenuCommandWrapper,
  ToggleLegendCommand,
  ToggleMenuCommand,
} from './commands/panel-commands.ts';

publishAll('Qel.Cookbook.Commands', {
  CloseDetailPanelCommand,
  CloseLegendPanelCommand,
  CloseModalContainerCommand,
  CloseSidePanelCommand,
  Logout,
  SidePanelCommandWrapper,
  ToggleLegendCommand,
});
publishAll('Qel.Toolkit.Commands', { SlideMenuCommandWrapper, ToggleMenuCommand });
