import './drawing-bar.css';
import { connected } from '../../foundation/store/connected.tsx';
import type { DrawingBarState } from '../../state/branches/drawing-bar.ts';

/** What comes next, how large it is so far, and the way out, back and on. */
function Bar({ isShown, title, hint, measure, buttons }: DrawingBarState) {
  if (!isShown) return null;
  return (
    <div class="drawing-bar" role="toolbar" aria-label={title}>
      <p class="drawing-hint">
        <span role="status">{hint}</span>
        <output>{measure}</output>
      </p>
      <div class="card-commands">
        {buttons.map(({ label, icon, isMain, isResting, onPress }) => (
          <button
            key={label}
            type="button"
            class={isMain ? 'button is-main' : 'button'}
            disabled={isResting}
            onClick={onPress}
          >
            <i class={`fa fa-${icon}`} aria-hidden="true" />
            {label}
          </button>
        ))}
      </div>
    </div>
  );
}

export const DrawingBar = connected(Bar, 'QEL.OVV.DrawingBar');
