/*
 * Checks where templates are looked for after a map composition has loaded, and how drawn cards
 * fold. The tests raise the events themselves, through a bare loader and a bare render event, and
 * then read the results from the transformers and from the page. The loader must be in the
 * registry before the set-up, which otherwise logs an error and stops.
 */
import { beforeEach, expect, test } from 'vitest';
import { SurfaceTransformer } from '../../cards/transformer/first-transformer.ts';
import '../../panels/names.ts';
import '../../cards/names.ts';
import '../../surfaces/names.ts';
import { SurfaceTransformerV2 } from '../../cards/transformer/record-transformer.ts';
import { StencilClassWidget } from '../../cards/widgets/stencil-widget.ts';
import type { IWidget } from '../../cards/widgets/widget.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import type { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { getXmlDom } from '../../foundation/util/xml.ts';
import { buildApplicationContext, publishApplication } from '../../state/application-context.ts';
import { SurfaceContainerFactory } from '../../surfaces/container-factory.ts';
import { setupCssToggler, setupSurfaceTransformers } from './surfaces.ts';

let registry: ObjectRegistry;

beforeEach(() => {
  registry = publishApplication(buildApplicationContext({} as any), '');
});

test('templates look in the configured places first, then in those of the app, after every load', () => {
  const loader = { mapCompositionLoaded: new QelEvent<boolean>() };
  registry.addObject('mapViewComponent', loader as any);
  registry.addObject('KNOWNFOLDERLOCATIONS', { USER: 'Acct.ida' });
  registry.addObject('transformerPaths', ['own.xml']);

  setupSurfaceTransformers(registry);
  // The surfaces are offered at once, without waiting for a load. Their holder is shared, so other
  // types may be there as well.
  expect(Object.keys(SurfaceContainerFactory.surfaceContainers)).toEqual(
    expect.arrayContaining(['fullscreenpanel', 'workflowpanel', 'modal']),
  );
  const settings = '<AppSettings><A><SurfaceTransformer>$(USER)/a.xml</SurfaceTransformer></A></AppSettings>';
  // The settings arrive after the set-up, and still count, because the callback asks the registry
  // anew at each load.
  registry.addObject('appSettings', getXmlDom(settings).documentElement);
  // A failed load leaves the locations as they were, here empty.
  loader.mapCompositionLoaded._notify(false);
  expect(SurfaceTransformerV2.getTransformerLocations()).toEqual([]);
  loader.mapCompositionLoaded._notify(true);
  const expected = ['Acct.ida/a.xml', 'own.xml'];
  expect(SurfaceTransformerV2.getTransformerLocations()).toEqual(expected);
  // The older transformer gets one joined list and the newer one two lists, yet both must end with
  // the same order.
  expect(SurfaceTransformer.getTransformerLocations()).toEqual(expected);
});

test('each rendering of a card can be folded', () => {
  setupCssToggler();
  const rendered = new QelEvent<IWidget>();
  // The toggles were asked for before this event was there, and must be called through it all the
  // same.
  StencilClassWidget.Events.renderComplete.init(rendered);
  // Each round puts new elements into the page. The set of those that have a toggle does not know
  // them, so they get listeners of their own.
  for (let rendering = 0; rendering < 2; rendering++) {
    document.body.innerHTML = `<div class="card_list-block toggle-display">
      <b class="card_list-title">Taxes</b></div><div id="panel-details"><i class="js-toggle-details"></i></div>`;
    rendered._notify({ htmlDom: document.body } as IWidget);
    const collapsed = () => document.querySelectorAll('.is-collapsed').length;
    document.querySelector('b')!.click();
    document.querySelector('i')!.click();
    // One is the card around the title, the other the details panel.
    expect(collapsed()).toBe(2);
    // Enter on the title is passed on as a click and opens the card again, so the panel alone
    // stays folded: 2 becomes 1.
    document.querySelector('b')!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }));
    expect(collapsed()).toBe(1);
  }
  // A widget without a drawn element is passed over; searching it for titles would throw.
  rendered._notify({ htmlDom: null } as any);
});
