import { SurfaceTransformerV2 } from '../../cards/transformer/record-transformer.ts';
import { clone } from '../../foundation/util/copies.ts';
import type { RecordSet } from '../../records/record-set.ts';
import { Resource } from '../../resources/resource.ts';
import type { CommandContext } from '../../state/application-context.ts';
import type { Table } from '../process/process-file.ts';
import { isTest } from '../state/test-store.ts';
import { Base } from './task.ts';

/** Shows the step's record as the card of its surface, and waits for the user. */
export class ShowInSurfaceCommand extends Base {
  private isRendering = false;
  private waiting: (() => void) | null = null;

  constructor(params?: Table | null, context?: CommandContext | null, label?: string) {
    super(clone(params ?? {}), context, label);
  }

  isEnabled(): boolean {
    const { ConnectionId, SurfaceName, ResourceName } = this._params;
    return Boolean(ConnectionId && SurfaceName && ResourceName);
  }

  override _execute(recordSet?: RecordSet): void {
    this.isRendering = !isTest();
    this.waiting = null;
    const element = document.createElement('div');
    this.createSurface(this._params, recordSet, undefined, this.context, this.label, () => {
      this.render(element);
      this.draw(element, recordSet, () => {
        this.isRendering = false;
        this.waiting?.();
      });
    });
  }

  /** The card; where there is none, the message that the record holds, or a word about it. */
  private draw(element: HTMLElement, recordSet: RecordSet | undefined, callback: () => void): void {
    const { ResourceName, ConnectionId, SurfaceName } = this._params;
    const resource = ResourceName ? Resource.getResource(ResourceName, ConnectionId) : null;
    const message = recordSet?.getByIndex(0)?.val('ERROR_MESSAGE');
    const showText = () => {
      element.className = 'step-error';
      element.setAttribute('role', 'alert');
      const title = document.createElement('h2');
      title.textContent = message || 'The card of this record can’t be shown.';
      element.replaceChildren(title);
      callback();
    };
    if (!resource || !recordSet) {
      showText();
      return;
    }
    SurfaceTransformerV2.transform(recordSet, resource, SurfaceName, this._params, (records, widget) => {
      if (!widget) {
        showText();
        return;
      }
      const drawn = widget.renderComplete.addCallback(() => {
        widget.renderComplete.removeCallback(drawn);
        callback();
      });
      widget.render(records ?? recordSet, element);
    });
  }

  end(ok?: () => void): void {
    if (!this.isRendering) ok?.();
    else this.waiting = ok ?? null;
  }

  dispose(ok: () => void): void {
    ok();
  }
}
