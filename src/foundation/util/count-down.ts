/**
 * Gives a function that is to be called so many times, once for each thing that was begun; with the last call, `done` runs.
 * With nothing to wait for, it runs at once.
 */
export function countDown(count: number, done: () => void): () => void {
  let open = count;
  if (open === 0) done();
  return () => {
    open -= 1;
    if (open === 0) done();
  };
}
