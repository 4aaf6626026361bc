/*
 * Draws the step's record set as a card, or shows a text where the record carries a message or no
 * card comes about. `_execute` opens the surface and `draw` fetches the widget, which may take a
 * while. If `end` comes during that time, it is parked in `waiting` and run by `finish`. The
 * widget belongs to this step until `end` or `dispose` closes it.
 */
import { SurfaceTransformerV2 } from '../../cards/transformer/record-transformer.ts';
import type { IWidget } from '../../cards/widgets/widget.ts';
import { clone } from '../../foundation/util/copies.ts';
import type { RecordSet } from '../../records/record-set.ts';
import { Resource } from '../../resources/resource.ts';
import type { CommandContext } from '../../state/application-context.ts';
import type { Table } from '../process/process-file.ts';
import { isTest } from '../state/test-store.ts';
import { Base } from './task.ts';

/** A text in place of the card. */
function textStep(message: string, hasAnswers: boolean): HTMLElement {
  const element = document.createElement('div');
  element.className = 'step-error';
  element.setAttribute('role', 'alert');
  const title = document.createElement('h2');
  title.textContent = message;
  element.append(title);
  if (hasAnswers) {
    const more = document.createElement('p');
    more.textContent = 'What you entered is kept.';
    element.append(more);
  }
  return element;
}

/** Shows the step's record as the card of its surface, and waits for the user. */
export class ShowInSurfaceCommand extends Base {
  private isRendering = false;
  private waiting: (() => void) | null = null;
  private widget: IWidget | null = null;

  constructor(params?: Table | null, context?: CommandContext | null, label?: string) {
    // The run writes worked-out values into `_params`, so it gets a copy and not the caller's
    // table.
    super(clone(params ?? {}), context, label);
  }

  isEnabled(): boolean {
    const { ConnectionId, SurfaceName, ResourceName } = this._params;
    return Boolean(ConnectionId && SurfaceName && ResourceName);
  }

  override _execute(recordSet?: RecordSet): void {
    // In a test `createSurface` returns without its callback, so nothing would reset the flag and
    // `end` would wait forever.
    this.isRendering = !isTest();
    this.waiting = null;
    this.createSurface(this._params, recordSet, undefined, this.context, this.label, () => {
      const element = document.createElement('div');
      element.className = 'step-card';
      // With a message this is called twice, right after the text is rendered and again when the
      // drawing ends. The guard lets only the first call run what is waiting.
      const finish = () => {
        if (!this.isRendering) return;
        this.isRendering = false;
        this.waiting?.();
      };
      const record = recordSet?.getByIndex(0);
      const message = record?.val('ERROR_MESSAGE');
      // A message doesn't wait for its card, whose files may never come.
      if (message) element.append(textStep(message, record!.val('HAS_ANSWERS') === true));
      this.render(element);
      if (message) finish();
      this.draw(element, recordSet, (isDrawn) => {
        // A message that is already on show stays when its card fails; only an otherwise empty
        // step gets this text.
        if (!isDrawn && !message) element.replaceChildren(textStep('This card can’t be shown.', false));
        finish();
      });
    });
  }

  private draw(
    element: HTMLElement,
    recordSet: RecordSet | undefined,
    callback: (isDrawn: boolean) => void,
  ): void {
    const { ResourceName, ConnectionId, SurfaceName } = this._params;
    const resource = ResourceName ? Resource.getResource(ResourceName, ConnectionId) : null;
    if (!resource || !recordSet) {
      callback(false);
      return;
    }
    SurfaceTransformerV2.transform(recordSet, resource, SurfaceName, this._params, (records, widget) => {
      // A card that serves all layers knows no message, whose place it would take.
      const isMessage = Boolean(recordSet.getByIndex(0)?.val('ERROR_MESSAGE'));
      if (!widget || (isMessage && widget.binding.isForAllLayers)) {
        callback(false);
        return;
      }
      this.widget = widget;
      const card = document.createElement('div');
      card.className = 'step-card';
      // The card is built apart and put in only when complete, so a message stays readable until
      // then. Registering comes before `widget.render`, or a card that completes at once would be
      // missed.
      const drawn = widget.renderComplete.addCallback(() => {
        widget.renderComplete.removeCallback(drawn);
        element.replaceChildren(card);
        callback(true);
      });
      widget.render(records ?? recordSet, card);
    });
  }

  end(ok?: () => void): void {
    const finish = () => {
      this.close();
      ok?.();
    };
    // Closing now would dispose of a widget that is still being drawn, or miss one that has yet to
    // arrive.
    if (this.isRendering) this.waiting = finish;
    else finish();
  }

  dispose(ok: () => void): void {
    this.close();
    ok();
  }

  private close(): void {
    this.widget?.dispose();
    // Forgetting the widget keeps a `dispose` after `end` from disposing of it twice.
    this.widget = null;
  }
}
