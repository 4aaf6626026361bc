import './drawing-bar.css';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { connected } from '../../foundation/store/connected.tsx';
import { takeBackButton } from '../../platform/shell/back-button.ts';
import type { DrawingBarState } from '../../state/branches/drawing-bar.ts';

/** What comes next, how large it is so far, and the way out, back and on. */
function Bar({ isShown, title, hint, measure, buttons }: DrawingBarState) {
  const bar = useRef<HTMLDivElement>(null);
  // What is drawn is too easily thrown away by a touch at the edge of the phone.
  useLayoutEffect(() => (isShown ? takeBackButton(bar.current!, () => {}) : undefined), [isShown]);
  if (!isShown) return null;
  return (
    <div ref={bar} class="drawing-bar" role="toolbar" aria-label={title}>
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
