/*
 * Keeps an ordered list of record sets, each in a section with its own id. The two creators build
 * plain actions, and the reducer answers each with a new state or, where nothing changes, with the
 * one it was given.
 */
import type { RecordSet } from '../../records/record-set.ts';

const ADD_CARD_LIST = 'ADD_CARD_LIST';
const REMOVE_CARD_LIST = 'REMOVE_CARD_LIST';

export interface CardSection {
  id: string;
  recordSet: RecordSet;
  connectionId?: string;
  options: Record<string, any>;
}

export interface CardListState {
  sections: CardSection[];
}

export const addCardList = (
  recordSet: RecordSet,
  connectionId: string | undefined,
  sectionId: string,
  options?: Record<string, any>,
) => ({ type: ADD_CARD_LIST, sectionId, recordSet, connectionId, options }) as const;
export const removeCardList = (sectionId: string) => ({ type: REMOVE_CARD_LIST, sectionId }) as const;

export function cardListReducer(
  state: CardListState = { sections: [] },
  action: ReturnType<typeof addCardList> | ReturnType<typeof removeCardList>,
): CardListState {
  switch (action.type) {
    case ADD_CARD_LIST: {
      const { sectionId: id, recordSet, connectionId, options } = action;
      // The copy keeps later changes of the caller's object out of the store, though only at its
      // top level; without options it gives an empty object.
      const section: CardSection = { id, recordSet, connectionId, options: { ...options } };
      const isKnown = state.sections.some((known) => known.id === id);
      // A known id is replaced where it stands: adding "b" again to a, b, c keeps that order,
      // while "d" goes to the end.
      const sections = isKnown
        ? state.sections.map((known) => (known.id === id ? section : known))
        : [...state.sections, section];
      return { ...state, sections };
    }
    case REMOVE_CARD_LIST: {
      const sections = state.sections.filter(({ id }) => id !== action.sectionId);
      // `filter` makes a new array even when it drops nothing, so the lengths tell whether the id
      // was there.
      return sections.length === state.sections.length ? state : { ...state, sections };
    }
    default:
      return state;
  }
}
