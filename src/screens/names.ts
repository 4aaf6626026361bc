/*
 * Publishes the command classes of the screens under two dotted prefixes, so that a command can be
 * created from a full name given as a string. This happens while the module is loaded and nothing
 * is exported, so it is imported for its effect, as is the last import here.
 */
import { publishAll } from '../foundation/names/names.ts';
import { ClearCache } from './commands/clear-cache.ts';
import { DisplayMapSelect } from './commands/display-map-select.ts';
import { ListenAudioCommand, ShowPhotoCommand } from './commands/media-previews.ts';
import {
  AddTextNoteCommand,
  DeleteRecordCommand,
  ImportSiteContactCommand,
  SearchContacts,
} from './commands/notes.ts';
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
import './unsaved-edits/follow-tables.ts';

// The shorthand makes each identifier part of a published name: renaming a class here changes the
// string that asks for it.
publishAll('Qel.Cookbook.Commands', {
  AddTextNoteCommand,
  DeleteRecordCommand,
  ImportSiteContactCommand,
  ListenAudioCommand,
  ShowPhotoCommand,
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
// The prefix counts too: it is 'Qel.Toolkit.Commands.ShowOnMapCommand', although
// PropertyDetailCommand from the same module is listed above.
publishAll('Qel.Toolkit.Commands', {
  DisplayMapSelect,
  InquiryCommand,
  SearchContacts,
  ShowOnMapCommand,
  SlideMenuCommandWrapper,
  ToggleMenuCommand,
  ZoomToLocation,
});
