import { bench, describe } from 'vitest';
import { ResponseCache } from '../src/foundation/connection/response-cache.ts';

const COMMANDS = 2000;

/** A menu file as an object, some 600 kB as a text. */
const menu = {
  Commands: {
    Section: {
      Name: 'Tools',
      Command: Array.from({ length: COMMANDS }, (_, i) => ({
        ID: `command${i}`,
        Class: 'Qel.Toolkit.Commands.ShowInSurfaceCommand',
        Label: `Command ${i}`,
        IconFile: { Title: 'Show', value: '$(IMAGE_LOCATION)/show.svg' },
        Parameter: ['ResourceName', 'SurfaceName', 'KeyField'].map((Name) => ({
          Name,
          Value: `${Name}${i}`,
        })),
      })),
    },
  },
};

const cache = new ResponseCache();
const context = { outputFormat: 'json' };
cache.set('GetFile.aspx', 'Menu.xml', menu, context);

/** Callers change what they get, so a hit costs one copy, and no more than one. */
describe(`a file of ${COMMANDS} commands`, () => {
  bench('from the cache', () => {
    cache.get('GetFile.aspx', 'Menu.xml', context, (content) => {
      if (content === menu || !content) throw new Error('No copy');
    });
  });

  bench('one copy by the browser', () => {
    structuredClone(menu);
  });
});
