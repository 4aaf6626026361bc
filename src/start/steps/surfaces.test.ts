import { beforeEach, expect, test, vi } from 'vitest';
import { QelEvent, StaticEvent } from '../../foundation/events/event.ts';
import { publish } from '../../foundation/names/names.ts';
import type { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { getXmlDom } from '../../foundation/util/xml.ts';
import { buildApplicationContext, publishApplication } from '../../state/application-context.ts';
import { setupCssToggler, setupSurfaceTransformers } from './surfaces.ts';

let registry: ObjectRegistry;

beforeEach(() => {
  registry = publishApplication(buildApplicationContext({} as any), '');
});

test('templates look in the configured places first, then in those of the app, after every load', () => {
  const loader = { mapCompositionLoaded: new QelEvent<boolean>() };
  const [locations, init] = [vi.fn(), vi.fn()];
  publish('Qel.Util.SurfaceTransformer', { setTransformerLocations: locations, setApplicationName: vi.fn() });
  publish('Qel.Util.SurfaceTransformerV2', { init });
  const surfaceContainers = {};
  publish('Qel.Toolkit.UI.Surfaces.SurfaceContainerFactory', { surfaceContainers });
  publish('Qel.Toolkit.UI.Surfaces.Modal', class Modal {});
  registry.addObject('mapViewComponent', loader as any);
  registry.addObject('KNOWNFOLDERLOCATIONS', { USER: 'Acct.ida' });
  registry.addObject('transformerPaths', ['own.xml']);

  setupSurfaceTransformers(registry);
  expect(Object.keys(surfaceContainers)).toEqual(['modal']);
  const settings = '<AppSettings><A><SurfaceTransformer>$(USER)/a.xml</SurfaceTransformer></A></AppSettings>';
  registry.addObject('appSettings', getXmlDom(settings).documentElement);
  loader.mapCompositionLoaded._notify(false);
  expect(init).not.toHaveBeenCalled();
  loader.mapCompositionLoaded._notify(true);
  expect(locations).toHaveBeenCalledWith(['Acct.ida/a.xml', 'own.xml']);
  expect(init.mock.calls[0].slice(1, 3)).toEqual([['Acct.ida/a.xml'], ['own.xml']]);
});

test('each rendering of a card can be folded', () => {
  const renderComplete = new StaticEvent();
  publish('Qel.Toolkit.UI.Widgets.StencilClassWidget', { Events: { renderComplete } });
  setupCssToggler();
  const rendered = new QelEvent();
  renderComplete.init(rendered);
  for (let rendering = 0; rendering < 2; rendering++) {
    document.body.innerHTML = `<div class="card_list-block toggle-display">
      <b class="card_list-title">Taxes</b></div><div id="panel-details"><i class="js-toggle-details"></i></div>`;
    rendered._notify({ htmlDom: document.body });
    const collapsed = () => document.querySelectorAll('.is-collapsed').length;
    document.querySelector('b')!.click();
    document.querySelector('i')!.click();
    expect(collapsed()).toBe(2);
    document.querySelector('b')!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }));
    expect(collapsed()).toBe(1);
  }
  rendered._notify({ htmlDom: null });
});
