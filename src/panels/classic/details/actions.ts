/*
 * Builds the plain actions that `detailsReducer` turns into pages with details. Setting puts one
 * page in place of all others, pushing and popping work on a stack, and opening or closing only
 * marks the pages of the given id. The reducer imports the constants from here, so its type is
 * taken with `import type`, which leaves no cycle at run time.
 */
import type { DetailsPage } from './reducer.ts';

export const SET_DETAILS_PAGE = 'SET_DETAILS_PAGE';
export const REMOVE_DETAILS_PAGE = 'REMOVE_DETAILS_PAGE';
export const REMOVE_ALL_DETAILS_PAGE = 'REMOVE_ALL_DETAILS_PAGE';
export const PUSH_DETAILS_PAGE = 'PUSH_DETAILS_PAGE';
export const POP_DETAILS_PAGE = 'POP_DETAILS_PAGE';
export const OPEN_DETAILS_PAGE = 'OPEN_DETAILS_PAGE';
export const CLOSE_DETAILS_PAGE = 'CLOSE_DETAILS_PAGE';

export const setDetailsPage = (content: DetailsPage) => ({ type: SET_DETAILS_PAGE, content });
export const removeDetailsPage = (id: string) => ({ type: REMOVE_DETAILS_PAGE, id });
export const removeAllDetailsPage = () => ({ type: REMOVE_ALL_DETAILS_PAGE });
export const pushDetailsPage = (content: DetailsPage) => ({ type: PUSH_DETAILS_PAGE, content });
export const popDetailsPage = () => ({ type: POP_DETAILS_PAGE });
export const openDetailsPage = (id: string) => ({ type: OPEN_DETAILS_PAGE, id });
export const closeDetailsPage = (id: string) => ({ type: CLOSE_DETAILS_PAGE, id });
