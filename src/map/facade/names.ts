/*
 * Publishes the map functions under `Qel.Map` and the WKT reader under `Qel.Core.WktTools`. It
 * exports nothing itself, so it is imported for this effect alone.
 */
import { publishAll } from '../../foundation/names/names.ts';
import { addCallback, notify, removeCallback } from './callbacks.ts';
import { autoPanning, showCurrentIndicator } from './device-position.ts';
import { getMapType, MapType, setMapType } from './map-type.ts';
import {
  enablePanning,
  enableZooming,
  getBounds,
  getCenter,
  getHeight,
  getMap,
  getWidth,
  panBy,
  setBounds,
  setView,
  vendorName,
} from './view.ts';
import { toShape } from './wkt-shape.ts';

// The shorthand keys are the published names, so renaming a function in its module changes what
// callers have to write.
publishAll('Qel.Map', {
  MapType,
  vendorName,
  getMap,
  setMapType,
  getMapType,
  getCenter,
  getWidth,
  getHeight,
  enableZooming,
  enablePanning,
  getBounds,
  setBounds,
  panBy,
  setView,
  addCallback,
  removeCallback,
  notify,
  showCurrentIndicator,
  autoPanning,
});
publishAll('Qel.Core.WktTools', { toShape });
