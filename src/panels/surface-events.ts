import { QelEvent } from '../foundation/events/event.ts';

/** "open" when a panel is shown, "remove" when the user closes one for good. */
interface PanelEvent {
  action: 'open' | 'remove';
}

export const WorkflowPanelEvents = new QelEvent<PanelEvent>();
export const CommandMenuPanelEvents = new QelEvent<PanelEvent>();
