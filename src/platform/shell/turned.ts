const portrait = matchMedia('(orientation: portrait)');

/** Milliseconds until a map has taken its new shape. */
const TURN = 300;

/** Calls back each time the device has been turned, once the maps have their new shape. Gives the way out. */
export function whenTurned(callback: () => void): () => void {
  const follow = () => setTimeout(callback, TURN);
  portrait.addEventListener('change', follow);
  return () => portrait.removeEventListener('change', follow);
}
