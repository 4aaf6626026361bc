const ADD_PROCESS = 'ADD_PROCESS';
const UPDATE_PROCESS_STATUS = 'UPDATE_PROCESS_STATUS';
const CLOSE_STARTUP_SCREEN = 'CLOSE_STARTUP_SCREEN';
const SET_STARTUP_HINT = 'SET_STARTUP_HINT';
const HAS_ERROR = 'HAS_ERROR';

/**
 * "OFFLINE": it could not reach the data service, and the start goes on with what the device holds. "LATER": the device doesn't
 * hold all that it should, and the start goes on with the data service.
 */
export type ProcessStatus = 'WAITING' | 'RUNNING' | 'DONE' | 'OFFLINE' | 'LATER' | 'ERROR';

/** One step of the start-up, as a row of the card. */
export interface StartupProcess {
  id: string;
  name: string;
  status: ProcessStatus;
  /** How far it is, or why it could not do more. */
  note?: string;
}

/** The card that covers the screen while the app starts, and turns into an alert when a step fails. */
export interface StartupCardState {
  title: string;
  isHidden: boolean;
  isOpen: boolean;
  hasError: boolean;
  errorMessage: string;
  removeOnClose: boolean;
  processes: StartupProcess[];
  /** Stands below the rows. */
  hint?: string;
}

const INITIAL_STATE: StartupCardState = {
  title: 'Progress Tracker',
  isHidden: false,
  isOpen: true,
  hasError: false,
  errorMessage: 'Please Restart The Application',
  removeOnClose: false,
  processes: [],
};

export const addProcess = (id: string, name: string) => ({ type: ADD_PROCESS, id, name }) as const;
export const updateProcessStatus = (id: string, status: ProcessStatus, note?: string) =>
  ({ type: UPDATE_PROCESS_STATUS, id, status, note }) as const;
export const setStartupHint = (hint?: string) => ({ type: SET_STARTUP_HINT, hint }) as const;
export const closeStartupScreen = () => ({ type: CLOSE_STARTUP_SCREEN }) as const;
export const hasError = (error: boolean, message?: string) => ({ type: HAS_ERROR, error, message }) as const;

type StartupCardAction = ReturnType<
  | typeof addProcess
  | typeof updateProcessStatus
  | typeof setStartupHint
  | typeof closeStartupScreen
  | typeof hasError
>;

export function StartupScreenReducer(
  state: StartupCardState = INITIAL_STATE,
  action: StartupCardAction,
): StartupCardState {
  switch (action.type) {
    case ADD_PROCESS: {
      const { id, name } = action;
      return { ...state, processes: [...state.processes, { id, name, status: 'WAITING' }] };
    }
    case UPDATE_PROCESS_STATUS: {
      const { id, status, note } = action;
      return {
        ...state,
        processes: state.processes.map((process) =>
          process.id === id ? { ...process, status, note } : process,
        ),
      };
    }
    case SET_STARTUP_HINT:
      return { ...state, hint: action.hint };
    case CLOSE_STARTUP_SCREEN:
      return { ...state, isOpen: false, isHidden: true };
    case HAS_ERROR:
      return {
        ...state,
        hasError: action.error,
        errorMessage: action.message ?? state.errorMessage,
        processes: [],
      };
    default:
      return state;
  }
}
