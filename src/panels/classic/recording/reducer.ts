import type { CommandBarName, CommandSet } from '../../state/types.ts';
import {
  ADD_AALPANEL_COMMAND,
  ADD_ROUTE,
  CLOSE_AALPANEL,
  CLOSE_ALL_AALPANEL,
  CREATE_AALPANEL,
  OPEN_AALPANEL,
  PAUSE_RECORDING,
  REMOVE_AALPANEL,
  REMOVE_ROUTE,
  ROUTE_SELECTED,
  SAVE_RECORDING,
  START_RECORDING,
  TOGGLE_PREVIEW_MODE,
  UPDATE_AALPANEL_DETAIL,
} from './actions.ts';

/** How far a recording has come, and what the panel looks like meanwhile. */
export interface RecordingDetail {
  /** Share of the route that is covered, as a text. */
  percentage: string;
  /** Two digits each. */
  workingHour: string;
  workingMinute: string;
  /** A mode of the process that records. */
  aalState?: unknown;
  /** Classes of the share, of the line with the time, and of the part that saves. */
  percentageStyle: string;
  controllerPanelStyle: string;
  completeButtonStyle: string;
  /** Whether the switch is on. */
  isChecked?: boolean;
}

export interface RecordingPanel extends Partial<Record<CommandBarName, CommandSet>> {
  /** Also the panel's id in the page. */
  id: string;
  name?: string;
  title?: string;
  /** A new panel has no such mark, and shows. */
  isHidden?: boolean;
  /** Whether the user's closing drops the panel; otherwise it hides. */
  removeOnClose?: boolean;
  /** Whether it takes the whole width, as on a phone. */
  isSmall?: boolean;
  /** Id of the hidden element in which the contents wait. */
  domId?: string;
  hasCommands?: boolean;
  detail: RecordingDetail;
  /** The last action on this panel, for whoever records. */
  actionType?: string | null;
  [further: string]: unknown;
}

export interface Route {
  id: string;
  label: string;
  geoJson: unknown;
}

export interface PanelRoutes {
  routes: Route[];
  /** -1 while none of them is chosen. */
  currentRouteIndex: number;
  previewMode: boolean;
}

/** The branch "QEL.GC.AALPanel". Routes belong to the id of a panel, also while there is no such panel. */
export interface RecordingState {
  aalPanels: RecordingPanel[];
  routes: Record<string, PanelRoutes>;
  isOpen?: boolean;
  actionType?: string;
}

/** What each request of the user makes of a panel. Others find the parts by these texts, digits included. */
const LOOKS: Record<string, Partial<RecordingDetail>> = {
  [START_RECORDING]: {
    percentageStyle: 'text-xlarge display-percent js-recording-percent alert 1',
    controllerPanelStyle: 'card-section bg-alert js-recording-status 1',
    completeButtonStyle: 'card-section bg-anchor js-recording-save is-disabled 1',
    isChecked: true,
  },
  [PAUSE_RECORDING]: {
    percentageStyle: 'text-xlarge display-percent js-recording-percent success 2',
    controllerPanelStyle: 'card-section bg-success js-recording-status 2',
    completeButtonStyle: 'card-section bg-anchor js-recording-save 2',
    isChecked: false,
  },
  [SAVE_RECORDING]: {
    percentageStyle: 'text-xlarge display-percent js-recording-percent alert 3',
    controllerPanelStyle: 'card-section bg-success js-recording-status 3',
    completeButtonStyle: 'card-section bg-anchor js-recording-save is-disabled 3',
    isChecked: false,
  },
};

export const STOPPED: RecordingDetail = {
  percentage: '0',
  workingHour: '00',
  workingMinute: '00',
  percentageStyle: 'text-xlarge display-percent is-inactive js-recording-percent',
  controllerPanelStyle: 'card-section bg-grey js-recording-status',
  completeButtonStyle: 'card-section bg-anchor is-disabled js-recording-save',
};

const withoutMark = (panel: RecordingPanel): RecordingPanel =>
  panel.actionType === null ? panel : { ...panel, actionType: null };

