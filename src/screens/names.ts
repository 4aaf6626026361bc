import { publishAll } from '../foundation/names/names.ts';
import { ClearCache } from './commands/clear-cache.ts';
import { DisplayMapSelect } from './commands/display-map-select.ts';
import {
  CloseDetailPanelCommand,
  CloseLegendPanelCommand,
  CloseModalContainerCommand,
  CloseSidePanelCommand,
  Logout,
  ModalCommandWrapper,
  SidePanelCommandWrapper,
  SlideMenuCommandWrapper,
  ToggleLegendCommand,
  ToggleMenuCommand,
} from './commands/panel-commands.ts';
import { InquiryCommand, ShowListCommand } from './commands/show-list.ts';
import { PropertyDetailCommand, ShowOnMapCommand } from './commands/show-record.ts';
import { ShowInformationCommand, ShowSurfaceCommand } from './commands/show-surface.ts';
import { ZoomToLocation } from './commands/zoom-to-location.ts';

publishAll('Qel.Cookbook.Commands', {
  ClearCache,
  CloseDetailPanelCommand,
  CloseLegendPanelCommand,
  CloseModalContainerCommand,
  CloseSidePanelCommand,
  Logout,
  ModalCommandWrapper,
  PropertyDetailCommand,
  ShowInformationCommand,
  ShowListCommand,
  ShowSurfaceCommand,
  SidePanelCommandWrapper,
  ToggleLegendCommand,
});
publishAll('Qel.Toolkit.Commands', {
  DisplayMapSelect,
  InquiryCommand,
  ShowOnMapCommand,
  SlideMenuCommandWrapper,
  ToggleMenuCommand,
  ZoomToLocation,
});
