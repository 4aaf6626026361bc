import { toElements } from '../../cards/templates/markup.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { debug } from '../../foundation/util/log.ts';
import { Dialog } from '../../platform/widgets/dialog.ts';
import type { SurfaceContainer, SurfaceContainerParameters } from '../container.ts';
import { addContextHelp, type ClassicParameters, type Contents, fill, runFrame } from './chrome.ts';
import { type Position, placeAt } from './position.ts';

/** The options of the window itself, as configurations write them. */
interface WindowOptions extends Partial<SurfaceContainerParameters> {
  width?: number | string;
  height?: number | string;
  minWidth?: number | string;
  minHeight?: number | string;
  dialogClass?: string;
  position?: Position;
  autoOpen?: boolean;
  modal?: boolean;
}

interface DialogParameters extends ClassicParameters {
  MaxWidth: number;
  MaxHeight: number;
  /** Whether a later container finds the window where it was. */
  retainPosition: boolean;
  /** Id of the window's content, by which a later container finds a window that was not removed. */
  containerId?: string;
  options?: WindowOptions;
}

const DEFAULTS = {
  id: '',
  title: '',
  MaxWidth: 500,
  MaxHeight: 600,
  removeOnClose: true,
  retainPosition: false,
};

/** A window, which several containers may use one after the other. */
interface Frame {
  dialog: Dialog;
  owner: ClassicUIDialog;
  /** Closings that the owner has asked for, and whose end is still to be heard. */
  ownClosings: number;
}

const frames = new WeakMap<Element, Frame>();

/** Less than this is a phone, where a window lies at the bottom in full width. */
const WIDE = 600;

/** Shows content in a window of its own. */
export class ClassicUIDialog implements SurfaceContainer {
  /** Heard once for each removal, whoever closed the window. */
  readonly onDisposeListener = new QelEvent<void>();
  private readonly params: DialogParameters;
  private readonly element: HTMLElement;
  private readonly frame: Frame;
  private isRemoved = false;

  constructor(params: ClassicParameters) {
    debug('Dialog: Constructing "dialog" surface container.');
    this.params = { ...DEFAULTS, ...(params as DialogParameters) };
    const { containerId, retainPosition, title } = this.params;
    const options: WindowOptions = { title, width: 500, minHeight: 300, ...this.params.options };
    const found = containerId ? document.getElementById(containerId) : null;
    if (found && retainPosition) delete options.position;
    this.params.options = options;
    this.element = found ?? document.createElement('div');
    this.element.id ||= containerId || `Dialog_${getGuid()}`;
    this.frame = this.takeFrame(options);
  }

  private takeFrame(options: WindowOptions): Frame {
    const known = frames.get(this.element);
    if (known) {
      // What it showed goes away under the hands of its owner.
      known.owner.dispose();
      known.owner = this;
      known.dialog.setTitle(String(options.title ?? ''));
      known.dialog.resize(sizesOf(options));
      return known;
    }
    const dialog = new Dialog({
      ...sizesOf(options),
      title: options.title,
      content: this.element,
      className: `classic-dialog ${options.dialogClass ?? ''}`,
      isModal: options.modal === true,
      isOpen: false,
      staysOnClose: true,
      onClose: () => {
        if (frame.ownClosings > 0) frame.ownClosings -= 1;
        else frame.owner.remove();
      },
    });
    const frame: Frame = { dialog, owner: this, ownClosings: 0 };
    frames.set(this.element, frame);
    if (options.autoOpen !== false) this.open(frame);
    return frame;
  }

  private open({ dialog }: Frame): void {
    const { MaxWidth, MaxHeight, options } = this.params;
    const maxHeight = Math.max(1, Math.min(MaxHeight, innerHeight - 100));
    dialog.content.style.maxHeight = `${maxHeight}px`;
    if (innerWidth >= WIDE) dialog.resize({ maxWidth: Math.max(1, Math.min(MaxWidth, innerWidth - 10)) });
    dialog.open();
    if (options?.position) placeAt(dialog, options.position);
  }

  render(contents: Contents, callback?: () => void): void {
    runFrame('dialogclassicuitemplate', this.params, (markup) => {
      if (markup !== null) this.draw(markup, contents);
      callSafely(callback);
    });
  }

  private draw(markup: string, contents: Contents): void {
    const { id, contextHelp } = this.params;
    this.isRemoved = false;
    const wrapper = document.createElement('div');
    wrapper.style.height = '100%';
    wrapper.append(toElements(markup));
    this.element.replaceChildren(wrapper);
    const named = id ? document.getElementById(id) : null;
    const place = named ?? wrapper.querySelector('#dialog-surface-content');
    if (place) fill(place, contents);
    addContextHelp(contextHelp, this.element, this.frame.dialog.element.querySelector('.dialog-head'));
  }

  show(callback?: () => void): void {
    this.open(this.frame);
    callSafely(callback);
  }

  hide(callback?: () => void): void {
    this.remove(callback);
  }

  remove(callback?: () => void): void {
    const { dialog, owner } = this.frame;
    if (owner === this && !this.isRemoved) {
      if (dialog.isOpen) this.frame.ownClosings += 1;
      dialog.close();
      if (this.params.removeOnClose) dialog.element.remove();
      this.element.replaceChildren();
    }
    callSafely(callback);
    this.dispose();
  }

  private dispose(): void {
    if (this.isRemoved) return;
    this.isRemoved = true;
    this.onDisposeListener._notify();
  }

  getContainerId(): string | null {
    return this.element.id || null;
  }
}

function sizesOf({ width, height, minWidth, minHeight }: WindowOptions) {
  return { width, height, minWidth, minHeight };
}
