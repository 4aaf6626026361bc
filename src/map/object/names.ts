/*
 * Makes the public parts of the map object reachable under their dotted names, for code that looks
 * them up rather than imports them. MaxZIndex gets accessors, as a copied number would fall behind
 * the counter.
 */
import { namespace, publish, publishAll } from '../../foundation/names/names.ts';
import { IMapLayer } from './map-layer.ts';
import { init } from './map-object.ts';
import { LayersWaiting } from './overlay-element.ts';
import { _checkRenderOptions } from './render-options.ts';
import { ZIndexOffset, zOrder } from './z-order.ts';

publish('Qel.Map.init', init);
publishAll('Qel.Layer', {
  IMapLayer,
  LayersWaiting,
  ZIndexOffset,
  _checkRenderOptions,
});

// The counter is read and written under its name too.
Object.defineProperty(namespace('Qel.Layer'), 'MaxZIndex', {
  configurable: true,
  enumerable: true,
  get: () => zOrder.MaxZIndex,
  set: (value: number) => {
    zOrder.MaxZIndex = value;
  },
});
