import type { CommandParameters } from '../../commands/base/parameters.ts';
import { ModalMap } from '../../map/small-map/modal-map.ts';
import type { RecordSet } from '../../records/record-set.ts';
import type { CommandContext } from '../../state/application-context.ts';
import { describeLayers } from './layer-descriptions.ts';

/** What small maps of records do unless configuration says otherwise. */
export const MAP_DEFAULTS = {
  PushpinIsDraggable: false,
  SurfaceId: '',
  Layer: null,
  ScrollWheelZoom: 'false',
  MinZoom: '1',
  MaxZoom: '21',
};

/** A map of records with the layers that the user sees on the large one. */
export class MapCard {
  private readonly params: CommandParameters;
  private recordSet: RecordSet | undefined;
  private map: ModalMap | undefined;

  constructor(
    params: CommandParameters | null | undefined,
    private readonly context: CommandContext,
  ) {
    this.params = { ...MAP_DEFAULTS, ...params };
  }

  render(recordSet?: RecordSet | null): void {
    this.recordSet = recordSet ?? this.recordSet;
    this.dispose();
    const binding = { ...this.params, Layer: describeLayers(this.context) };
    this.map = new ModalMap(binding, this.recordSet, this.context);
    this.map.render(this.recordSet);
  }

  dispose(): void {
    this.map?.dispose();
    this.map = undefined;
  }
}
