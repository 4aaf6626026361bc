/**
 * Slips that the compiler finds. It also objects when one of these lines is no longer an error, so that misspelt names go
 * on being found. Nothing runs this file.
 */
import { Qel } from '../src/foundation/names/names.ts';
import { connected } from '../src/foundation/store/connected.tsx';
import { StoreManager } from '../src/foundation/store/store-manager.ts';
import { addCallback } from '../src/map/facade/callbacks.ts';
import type { WmsLayer } from '../src/map/layers/wms-layer.ts';
import type { QelMap } from '../src/map/object/types.ts';
import { keywordQuery } from '../src/search/commands/keyword-query.ts';

// @ts-expect-error
StoreManager.get('QEL.OVV.DetialPanel');
// @ts-expect-error
StoreManager.subscribe('QEL.OVV.DetailPanel.recodSet', () => {});
// @ts-expect-error
StoreManager.get('QEL.OVV.VantuConfig.menusToLaod');
// @ts-expect-error
connected(() => null, 'QEL.GC.Modl');
// @ts-expect-error
Qel.ComandContext;
// @ts-expect-error
Qel.Util.getJsn;

declare const map: QelMap;
declare const layer: WmsLayer;
// @ts-expect-error
addCallback(map, 'viewchangeended', () => {});
// @ts-expect-error
map.EM?.addCallback('onmouseclik', () => {});
// @ts-expect-error
layer.addCallback('onDisplayCompleted', () => {});
// @ts-expect-error
layer.getResourceReferences()[0].addCallback('onPropertyChanged', () => {});
// @ts-expect-error
keywordQuery.addCallback('locateComplete', () => {});
