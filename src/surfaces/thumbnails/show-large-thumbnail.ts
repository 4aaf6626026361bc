/*
 * Shows a record's map in a modal dialog built from a template that is registered when the module
 * loads. Each run of exec takes down the former map and its hold on the keyboard, empties the
 * container, renders the template, and only then creates a MapCard, because the card draws into an
 * element of that markup. The close icon, the Escape key and the back button all end in dispose,
 * which undoes the same things.
 */
import './large-thumbnail.css';
import { compileTemplate, precompiledTemplates } from '../../cards/templates/engine.ts';
import { toElements } from '../../cards/templates/markup.ts';
import { Templates } from '../../cards/templates/templates.ts';
import { AbstractCommand } from '../../commands/base/abstract-command.ts';
import type { CommandParameters } from '../../commands/base/parameters.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { error } from '../../foundation/util/log.ts';
import { getName } from '../../foundation/util/map-element.ts';
import { takeBackButton } from '../../platform/shell/back-button.ts';
import { rememberOpener } from '../../platform/widgets/focus-return.ts';
import { holdFocus } from '../../platform/widgets/held-focus.ts';
import { RecordSet } from '../../records/record-set.ts';
import type { CommandContext } from '../../state/application-context.ts';
import { MapCard } from './map-card.ts';

// The map element and the close icon take their ids from surfaceId, and exec finds the icon again
// by that id plus _CloseIcon.
precompiledTemplates.set(
  'largethumbnailmapview',
  compileTemplate(`
<section class="large-thumbnail" role="dialog" aria-modal="true" tabindex="-1" aria-label="{{title}}">
  <header class="card-head">
    <h2>{{title}}</h2>
    <button type="button" class="icon-button" id="{{surfaceId}}_CloseIcon" aria-label="Close"><i class="fa fa-times" aria-hidden="true"></i></button>
  </header>
  <div id="{{surfaceId}}" class="large-thumbnail-map"></div>
</section>`),
);

/** Opens a dialog with a large map of a record. */
export class ShowLargeThumbnail extends AbstractCommand {
  readonly disposedHandler = new QelEvent<void>();
  private readonly mapName: string;
  private recordSet: RecordSet | undefined;
  private card: MapCard | undefined;
  /**
   * Does nothing until enter replaces it, so exec and dispose can call it without asking whether a
   * view is open.
   */
  private leave = () => {};

  constructor(params?: CommandParameters | null, context?: CommandContext | null, label?: string) {
    super(params, context, label);
    this.mapName = getName(this.context.map);
  }

  protected override getDefaultParameters(): CommandParameters {
    return {
      SurfaceId: 'largeThumbnailMapView',
      ScrollWheelZoom: 'true',
      MinZoom: '1',
      MaxZoom: '21',
      TemplateName: 'largethumbnailmapview',
      Title: 'Map View',
      ContainerId: 'largeThumbnailContainer',
    };
  }

  override exec(recordSet?: unknown): void {
    // Anything that is not a RecordSet leaves the former records in place, so a run without an
    // argument shows them again.
    if (recordSet instanceof RecordSet) this.recordSet = recordSet;
    const { TemplateName, SurfaceId: surfaceId, Title: title } = this.params;
    // The former map and its focus hold end before the container is emptied, while their elements
    // are still in the page.
    this.card?.dispose();
    this.leave();
    const container = this.findContainer();
    container.replaceChildren();
    Templates.runTemplate(TemplateName, null, { surfaceId, title }, this.mapName, (markup) => {
      // Empty markup ends here, with the container already cleared and neither focus nor back
      // button taken.
      if (!markup) {
        error(`Thumbnail Template [${TemplateName}] is empty.`);
        return;
      }
      container.append(toElements(markup));
      const close = document.getElementById(`${surfaceId}_CloseIcon`);
      close?.addEventListener('pointerenter', () => close.classList.add('ui-state-hover'));
      close?.addEventListener('pointerleave', () => close.classList.remove('ui-state-hover'));
      close?.addEventListener('click', () => this.dispose());
      // A custom template may lack an element with the dialog role; then the container itself
      // takes the focus.
      this.enter(container.querySelector<HTMLElement>('[role="dialog"]') ?? container);
      this.card = new MapCard(this.params, this.context);
      this.card.render(this.recordSet);
    });
  }

  /** The view lies over everything, and takes the keyboard and the phone's back button. */
  private enter(view: HTMLElement): void {
    // The opener is remembered before view.focus moves the focus away from it.
    const returnFocus = rememberOpener(view);
    const ends = [takeBackButton(view, () => this.dispose()), holdFocus(view)];
    view.addEventListener('keydown', ({ key }) => key === 'Escape' && this.dispose());
    view.focus({ preventScroll: true });
    this.leave = () => {
      // Resetting itself first makes a second call do nothing, even one that comes while the ends
      // are running.
      this.leave = () => {};
      for (const end of ends) end();
      returnFocus();
    };
  }

  private findContainer(): HTMLElement {
    // The container outlives the dialog, as dispose only empties it, so later runs find it by its
    // id instead of adding another.
    const { ContainerId } = this.params;
    const known = document.getElementById(ContainerId);
    if (known) return known;
    const container = document.createElement('div');
    container.id = ContainerId;
    document.body.prepend(container);
    return container;
  }

  dispose(): void {
    // Listeners hear of the end once: they are cleared right after the notice, and a second
    // dispose finds none.
    this.disposedHandler._notify();
    this.disposedHandler.clear();
    this.leave();
    this.card?.dispose();
    this.card = undefined;
    document.getElementById(this.params.ContainerId)?.replaceChildren();
  }
}
