import type { Connect, Plugin } from 'vite';
import { isServiceAddress, serve } from './service.ts';
import { prepareBigCounty } from './worlds.ts';

/** The development data service as part of the dev server, of the preview and of the test server. */
export function dataService(): Plugin {
  const middleware: Connect.NextHandleFunction = (request, response, next) => {
    const path = (request.url ?? '').split('?')[0];
    if (isServiceAddress(path)) serve(request, response).catch(next);
    else next();
  };
  return {
    name: 'data-service',
    async configureServer(server) {
      await prepareBigCounty();
      server.middlewares.use(middleware);
    },
    async configurePreviewServer(server) {
      await prepareBigCounty();
      server.middlewares.use(middleware);
    },
  };
}
