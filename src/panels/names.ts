/*
 * Registers the panel classes, their events and the table of views and actions under the names by
 * which other code resolves them. It exports nothing: importing it for its effect is enough, and
 * the calls run once, when it is loaded. A name that is resolved before that doesn't lead to what
 * is registered here.
 */
import { publish, publishAll, publishGlobal } from '../foundation/names/names.ts';
import { ConfirmSurface } from './classic/confirmation/confirm-surface.tsx';
import { DetailSurface } from './classic/details/detail-surface.ts';
import { AALProcessMode, RecordingSurface } from './classic/recording/recording-surface.ts';
import { SectionSurface } from './classic/sections/section-surface.ts';
import { CommandMenuWrapper } from './command-menu/activity-type-command.ts';
import { CommandMenuCommand } from './command-menu/menu-command.ts';
import { CommandMenuSurface } from './command-menu/menu-surface.tsx';
import { StoreSurfaces } from './export-table.ts';
import { GeoLocationRecorderPanel } from './recorder/recorder-panel.ts';
import { CommandMenuPanelEvents, WorkflowPanelEvents } from './surface-events.ts';
import {
  CommandMenuPanelSurface,
  FullScreenPanelSurface,
  ModalSurface,
  ModalV2Surface,
  WorkflowPanelSurface,
} from './surfaces.ts';

// The spread keeps what Library already holds and adds nothing when there is no Library yet. An
// earlier StoreSurfaces is replaced.
publishGlobal('Library', { ...(globalThis as any).Library, StoreSurfaces });
publishAll('Qel.Toolkit.UI.Surfaces', {
  Modal: ModalSurface,
  ModalV2: ModalV2Surface,
  WorkflowPanel: WorkflowPanelSurface,
  WorkflowPanelEvents,
  FullScreenPanel: FullScreenPanelSurface,
  CommandMenuPanel: CommandMenuPanelSurface,
  CommandMenuPanelEvents,
  CommandMenu: CommandMenuSurface,
  Confirm: ConfirmSurface,
  Detail: DetailSurface,
  AALPanel: RecordingSurface,
  Panel: SectionSurface,
});
publishAll('Qel.Cookbook', { CommandMenuCommand, CommandMenuWrapper });
publish('Qel.Toolkit.AALProcessMode', AALProcessMode);
publish('Qel.Toolkit.UI.GeoLocationRecorder', GeoLocationRecorderPanel);
