import { publishAll } from '../../foundation/names/names.ts';
import { addCallback, notify, removeCallback } from './callbacks.ts';
import { autoPanning, showCurrentIndicator } from './device-position.ts';
import { getMapType, MapType, setMapType } from './map-type.ts';
import { latLngToPixel, mouseEventToPosition, PixelReference, pixelToLatLng } from './pixels.ts';
import { scaleToZoomLevel, zoomLevelToScale } from './scale.ts';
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

publishAll('Qel.Map', {
  MapType,
  PixelReference,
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
  pixelToLatLng,
  latLngToPixel,
  mouseEventToPosition,
  addCallback,
  removeCallback,
  notify,
  showCurrentIndicator,
  autoPanning,
});
publishAll('Qel.Util', { zoomLevelToScale, scaleToZoomLevel });
publishAll('Qel.Core.WktTools', { toShape });
