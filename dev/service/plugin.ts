import type { Connect, Plugin } from 'vite';
import { mayAsk } from './callers.ts';
import { isServiceAddress, serve } from './service.ts';
import { prepareBigCounty } from './worlds.ts';

const REFUSAL =
  'The data service answers only pages of its own machine, and those whose hosts stand in SERVICE_PAGES: see docs/data-service.md.';

/** @param ownNames the names under which the server may be reached; `true` stands for any, and names none */
function answerPages(ownNames: true | readonly string[] = []): Connect.NextHandleFunction {
  const others = (process.env.SERVICE_PAGES ?? '').split(/[\s,]+/).filter(Boolean);
  const named = ownNames === true ? others : [...ownNames, ...others];
  return (request, response, next) => {
    const path = (request.url ?? '').split('?')[0];
    if (!isServiceAddress(path)) next();
    else if (mayAsk(request.headers, named)) serve(request, response).catch(next);
    else response.writeHead(403, { 'Content-Type': 'text/plain' }).end(REFUSAL);
  };
}

/** The development data service as part of the dev server, of the preview and of the test server. */
export function dataService(): Plugin {
  return {
    name: 'data-service',
    // The service itself says which pages may ask, also when a browser asks that first.
    config: () => ({ server: { cors: { preflightContinue: true } } }),
    async configureServer({ config, middlewares }) {
      await prepareBigCounty();
      middlewares.use(answerPages(config.server.allowedHosts));
    },
    async configurePreviewServer({ config, middlewares }) {
      await prepareBigCounty();
      middlewares.use(answerPages(config.preview.allowedHosts));
    },
  };
}