function create(state: RecordingState, panel: RecordingPanel): RecordingState {
  const { aalPanels } = state;
  if (!aalPanels.some(({ id }) => id === panel.id)) {
    return { ...state, aalPanels: [...aalPanels, panel], actionType: CREATE_AALPANEL };
  }
  const panels = aalPanels.map((other) => (other.id === panel.id ? withoutMark(other) : other));
  return { ...state, aalPanels: panels, isOpen: true };
}

/** Changes a panel's routes, if it has any. */
function changeRoutes(
  state: RecordingState,
  id: string,
  change: (own: PanelRoutes) => Partial<PanelRoutes>,
): RecordingState {
  const own = state.routes[id];
  return own ? { ...state, routes: { ...state.routes, [id]: { ...own, ...change(own) } } } : state;
}

function addRoute(state: RecordingState, panelId: string, route: Route): RecordingState {
  const own = state.routes[panelId] ?? { routes: [], currentRouteIndex: 0, previewMode: false };
  if (own.routes.some(({ id }) => id === route.id)) return state;
  return {
    ...state,
    routes: { ...state.routes, [panelId]: { ...own, routes: [...own.routes, route] } },
  };
}

export function aalPanelReducer(
  state: RecordingState = { aalPanels: [], routes: {} },
  action: any,
): RecordingState {
  const { type, aalPanelId, routeId } = action;
  const { aalPanels } = state;
  const change = (edit: (panel: RecordingPanel) => Partial<RecordingPanel>): RecordingState => ({
    ...state,
    aalPanels: aalPanels.map((panel) =>
      panel.id === aalPanelId ? { ...panel, ...edit(panel), actionType: type } : panel,
    ),
  });

  switch (type) {
    case CREATE_AALPANEL:
      return create(state, action.aalPanel);
    case OPEN_AALPANEL:
      return { ...change(() => ({ isHidden: false })), isOpen: true };
    case CLOSE_AALPANEL:
      return { ...change(() => ({ isHidden: true })), isOpen: false };
    case REMOVE_AALPANEL: {
      const { [aalPanelId]: _, ...routes } = state.routes;
      const others = aalPanels.filter(({ id }) => id !== aalPanelId);
      return { ...state, aalPanels: others.map(withoutMark), routes, isOpen: false };
    }
    case CLOSE_ALL_AALPANEL: {
      const staying = aalPanels.filter((panel) => panel.isHidden || !panel.removeOnClose);
      const hidden = staying.map((panel) => ({ ...panel, isHidden: true, actionType: type }));
      return { ...state, aalPanels: hidden, isOpen: false };
    }
    case ADD_AALPANEL_COMMAND: {
      const { command } = action;
      const bar: CommandBarName = action.commandSet;
      return change((panel) => ({
        hasCommands: true,
        [bar]: { ...panel[bar], [command.location]: command },
      }));
    }
    case UPDATE_AALPANEL_DETAIL:
      return change(({ detail }) => ({ detail: { ...detail, ...action.detail } }));
    case START_RECORDING:
    case PAUSE_RECORDING:
    case SAVE_RECORDING:
      return change(({ detail }) => ({ detail: { ...detail, ...LOOKS[type] } }));

    case ADD_ROUTE:
      return addRoute(state, aalPanelId, {
        id: routeId,
        geoJson: action.routeGeoJson,
        label: action.routeLabel,
      });
    case REMOVE_ROUTE:
      return changeRoutes(state, aalPanelId, ({ routes }) => ({
        routes: routes.filter(({ id }) => id !== routeId),
      }));
    case ROUTE_SELECTED:
      return changeRoutes(state, aalPanelId, ({ routes }) => ({
        currentRouteIndex: routes.findLastIndex(({ id }) => id === routeId),
      }));
    case TOGGLE_PREVIEW_MODE:
      return changeRoutes(state, aalPanelId, ({ previewMode }) => ({ previewMode: !previewMode }));
    default:
      return state;
  }
}
