import { callSafely } from '../../../foundation/util/call-safely.ts';
import {
  CLOSE_DETAILS_PAGE,
  OPEN_DETAILS_PAGE,
  POP_DETAILS_PAGE,
  PUSH_DETAILS_PAGE,
  REMOVE_ALL_DETAILS_PAGE,
  REMOVE_DETAILS_PAGE,
  SET_DETAILS_PAGE,
} from './actions.ts';

/** A page with details; without an id an empty slot, which the next page moves into. */
export interface DetailsPage {
  /** Name of the slot. */
  placeholder?: string;
  id?: string;
  /** Tells apart pages of the same id; unique for each one that is rendered. */
  pageKey?: string;
  name?: string;
  title?: string;
  /** Who shows the page, and hears when the user leaves it. */
  self?: { remove?(): void };
  /** Id of the hidden element in which the contents wait. */
  domId?: string;
  isOpen?: boolean;
}

export const DETAILS_BRANCH = 'QEL.GC.DetailPanel';

/** One page on a large screen; a stack on a small one, its last entry an empty slot. */
export interface DetailsState {
  detailsPages: DetailsPage[];
  pageCount: number;
}

const FIRST_SLOT = 'blankDetails';
const INITIAL: DetailsState = { detailsPages: [{ placeholder: FIRST_SLOT }], pageCount: 0 };

const stateOf = (detailsPages: DetailsPage[]): DetailsState => ({
  detailsPages,
  pageCount: detailsPages.length,
});

function push(pages: DetailsPage[], page: DetailsPage): DetailsPage[] {
  const others = pages.filter(({ id }) => id !== page.id);
  // A stack that was emptied has lost its slot too.
  if (!others.some(({ id }) => !id)) others.push({ placeholder: FIRST_SLOT });
  const filled = others.map((entry) => (entry.id ? entry : { ...entry, ...page }));
  return [...filled, { placeholder: `${page.id}_placeholder` }];
}

/** Takes the top page off the stack, and tells who showed it. */
function pop(state: DetailsState): DetailsState {
  const pages = state.detailsPages.slice(0, -1);
  const top = pages.pop();
  if (!top) return state;
  callSafely(() => top.self?.remove?.());
  return { ...state, ...stateOf([...pages, { placeholder: top.placeholder }]) };
}

export function detailsReducer(state: DetailsState = INITIAL, action: any): DetailsState {
  const { detailsPages } = state;
  const mark = (isOpen: boolean): DetailsState => ({
    ...state,
    detailsPages: detailsPages.map((page) => (page.id === action.id ? { ...page, isOpen } : page)),
  });
  switch (action.type) {
    case SET_DETAILS_PAGE:
      return { ...state, ...stateOf([action.content]) };
    case REMOVE_DETAILS_PAGE:
      return { ...state, ...stateOf(detailsPages.filter(({ id }) => id !== action.id)) };
    case REMOVE_ALL_DETAILS_PAGE:
      return { ...state, ...stateOf([]) };
    case PUSH_DETAILS_PAGE:
      return { ...state, ...stateOf(push(detailsPages, action.content)) };
    case POP_DETAILS_PAGE:
      return pop(state);
    case OPEN_DETAILS_PAGE:
      return mark(true);
    case CLOSE_DETAILS_PAGE:
      return mark(false);
    default:
      return state;
  }
}
