/*
 * Builds the actions for panels with several sections, which `sectionPanelReducer` applies by
 * `panelId`. Changes to sections reach only a panel that is already in the store, so the panel has
 * to be added first.
 */
import type { Section, SectionPanel } from './reducer.ts';

export const ADD_PANEL = 'ADD_PANEL';
export const REMOVE_PANEL = 'REMOVE_PANEL';
export const CLOSE_PANEL = 'CLOSE_PANEL';
export const ADD_SECTION = 'ADD_SECTION';
export const REMOVE_SECTION = 'REMOVE_SECTION';
export const TOGGLE_ACTIVE_SECTION = 'TOGGLE_ACTIVE_SECTION';

/**
 * A panel already there under `panelId` is dropped, and the new one goes to the end. `panelId` has
 * to equal `panel.id`, which later actions are matched against.
 */
export const addPanel = (panelId: string, panel: SectionPanel) => ({ type: ADD_PANEL, panelId, panel });
export const removePanel = (panelId: string) => ({ type: REMOVE_PANEL, panelId });
/** Hides the panel, or shows it. */
export const closePanel = (panelId: string, isClosed: boolean) => ({ type: CLOSE_PANEL, panelId, isClosed });
export const addSection = (panelId: string, section: Section) => ({ type: ADD_SECTION, panelId, section });
export const removeSection = (panelId: string, sectionId: string) => ({
  type: REMOVE_SECTION,
  panelId,
  sectionId,
});
/** Makes the section the one that is shown. */
export const toggleActiveSection = (panelId: string, sectionId: string) => ({
  type: TOGGLE_ACTIVE_SECTION,
  panelId,
  sectionId,
});
