import type { Plugin } from 'vite';

/**
 * Each test file is a page of its own, and most load hundreds of modules. None of them changes while all tests run once, so the
 * browser need not ask for each of them again.
 */
export function keptModules(): Plugin {
  return {
    name: 'kept-modules',
    configureServer({ middlewares }) {
      middlewares.use(({ url }, response, next) => {
        if (url?.startsWith('/src/')) {
          const set = response.setHeader.bind(response);
          response.setHeader = (name, value) => set(name, name === 'Cache-Control' ? 'max-age=3600' : value);
        }
        next();
      });
    },
  };
}
