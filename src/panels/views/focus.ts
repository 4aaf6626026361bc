import { useLayoutEffect, useRef } from 'preact/hooks';
import { takeBackButton } from '../../platform/shell/back-button.ts';
import { keepWayBack } from '../../platform/widgets/focus-return.ts';
import { holdFocus } from '../../platform/widgets/held-focus.ts';

/**
 * Takes the keyboard into a panel that opens, and back to where it was when the panel goes. Never within the drawing:
 * a field that loses the focus may run commands. `goBack` is what the phone's back button does with the panel. One that covers all
 * others keeps the keyboard in it.
 */
export function useFocus<Panel extends HTMLElement>(
  isHidden: boolean | undefined,
  goBack?: (panel: Panel) => void,
  coversAll = false,
) {
  const panel = useRef<Panel>(null);
  useLayoutEffect(() => {
    const element = panel.current;
    if (isHidden || !element) return;
    const returnFocus = keepWayBack(element);
    const leaveBackButton = goBack && takeBackButton(element, () => goBack(element));
    const releaseFocus = coversAll && holdFocus(element);
    queueMicrotask(() => {
      // Its owner may have chosen a field already.
      if (element.isConnected && !element.contains(document.activeElement))
        element.focus({ preventScroll: true });
    });
    return () => {
      leaveBackButton?.();
      if (releaseFocus) releaseFocus();
      returnFocus();
    };
  }, [isHidden]);
  return panel;
}
