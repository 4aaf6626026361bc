import './load-notice.css';
import { useEffect, useState } from 'preact/hooks';
import { dataState, dataStateChanged, type FirstLoad, firstLoadWords } from './data-state.ts';

/** Milliseconds for which the good end can be read. */
const READING_TIME = 6000;

const ICONS = { 'under way': 'fa-download', stopped: 'fa-exclamation-triangle', done: 'fa-check' };

/**
 * Stands on the map until the device holds all that work without a network needs: whoever drives into a valley before has to know.
 * A touch puts it away until there is other news. The menu goes on telling.
 */
export function LoadNotice() {
  const [firstLoad, setFirstLoad] = useState<FirstLoad | null>(dataState.firstLoad);
  const [putAway, putAwayAt] = useState<FirstLoad['phase'] | null>(null);
  const phase = firstLoad?.phase;
  useEffect(() => {
    const look = () => setFirstLoad(dataState.firstLoad);
    dataStateChanged.addCallback(look);
    return () => dataStateChanged.removeCallback(look);
  }, []);
  useEffect(() => {
    if (phase !== 'done') return;
    const timer = setTimeout(putAwayAt, READING_TIME, phase);
    return () => clearTimeout(timer);
  }, [phase]);
  if (!firstLoad || !phase || phase === putAway) return null;
  const { text, more } = firstLoadWords(firstLoad);
  return (
    <button type="button" class="load-notice" title="Hide" onClick={() => putAwayAt(phase)}>
      <i class={`fa ${ICONS[phase]}`} aria-hidden="true" />
      <span>
        <span role="status">{text}</span>
        <small>{more}</small>
      </span>
      {phase !== 'done' && <progress max={firstLoad.total || 1} value={firstLoad.done} aria-hidden="true" />}
    </button>
  );
}
