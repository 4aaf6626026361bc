/**
 * After a change of zoom the page's time belongs to the records that the map draws: images which arrive meanwhile cost it
 * more than drawing does.
 */

/** Milliseconds after which others no longer wait for a drawing. */
const LONGEST_WAIT = 1000;

const drawings = new Set<() => void>();
const listeners: (() => void)[] = [];

export const areRecordsBeingDrawn = (): boolean => drawings.size > 0;

/** Hears whenever the last drawing has ended. */
export function whenRecordsAreDrawn(listener: () => void): void {
  listeners.push(listener);
}

/** Counts a drawing that others should wait for. Gives what to call when it has ended; calling it again does nothing. */
export function beginDrawing(): () => void {
  const end = () => {
    clearTimeout(timer);
    if (!drawings.delete(end) || drawings.size > 0) return;
    for (const listener of listeners) listener();
  };
  const timer = setTimeout(end, LONGEST_WAIT);
  drawings.add(end);
  return end;
}
