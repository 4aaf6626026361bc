/*
 * Checks how the factory picks a class and which parameters the new container gets. The tests
 * write into the factory's static tables, and `create` returns what the callback was given, a
 * `Probe` that keeps its constructor argument.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { SurfaceContainer, SurfaceContainerParameters } from './container.ts';
import { SurfaceContainerFactory } from './container-factory.ts';

class Probe {
  constructor(readonly parameters: object) {}
}

const Container = Probe as unknown as new () => SurfaceContainer;

beforeEach(() => {
  // The tables are shared by all factories, so a `_default` left by one test would answer in the
  // next.
  SurfaceContainerFactory.surfaceContainers = { modal: Container };
  SurfaceContainerFactory.params = {};
});

function create(parameters: SurfaceContainerParameters): Probe | undefined {
  let made: unknown;
  new SurfaceContainerFactory().createSurfaceContainer(parameters, (container) => {
    // Runs before `createSurfaceContainer` returns, so `made` can be read right after the call.
    made = container;
  });
  return made as Probe | undefined;
}

test('a kind is found in any spelling, and the container gets the very parameters of its caller', () => {
  const parameters = { surfaceContainerType: 'Modal' };
  expect(create(parameters)?.parameters).toBe(parameters);
});

test('registered parameters of a kind hold where the caller gives none, and stay as they are', () => {
  const defaults = { title: 'Note', width: '60' };
  SurfaceContainerFactory.params.modal = defaults;
  const parameters = { surfaceContainerType: 'modal', title: 'Photo' };
  // "Photo" wins over the registered "Note"; the width comes from the defaults.
  expect(create(parameters)?.parameters).toEqual({ ...parameters, width: '60' });
  expect(defaults).toEqual({ title: 'Note', width: '60' });
});

test('an unknown kind gets the fallback, or nothing and a line in the log where there is none', () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  // Plain objects inherit `constructor`; only the table's own keys count as kinds.
  expect(create({ surfaceContainerType: 'constructor' })).toBeUndefined();
  expect(log).toHaveBeenCalled();
  SurfaceContainerFactory.surfaceContainers._default = Container;
  expect(create({ surfaceContainerType: 'balloon' })).toBeInstanceOf(Probe);
  log.mockRestore();
});
