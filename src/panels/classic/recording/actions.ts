/*
 * Builds the actions for recording panels and their routes, which `aalPanelReducer` applies.
 * Creating carries a whole panel and closing all needs no id; the others name the panel they mean
 * by `aalPanelId`.
 */
import type { CommandBarName, PanelCommand } from '../../state/types.ts';
import type { RecordingDetail, RecordingPanel } from './reducer.ts';

export const CREATE_AALPANEL = 'CREATE_AALPANEL';
export const OPEN_AALPANEL = 'OPEN_AALPANEL';
export const CLOSE_AALPANEL = 'CLOSE_AALPANEL';
export const REMOVE_AALPANEL = 'REMOVE_AALPANEL';
export const CLOSE_ALL_AALPANEL = 'CLOSE_ALL_AALPANEL';
export const ADD_AALPANEL_COMMAND = 'ADD_AALPANEL_COMMAND';
export const UPDATE_AALPANEL_DETAIL = 'UPDATE_AALPANEL_DETAIL';
export const START_RECORDING = 'START_RECORDING';
export const PAUSE_RECORDING = 'PAUSE_RECORDING';
export const SAVE_RECORDING = 'SAVE_RECORDING';
export const ADD_ROUTE = 'ADD_ROUTE';
export const REMOVE_ROUTE = 'REMOVE_ROUTE';
export const ROUTE_SELECTED = 'ROUTE_SELECTED';
export const TOGGLE_PREVIEW_MODE = 'TOGGLE_PREVIEW_MODE';

export const createAALPanel = (aalPanel: RecordingPanel) => ({ type: CREATE_AALPANEL, aalPanel });
export const openAALPanel = (aalPanelId: string) => ({ type: OPEN_AALPANEL, aalPanelId });
export const closeAALPanel = (aalPanelId: string) => ({ type: CLOSE_AALPANEL, aalPanelId });
export const removeAALPanel = (aalPanelId: string) => ({ type: REMOVE_AALPANEL, aalPanelId });
export const closeAllAALPanel = () => ({ type: CLOSE_ALL_AALPANEL });
/**
 * A bar keeps its commands by `location`, so a second command at the same location of the same set
 * replaces the first.
 */
export const addAALPanelCommand = (
  aalPanelId: string,
  commandSet: CommandBarName,
  command: PanelCommand,
) => ({
  type: ADD_AALPANEL_COMMAND,
  aalPanelId,
  commandSet,
  command,
});
/**
 * The detail is merged over the present one: passing only `{ percentage: '40' }` leaves the time
 * and the styles as they were.
 */
export const updateAALPanelDetail = (aalPanelId: string, detail: Partial<RecordingDetail>) => ({
  type: UPDATE_AALPANEL_DETAIL,
  aalPanelId,
  detail,
});

/**
 * Starting, pausing and saving change only the look and the switch of the panel in the store, and
 * leave their type in its `actionType` for whoever records.
 */
export const startRecording = (aalPanelId: string) => ({ type: START_RECORDING, aalPanelId });
export const pauseRecording = (aalPanelId: string) => ({ type: PAUSE_RECORDING, aalPanelId });
export const saveRecording = (aalPanelId: string) => ({ type: SAVE_RECORDING, aalPanelId });

/**
 * The first route creates the entry for the panel with index 0, so it is the current one at once.
 * A route id that is already there changes nothing.
 */
export const addRoute = (aalPanelId: string, routeId: string, routeLabel: string, routeGeoJson: unknown) => ({
  type: ADD_ROUTE,
  aalPanelId,
  routeId,
  routeLabel,
  routeGeoJson,
});
export const removeRoute = (aalPanelId: string, routeId: string) => ({
  type: REMOVE_ROUTE,
  aalPanelId,
  routeId,
});
export const routeSelected = (aalPanelId: string, routeId: string) => ({
  type: ROUTE_SELECTED,
  aalPanelId,
  routeId,
});
export const togglePreviewMode = (aalPanelId: string) => ({ type: TOGGLE_PREVIEW_MODE, aalPanelId });
