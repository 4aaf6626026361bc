import { Component, type VNode } from 'preact';
import type { PanelKind } from '../state/kinds.ts';
import type { OnClose, SurfacePanel } from '../state/types.ts';

/** The kind's branch of the store, its operations, and what the host gives. */
export interface PanelsProps {
  /** Drawn in every panel, with the fields of its record. */
  children?: VNode<any>;
  isOpen?: boolean;
  /** Whether the screen is a phone's. */
  isSmall?: boolean;
  onCloseCallback?: OnClose;
  [listOrOperation: string]: any;
}

/**
 * All panels of one kind. It hands each of them the same function for closing, or a change in one would draw them all.
 */
export abstract class Panels<Properties extends PanelsProps = PanelsProps> extends Component<Properties> {
  protected abstract readonly kind: PanelKind;

  protected get panels(): SurfacePanel[] {
    return this.props[this.kind.list] ?? [];
  }

  protected callbackOf(_panel: SurfacePanel): OnClose | undefined {
    return this.props.onCloseCallback;
  }

  /** For the way out that each panel has. */
  protected readonly close = (panel: SurfacePanel): void => {
    // What is closed may bring up another panel, with a callback of its own.
    const callback = this.callbackOf(panel);
    this.props[`${panel.removeOnClose ? 'remove' : 'close'}${this.kind.name}`](panel.id);
    if (typeof callback === 'function') callback();
  };
}

/** What a panel is known by among its siblings: ids may occur twice. */
export const keyOf = (panel: SurfacePanel, index: number): string => panel.panelKey ?? `${panel.id} ${index}`;
