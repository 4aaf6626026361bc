import { getClassFromString } from '../../foundation/names/names.ts';
import type { RecordSet } from '../../records/record-set.ts';
import type { Table } from '../process/process-file.ts';
import { isTest } from '../state/test-store.ts';
import { Base } from './task.ts';

/** What a class of the configuration shows in a step. */
interface Rendered {
  /** Fills the element, or gives another one to show. */
  render(element: HTMLElement): HTMLElement | undefined;
  /** Calls back with values for the fields of the step's record. */
  end(callback: (values?: Table) => void): void;
  dispose?(): void;
}

/** Shows what a class of the configuration draws, and takes the values that it gives back. */
export class RenderWrapper extends Base {
  private rendered: Rendered | null = null;
  private recordSet: RecordSet | undefined;

  isEnabled(): boolean {
    return Boolean(this._params.ConnectionId && this._params.RenderClass);
  }

  override _execute(recordSet?: RecordSet): void {
    this.recordSet = recordSet;
    this.createSurface(this._params, recordSet, undefined, this.context, this.label, () => {
      this._params.buttons = this.baseButtons;
      const Rendering = getClassFromString(String(this._params.RenderClass ?? ''));
      if (!Rendering) {
        this.fail('This step can’t be shown on this device.');
        return;
      }
      const rendered: Rendered = new Rendering(this._params, this.context);
      this.rendered = rendered;
      const element = document.createElement('div');
      this.render(rendered.render(element) ?? element);
    });
  }

  end(ok?: () => void): void {
    const { rendered, recordSet } = this;
    if (isTest()) {
      this.handOver(recordSet);
      ok?.();
      return;
    }
    rendered?.end((values) => {
      if (this.rendered !== rendered || !this.isCurrent) return;
      const record = recordSet?.getByIndex(0);
      for (const [name, value] of Object.entries(values ?? {})) record?.val(name, value);
      this.handOver(recordSet);
      ok?.();
    });
  }

  dispose(ok: () => void): void {
    this.rendered?.dispose?.();
    this.rendered = null;
    ok();
  }
}
