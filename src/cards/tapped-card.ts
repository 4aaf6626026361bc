import { ApplicationObjectNames, type ObjectRegistry } from '../foundation/registries/application-objects.ts';
import { dispatch, StoreManager } from '../foundation/store/store-manager.ts';
import { error } from '../foundation/util/log.ts';
import { autoPanning } from '../map/facade/device-position.ts';
import {
  hiliteFeature,
  isRecordLayer,
  mark,
  removeHiliteFeature,
  setupHiliteLayers,
  shownRecordSet,
} from '../map/selection/highlight.ts';
import { close, show } from '../state/branches/detail-panel.ts';
import { whenOtherWorkBegins } from '../state/other-work.ts';

/** Has the detail panel and the highlight follow the taps. */
export function setupHilite(applicationObjects: ObjectRegistry): void {
  const selector = applicationObjects.getObjectByName(ApplicationObjectNames.SMARTSELECTOR);
  if (!selector) {
    error('Hilitelayer is not ready.');
    return;
  }
  setupHiliteLayers(applicationObjects);

  let isTapAnswered = false;
  const answerTap = (change: () => void) => {
    isTapAnswered = true;
    change();
    isTapAnswered = false;
  };
  // Whatever else becomes of the panel, a late answer to the tap must not replace it.
  StoreManager.subscribe('QEL.OVV.DetailPanel', () => {
    if (!isTapAnswered) selector.forget();
  });
  whenOtherWorkBegins(() => selector.dismiss());

  selector.addCallback('rlsOutlined', (recordSet) => mark(recordSet, isRecordLayer));
  selector.addCallback('rlsWithdrawn', () => mark(shownRecordSet(), isRecordLayer));
  selector.addCallback('rlsSearching', () => answerTap(deselectFeature));
  selector.addCallback('rlsFound', (recordSet) =>
    answerTap(() => {
      // The on-screen keyboard goes with the cursor. Who has tapped with the keyboard stays on the map.
      document.querySelector<HTMLElement>(':focus:not(.wrapper-map)')?.blur();
      autoPanning.deactivate();
      dispatch(close());
      dispatch(show(recordSet));
      hiliteFeature(recordSet);
    }),
  );
}

/** Closes the detail panel and clears every highlight. */
export function deselectFeature(): void {
  dispatch(close());
  removeHiliteFeature();
}
