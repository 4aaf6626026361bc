import type { ComponentChildren, CSSProperties } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { connected } from '../foundation/store/connected.tsx';
import { panelOnTop } from '../panels/on-top.ts';
import { takeBackButton } from '../platform/shell/back-button.ts';
import { keepWayBack } from '../platform/widgets/focus-return.ts';

interface RegionProps {
  class: string;
  style?: CSSProperties;
  children?: ComponentChildren;
  /** Another value with each opening; one that goes with the region needs none. */
  opened?: unknown;
  /** For the phone's back button, where the region is only there while it is open. */
  onClose?(): void;
}

/**
 * A part of the main screen that opens and closes. What is opened while the step of a workflow is on show stands beside it or, where
 * there is no room, before it. What was open already waits behind the step.
 */
export const Region = connected<RegionProps>(
  ({ class: classes, opened, onClose, onTop, ...region }: RegionProps & { onTop: unknown }) => {
    const opening = useRef({ opened, onTop });
    if (opening.current.opened !== opened) opening.current = { opened, onTop };
    const isOver = onTop !== null && opening.current.onTop === onTop;
    const element = useRef<HTMLDivElement>(null);
    useLayoutEffect(() => onClose && takeBackButton(element.current!, onClose), [onClose]);
    useLayoutEffect(() => (onClose ? keepWayBack(element.current!) : undefined), []);
    return <div ref={element} class={isOver ? `${classes} is-over-step` : classes} {...region} />;
  },
  () => ({ onTop: panelOnTop() }),
);
