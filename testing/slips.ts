/**
 * Slips that the compiler finds. It also objects when one of these lines is no longer an error, so that misspelt names go
 * on being found. Nothing runs this file.
 */
import { Qel } from '../src/foundation/names/names.ts';
import { connected } from '../src/foundation/store/connected.tsx';
import { StoreManager } from '../src/foundation/store/store-manager.ts';

// @ts-expect-error
StoreManager.get('QEL.OVV.DetialPanel');
// @ts-expect-error
StoreManager.subscribe('QEL.OVV.DetailPanel.recodSet', () => {});
// @ts-expect-error
connected(() => null, 'QEL.GC.Modl');
// @ts-expect-error
Qel.ComandContext;
// @ts-expect-error
Qel.Util.getJsn;
