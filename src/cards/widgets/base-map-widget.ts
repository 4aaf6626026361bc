/*
 * Opens a surface through the application's surface factory and draws a `ModalMap` into it.
 * `render` passes through two callbacks, first for the surface and then for the map, so `baseMap`
 * stays undefined until both have come. `dispose` takes it all down again and is also what the
 * surface gets as its `onRemove`.
 */
import { error } from '../../foundation/util/log.ts';
import { ModalMap, type ModalMapBinding, type SmallBaseMap } from '../../map/small-map/modal-map.ts';
import type { RecordSet } from '../../records/record-set.ts';
import type { CommandContext } from '../../state/application-context.ts';
import type { WidgetBinding } from './binding.ts';

/** Makes the surfaces of a page around the app. */
export interface SurfaceFactory {
  createSurface(
    params: { mapName: string; id: string; removeOnClose: boolean; onRemove(): void },
    callback: (surface?: HTMLElement | null) => void,
  ): void;
  showSurface(surface: { id: string }): void;
}

/** A map without records, in a surface of its own. */
export class VerdelWidget {
  readonly containerId: string;
  readonly surfaceID: string;
  baseMap: SmallBaseMap | undefined;
  private map: ModalMap | undefined;

  constructor(
    private readonly binding: WidgetBinding & ModalMapBinding,
    _template: unknown,
    private readonly recordSet: RecordSet,
    private readonly context: CommandContext,
  ) {
    this.containerId = String(binding.ContainerId || 'LocationWindowSurface');
    this.surfaceID = binding.SurfaceId || 'LocationWindow';
    binding.surfaceId = this.surfaceID;
    // `render` hands `dispose` over as a bare function, which would otherwise lose `this`.
    this.dispose = this.dispose.bind(this);
  }

  render(): void {
    const { containerId: id, surfaceID, context } = this;
    const factory = context.applicationObjects.getObjectByName('surfaces')?._default;
    if (!factory) {
      error('VerdelWidget.render: there is nothing that makes surfaces');
      return;
    }
    const params = { mapName: context.mapName, id, removeOnClose: true, onRemove: this.dispose };
    factory.createSurface(params, (surface) => {
      if (!surface) return;
      factory.showSurface({ id });
      // `showSurface` is given the id that the surface was created with, so the new id comes after
      // it. `dispose` looks for the element under `surfaceID` and would miss it without this step.
      surface.id = surfaceID;
      this.map = new ModalMap({ ...this.binding, SurfaceId: surfaceID }, this.recordSet, context);
      this.map.render(null, null, (baseMap) => {
        this.baseMap = baseMap;
      });
    });
  }

  /**
   * May run before there is a map, or twice: the optional calls then skip what is not there.
   */
  dispose(): void {
    this.baseMap = undefined;
    this.map?.dispose();
    this.map = undefined;
    document.getElementById(this.surfaceID)?.remove();
  }
}
