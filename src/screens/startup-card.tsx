/*
 * Draws the card that covers the screen during the start-up, from a branch of the store and the
 * size of the screen. An error turns the same card into an alert with a restart button, in place
 * of the hint. Each process becomes a row whose status decides by classes alone which mark is
 * seen. The component keeps no state of its own, so what is on show follows from the props.
 */
import '../platform/look/buttons.css';
import './icons.ts';
import '../platform/look/pulse.css';
import './startup-card.css';
import { connected } from '../foundation/store/connected.tsx';
import { closeStartupScreen, type StartupCardState, type StartupProcess } from '../state/startup-card.ts';

/**
 * Partial, since the branch is read with optional chaining and may not be there yet; the defaults
 * and checks below then still give an open card without rows.
 */
interface StartupScreenProps extends Partial<StartupCardState> {
  /** Whether the screen is a phone's. */
  isSmall?: boolean;
}

const FALLBACK_MESSAGE = 'An Error Has Occurred.  Please Restart The Application To Update.';

/** The classes that hold, in one text. */
const classes = (table: Record<string, unknown>): string =>
  Object.keys(table)
    .filter((name) => table[name])
    .join(' ');

/**
 * The pulse and all four marks are in the markup at all times, and hide takes away those that
 * don't fit. At most one is seen: a row that is WAITING shows none, and LATER looks like OFFLINE
 * but has its own word.
 */
function ProcessRow({ name, status, note }: Omit<StartupProcess, 'id'>) {
  const isRunning = status === 'RUNNING';
  return (
    <li
      class={classes({
        'startup-row': true,
        'bg-alert': status === 'ERROR',
        'is-waiting': status === 'WAITING',
        'is-offline': status === 'OFFLINE' || status === 'LATER',
      })}
    >
      <span class={classes({ 'startup-name': true, success: isRunning })}>
        {name}
        {note && <small class="sync-count">{note}</small>}
      </span>
      <span class={classes({ pulse: true, hide: !isRunning })}>
        <i />
        <i />
        <i />
      </span>
      <span class={classes({ 'startup-mark': true, success: true, hide: status !== 'DONE' })}>Done</span>
      <span class={classes({ 'startup-mark': true, hide: status !== 'OFFLINE' })}>Offline</span>
      <span class={classes({ 'startup-mark': true, hide: status !== 'LATER' })}>Later</span>
      <span class={classes({ 'startup-mark': true, hide: status !== 'ERROR' })}>Error</span>
    </li>
  );
}

/** The card over the whole screen while the app starts; an alert when a step has failed. */
export function StartupScreen({
  processes = [],
  isOpen,
  hasError,
  errorMessage,
  hint,
  isSmall,
}: StartupScreenProps) {
  // Only an isOpen of exactly false hides the card; undefined, as before the state is there,
  // leaves it open. An error widens it on a small screen too: with isSmall true, width-60 is
  // absent until hasError is true. An empty errorMessage counts as none and gives way to the
  // fallback.
  return (
    <div id="progress-tracker" class={classes({ hide: isOpen === false })}>
      <section
        class={classes({ 'startup-card': true, 'width-60': !isSmall || hasError, 'is-cardless': !hasError })}
        role={hasError ? 'alert' : 'status'}
      >
        <header class={classes({ 'startup-header': true, 'bg-alert': hasError })}>
          <h1 class={classes({ success: !hasError })}>{hasError ? 'Alert!' : 'Update In Progress'}</h1>
        </header>
        <p class="startup-message">
          {hasError && <i class="fa fa-exclamation-circle" aria-hidden="true" />}
          <span>{hasError ? errorMessage || FALLBACK_MESSAGE : 'Getting Things Ready...'}</span>
        </p>
        {hasError && (
          <button type="button" class="button is-main" onClick={() => location.reload?.()}>
            <i class="fa fa-refresh" aria-hidden="true" />
            Restart Application
          </button>
        )}
        {processes.length > 0 && (
          <ul class="startup-rows">
            {processes.map(({ id, ...process }) => (
              <ProcessRow key={id} {...process} />
            ))}
          </ul>
        )}
        {hint && !hasError && <p class="startup-hint">{hint}</p>}
      </section>
    </div>
  );
}

/**
 * What the parent passes is only isSmall; the rest comes from the store.
 */
export const StartupScreenContainer = connected<{ isSmall?: boolean }>(
  StartupScreen,
  (state) => state.QEL?.GC?.StartupScreen,
  (dispatch) => ({ onCloseStartupScreen: () => dispatch(closeStartupScreen()) }),
);
