import type { Plugin } from 'vite';

/** The development data service as part of the dev server and of the preview. */
export function dataService(): Plugin {
  return { name: 'data-service' };
}
