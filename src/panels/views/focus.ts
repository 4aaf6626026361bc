import { useLayoutEffect, useRef } from 'preact/hooks';

const isInside = (element: Element | null): boolean => element?.contains(document.activeElement) === true;

/**
 * Takes the keyboard into a panel that opens, and back to where it was when the panel goes. Never within the drawing:
 * a field that loses the focus may run commands.
 */
export function useFocus<Panel extends HTMLElement>(isHidden: boolean | undefined) {
  const panel = useRef<Panel>(null);
  useLayoutEffect(() => {
    const element = panel.current;
    if (isHidden || !element) return;
    const opener = document.activeElement as HTMLElement | null;
    queueMicrotask(() => {
      // Its owner may have chosen a field already.
      if (element.isConnected && !isInside(element)) element.focus({ preventScroll: true });
    });
    return () => {
      if (!isInside(element)) return;
      queueMicrotask(() => {
        const isLost = document.activeElement === document.body || isInside(element);
        if (isLost && opener?.isConnected) opener.focus({ preventScroll: true });
      });
    };
  }, [isHidden]);
  return panel;
}
