/*
 * Loads the geometries in a module worker and checks, by the one message it posts, that they work
 * where `document` is undefined.
 */
import { expect, test } from 'vitest';

test('the geometries load and read WKT in a worker, which has no page', async () => {
  // The address is made absolute here, because a relative one can't be resolved against a blob.
  const script = `
    await import(${JSON.stringify(new URL('./names.ts', import.meta.url).href)});
    postMessage(String(Qel.Util.addBuffer(WKT('POINT(1 2)'), 5, 'METER').getCenter()) + typeof document);`;
  const address = URL.createObjectURL(new Blob([script], { type: 'text/javascript' }));
  const worker = new Worker(address, { type: 'module' });
  const message = await new Promise((resolve, reject) => {
    worker.onmessage = ({ data }) => resolve(data);
    worker.onerror = reject;
  });
  worker.terminate();
  expect(message).toMatch(/^POINT.*undefined$/);
});
