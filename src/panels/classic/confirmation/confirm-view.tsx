/*
 * Draws the question held in the store as a card with a row of answer buttons. `ConfirmContainer`
 * connects the card to its branch, and the surface renders it into a dialog and watches the same
 * branch to open or close that.
 */
import './confirm.css';
import { bindActionCreators } from 'redux';
import { connected } from '../../../foundation/store/connected.tsx';
import * as actions from './actions.ts';
import type { ConfirmState } from './reducer.ts';

export const CONFIRM_BRANCH = 'QEL.GC.Confirm';

interface ConfirmProps extends Partial<ConfirmState> {
  confirmButtonClicked(buttonId: string): void;
}

/** A question with its answers. What an answer does, also whether the question goes, is up to its owner. */
export function Confirm({ id, title, text, buttons = [], confirmButtonClicked }: ConfirmProps) {
  return (
    <div id={id || undefined} class="card confirm">
      {title && (
        <section class="card-section">
          <h2>{title}</h2>
        </section>
      )}
      <section class="card-section">
        <h3>{text}</h3>
      </section>
      <section class="card-section confirm-answers">
        {buttons.map(({ buttonId, buttonLabel, onClick, icon }, index) => (
          <button
            // Ids may occur twice, and answers are only added.
            key={index}
            type="button"
            class={index === 0 ? 'button is-main' : 'button'}
            onClick={() => {
              // The click is reported first, since `onClick` may remove the question and clear the
              // store.
              confirmButtonClicked(buttonId);
              if (typeof onClick === 'function') onClick();
            }}
          >
            {icon && <i class={`fa fa-${icon}`} aria-hidden="true" />}
            {buttonLabel}
          </button>
        ))}
      </section>
    </div>
  );
}

/**
 * The spread also holds the type constants; `bindActionCreators` binds functions only and skips
 * those texts.
 */
export const ConfirmContainer = connected(Confirm, CONFIRM_BRANCH, (dispatch) =>
  bindActionCreators({ ...actions } as any, dispatch),
);
