import { AbstractCommand } from '../../commands/base/abstract-command.ts';
import type { CommandParameters } from '../../commands/base/parameters.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { ModalMap } from '../../map/small-map/modal-map.ts';
import { RecordSet } from '../../records/record-set.ts';
import type { CommandContext } from '../../state/application-context.ts';
import { describeLayers } from './layer-descriptions.ts';
import { MAP_DEFAULTS } from './map-card.ts';

/** Draws a small map of a record into the element that its parameters name. There is one such command at a time. */
export class ThumbnailMapView extends AbstractCommand {
  private static current: ThumbnailMapView | undefined;
  /** Ends the maps that the command has made. */
  readonly disposedHandler = new QelEvent<void>();
  private recordSet: RecordSet | undefined;

  constructor(params?: CommandParameters | null, context?: CommandContext | null, label?: string) {
    super(params, context, label);
    ThumbnailMapView.current?.dispose();
    ThumbnailMapView.current = this;
  }

  protected override getDefaultParameters(): CommandParameters {
    return { ...MAP_DEFAULTS };
  }

  override exec(recordSet?: unknown): void {
    if (recordSet instanceof RecordSet) this.recordSet = recordSet;
    const binding = { ...this.params, Layer: describeLayers(this.context) };
    const map = new ModalMap(binding, this.recordSet, this.context);
    this.disposedHandler.addCallback(() => map.dispose());
    map.render(this.recordSet);
  }

  dispose(): void {
    this.disposedHandler._notify();
    this.disposedHandler.clear();
  }
}
