/*
 * Passes the position classes and `snapToFeature` to `publishAll` under the name `Qel.Toolkit`.
 * The call runs on import, so importing the module for its side effect is enough.
 */
import { publishAll } from '../foundation/names/names.ts';
import { GeoLocationManager } from './location-manager.ts';
import { GeoLocationFactory, GeoLocationObserver } from './location-observer.ts';
import { snapToFeature } from './snap.ts';
import { GeoPoint, GeoTrail } from './trail.ts';
import { GeoLocationRecorder } from './trail-recorder.ts';
import { GeoLocationSimulator } from './trail-simulator.ts';

publishAll('Qel.Toolkit', {
  GeoLocationManager,
  GeoLocationFactory,
  GeoLocationObserver,
  GeoLocationRecorder,
  GeoLocationSimulator,
  GeoTrail,
  GeoPoint,
  SnapToFeature: snapToFeature,
});
