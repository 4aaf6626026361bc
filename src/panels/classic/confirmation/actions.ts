/*
 * Builds the actions that carry one question through the store: the surface sends the setup, then
 * its buttons, then opens it, while closing only hides it and clearing follows on removal.
 */
import type { OnClose } from '../../state/types.ts';

/** The one type whose text isn't its own name. */
export const CONFIRM_ADD_BUTTON = 'ADD_CONFIRM_BUTTON';
export const CONFIRM_BUTTON_CLICKED = 'CONFIRM_BUTTON_CLICKED';
export const CONFIRM_OPEN = 'CONFIRM_OPEN';
export const CONFIRM_CLOSE = 'CONFIRM_CLOSE';
export const CONFIRM_SETUP = 'CONFIRM_SETUP';
export const CONFIRM_CLEAR = 'CONFIRM_CLEAR';

/** What is asked. */
export interface Question {
  id?: string;
  title?: string;
  text?: string;
  onCloseCallback?: OnClose;
}

/**
 * Buttons appear in the order in which they are added, and the first is drawn as the main one.
 */
export const confirmAddButton = (buttonId: string, buttonLabel: string, onClick?: (() => void) | null) => ({
  type: CONFIRM_ADD_BUTTON,
  buttonId,
  buttonLabel,
  onClick,
});
export const confirmButtonClicked = (buttonId: string) => ({ type: CONFIRM_BUTTON_CLICKED, buttonId });
export const confirmOpen = () => ({ type: CONFIRM_OPEN });
export const confirmClose = () => ({ type: CONFIRM_CLOSE });
export const confirmSetup = (params: Question) => ({ type: CONFIRM_SETUP, params });
export const confirmClear = () => ({ type: CONFIRM_CLEAR });
