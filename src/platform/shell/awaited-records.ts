let underWay = 0;

/** Records that the map draws are on their way, and come before what only makes the ground sharper. */
export const areRecordsAwaited = (): boolean => underWay > 0;

/** Counts a request for such records; gives what to call when it has ended. */
export function awaitRecords(): () => void {
  underWay++;
  return () => {
    underWay--;
  };
}
