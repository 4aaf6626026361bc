import type { QelEvent } from '../foundation/events/event.ts';

/** A button of a container's command bar. Its owner finds it by its id, and attaches what a tap does. */
export interface SurfaceButton {
  /** Unique in the page: the button's element id, and also one of its classes. */
  id: string;
  location: 'left' | 'center' | 'right';
  /** The label. */
  Name?: string;
  /** Name in the icon font, without "fa-". */
  icon?: string;
  /** Whether the button stands in the second command bar, where the container has one. */
  footerTwo?: boolean;
}

/** What every kind of container reads; each kind reads more. */
export interface SurfaceContainerParameters {
  /** Which kind of container: "modal", "workflowpanel", "fullscreenpanel"; upper and lower case are the same. */
  surfaceContainerType?: string;
  /** The container's id, also in the page. Without one the container makes its own. */
  id?: string;
  title?: string;
  buttons?: SurfaceButton[];
  /** Whether the user's closing takes the container away for good; otherwise it hides, and can be shown again. */
  removeOnClose?: boolean;
  /** Whether the container that it takes the place of is there again when this one is closed. */
  leadsBack?: boolean;
  /** Called when the user has closed the container. */
  onCloseCallback?: (() => void) | null;
  /** Win over all other members of the same name. */
  options?: Partial<SurfaceContainerParameters>;
  [further: string]: unknown;
}

/**
 * Shows a finished element in a frame of its own. Callers render, show when that has called back, and later hide or
 * remove.
 */
export interface SurfaceContainer {
  /** Takes the element in, without showing it yet. */
  render(contents: HTMLElement, callback?: () => void): void;
  show(callback?: () => void): void;
  /** Keeps the contents for a later `show`. Most kinds call nothing back: don't wait for it. */
  hide(callback?: () => void): void;
  /** Takes the container and its contents away for good. */
  remove(callback?: () => void): void;
  /** Hides every container of this kind. */
  closeAll?(callback?: () => void): void;
  /** Heard once, when the contents are gone for good, whoever closed the container: dispose what was shown in it. */
  onDisposeListener?: QelEvent<void>;
  /** Heard when the container is hidden. */
  closed?: QelEvent<void>;
  /** Id of the element that holds the contents. */
  getContainerId?(): string | null;
}

export type SurfaceContainerClass = new (parameters: SurfaceContainerParameters) => SurfaceContainer;
