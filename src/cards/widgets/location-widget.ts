import './small-widgets.css';
import { ModalMap } from '../../map/small-map/modal-map.ts';
import type { RecordSet } from '../../records/record-set.ts';
import { StencilClassWidget } from './stencil-widget.ts';

/** The record on a small map, as a part of its card. */
export class Location extends StencilClassWidget {
  declare private map: ModalMap | undefined;
  /** Where its records lie that the map shows. */
  declare private shown: string | undefined;

  override render(recordSet: RecordSet, element: HTMLElement): void {
    if (recordSet && recordSet !== this.recordSet) {
      this.recordSet = recordSet;
      this.watchRecords(recordSet);
    }
    const places = this.recordSet.toArray().map((record) => String(record.val('GEOMETRY') ?? ''));
    const shown = places.join(';');
    // The card around it is drawn anew with each change of its record.
    if (this.map && element === this.htmlDom && shown === this.shown) return;
    this.shown = shown;
    this.renderInvoked = true;
    this.htmlDom = element;
    if (this.surfaceID) this.binding.SurfaceID = this.surfaceID;
    this.map?.dispose();
    element.classList.add('card-map');
    this.map = new ModalMap(this.binding, this.recordSet, this.context);
    this.map.render(this.recordSet, element);
    this.renderComplete._notify(this);
  }

  override dispose(): void {
    this.map?.dispose();
    this.map = undefined;
    this.htmlDom?.replaceChildren();
    super.dispose();
  }
}
