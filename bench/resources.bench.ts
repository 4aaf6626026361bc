/*
 * Compares three questions to resource references, whether they are visible, their filter and
 * their resource, with the barest code that gives the same kind of answer. All benches go through
 * redraw, which asks every reference in turn and counts the truthy answers in one shared counter,
 * so both sides of a comparison carry the same overhead.
 */
import { bench, describe } from 'vitest';
import { Connections } from '../src/foundation/registries/connections.ts';
import { ResourceReference } from '../src/resources/resource-reference.ts';

/** What every redraw asks of the references of a full map. */
const REFERENCES = 50;
/**
 * One timed run makes 100 × 50 = 5000 calls.
 */
const REDRAWS = 100;

Connections.BENCH = {
  account: 'A',
  login: 'b',
  isReady: () => true,
  getTransactionClient: () => null,
} as any;

const references = Array.from(
  { length: REFERENCES },
  (_, index) =>
    new ResourceReference(`Wrenford.Public.Property/Layer${index}`, 'BENCH', {
      bounds: { xMin: -99, yMin: 38, xMax: -97, yMax: 39 },
      filter: index % 2 ? 'ACRES > 1' : null,
    }),
);
const resources = references.map((reference) => reference.getResource()!);

/**
 * Lies within the bounds of every reference, so none of the four comparisons of the bounds ends
 * the chain early: the bare version is timed at its longest.
 */
const view = { west: -98.2, east: -98.1, south: 38.4, north: 38.5 };
const map = {
  getZoom: () => 16,
  getBounds: () => ({
    getWest: () => view.west,
    getEast: () => view.east,
    getSouth: () => view.south,
    getNorth: () => view.north,
  }),
};

/** Keeps the work from being left out as useless. */
let found = 0;

/**
 * The counter only grows, so the check after the loops never throws; it is there to make the
 * answers needed.
 */
function redraw(use: (reference: ResourceReference, index: number) => unknown): () => void {
  return () => {
    for (let count = 0; count < REDRAWS; count++) {
      references.forEach((reference, index) => {
        if (use(reference, index)) found++;
      });
    }
    if (found < 0) throw new Error('nothing was found');
  };
}

describe(`whether ${REFERENCES} references are visible`, () => {
  bench(
    'isVisible',
    redraw((reference) => reference.isVisible(map)),
  );
  bench(
    'the bare comparisons',
    redraw(({ visibilityPreference, zoomRange, bounds }) => {
      const zoom = map.getZoom();
      const box = map.getBounds();
      return (
        visibilityPreference &&
        zoom >= zoomRange.min &&
        zoom <= zoomRange.max &&
        bounds!.xMax >= box.getWest() &&
        bounds!.xMin <= box.getEast() &&
        bounds!.yMax >= box.getSouth() &&
        bounds!.yMin <= box.getNorth()
      );
    }),
  );
});

describe(`the filter of ${REFERENCES} references`, () => {
  bench(
    'attr',
    redraw((reference) => reference.attr('filter')),
  );
  bench(
    'the field itself',
    redraw((reference) => reference.filter),
  );
});

describe(`the resource of ${REFERENCES} references`, () => {
  bench(
    'getResource',
    redraw((reference) => reference.getResource()),
  );
  // Goes through the list from its front: the first reference finds its resource after one
  // comparison, the last after 50.
  bench(
    'a search among the resources',
    redraw(({ resourceName, connectionId }) =>
      resources.find(
        (resource) => resource.resourceName === resourceName && resource.connectionId === connectionId,
      ),
    ),
  );
});
