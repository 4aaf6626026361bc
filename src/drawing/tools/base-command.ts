import { QelEvent } from '../../foundation/events/event.ts';

/**
 * Base of the map tools that stay active until they are finished or cancelled. A tool replaces `activate`,
 * `deactivate` or `cancel` and keeps `_active` itself.
 */
export class BaseCommand {
  _active = false;
  _enabled = true;
  _name: string | undefined;
  readonly enabled = new QelEvent();
  readonly disabled = new QelEvent();
  /** Raised before the tool starts. Whoever listens starts it: the controller, once its group is free. */
  readonly activating = new QelEvent();
  readonly activated = new QelEvent();
  readonly deactivated = new QelEvent();

  constructor(name?: string) {
    this._name = name;
  }

  setName(name: string): void {
    this._name = name;
  }

  getName(): string | undefined {
    return this._name;
  }

  isActive(): boolean {
    return this._active;
  }

  disable(): void {
    this._enabled = false;
    this.disabled._notify(this);
  }

  enable(): void {
    this._enabled = true;
    this.enabled._notify(this);
  }

  /** Starts the tool, or cancels it when it is active. */
  execute(...params: unknown[]): void {
    if (!this._enabled) return;
    if (this._active) this.cancel();
    else if (this.activating.hasListener()) this.activating._notify({ sender: this, params });
    else this.activate(params);
  }

  cancel(callback?: (wasActive: boolean) => void): void {
    if (this._active) this.deactivate(callback);
    else callback?.(false);
  }

  activate(_params?: unknown[]): void {
    this.activated._notify(this);
  }

  deactivate(callback?: (wasActive: boolean) => void): void {
    callback?.(true);
    this.deactivated._notify(this);
  }
}
