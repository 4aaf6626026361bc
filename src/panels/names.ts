import { publish, publishAll, publishGlobal } from '../foundation/names/names.ts';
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

publishGlobal('Library', { ...(globalThis as any).Library, StoreSurfaces });
publishAll('Qel.Toolkit.UI.Surfaces', {
  Modal: ModalSurface,
  ModalV2: ModalV2Surface,
  WorkflowPanel: WorkflowPanelSurface,
  WorkflowPanelEvents,
  FullScreenPanel: FullScreenPanelSurface,
  CommandMenuPanel: CommandMenuPanelSurface,
  CommandMenuPanelEvents,
});
publish('Qel.Toolkit.UI.GeoLocationRecorder', GeoLocationRecorderPanel);
