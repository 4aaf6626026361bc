/*
 * Checks a wired search by what its parts are told. Small classes are published under dotted
 * names, and the binder among them writes down each pair and its events as one line of text. The
 * lines are compared in order, and then calls on the shared list show what reaches the search box
 * and what does not.
 */
import { expect, test, vi } from 'vitest';
import { QelEvent } from '../../foundation/events/event.ts';
import { publish } from '../../foundation/names/names.ts';
import { buildApplicationContext, publishApplication } from '../../state/application-context.ts';
import { setupLocate } from './search.ts';

test('the search is wired once all of it is there', () => {
  const registry = publishApplication(buildApplicationContext({} as any), '');
  setupLocate(registry, {});
  expect(registry.getObjectByName('locateUI')).toBeUndefined();

  class Part {
    constructor(readonly params: any) {}
  }
  const wired: string[] = [];
  // Instances go by the name of their class, as in "Dispatcher". The two query objects are plain
  // and would both be "Object", so an own name comes first.
  const nameOf = (part: any) => part.name ?? part.constructor.name;
  const list = { listChanged: new QelEvent(), select: (_result: unknown) => {} };
  const search = {
    'UI.VantuLocateUI': class SearchBox extends Part {
      handlelocatecompleted = vi.fn();
      handlequerylocatesloaded = vi.fn();
    },
    Locate: class Dispatcher extends Part {},
    'UI.Locate.VantuAutocomplete': class Suggestions extends Part {},
    'Commands.Locate.Query': { name: 'Query' },
    'Commands.Locate.Address': { name: 'Address' },
    'UI.Binder': class {
      constructor(one: any, other: any, events: string[], back: string[]) {
        // The inner array is joined with commas: ['locatesLoaded'] and ['locateRequested'] end as
        // "locatesLoaded,< locateRequested".
        wired.push(`${nameOf(one)} > ${nameOf(other)}: ${[...events, ...back.map((name) => `< ${name}`)]}`);
      }
    },
  };
  for (const [name, part] of Object.entries(search)) publish(`Qel.Toolkit.${name}`, part);
  publish('Qel.Layer.StreamingFeatureLayer', class {});
  publish(
    'Qel.Cookbook.VantuList',
    class {
      /**
       * An object that a constructor returns takes the place of the new instance, so the test can
       * raise listChanged itself and call the given select.
       */
      constructor(_params: object, select: any) {
        // biome-ignore lint/correctness/noConstructorReturn: the test holds the one list
        return Object.assign(list, { select });
      }
    },
  );

  setupLocate(registry, { locateBoxId: 'box' });
  expect(wired).toEqual([
    'Dispatcher > SearchBox: locatesLoaded,< locateRequested',
    'Query > SearchBox: locateStarted,locateCompleted',
    'Address > SearchBox: locateStarted,locateCompleted',
    'Dispatcher > Suggestions: locatesLoaded',
    'Suggestions > SearchBox: autocompleteLoaded,locateCompleted',
  ]);
  const searchBox: any = registry.getObjectByName('locateUI');
  expect(searchBox.params).toEqual({ locateBoxId: 'box', locateButtonId: '' });
  list.select('chosen');
  expect(searchBox.handlelocatecompleted).toHaveBeenCalledWith('chosen');
  // Of these two calls the box may get just the second, as one call with the list as its one
  // argument.
  list.listChanged._notify(undefined);
  list.listChanged._notify(['item']);
  expect(searchBox.handlequerylocatesloaded.mock.calls).toEqual([[['item']]]);
  expect(registry.getObjectByName('pushpinLayer')).toMatchObject({ zIndex: 999, isSerialized: false });
});
