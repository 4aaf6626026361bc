import { StaticEvent } from '../../foundation/events/event.ts';
import { afterTap } from '../../platform/widgets/after-tap.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { StencilClassWidget } from './stencil-widget.ts';
import type { IWidget } from './widget.ts';

interface Item {
  widget: StencilClassWidget;
  place: HTMLElement;
  isDrawn: boolean;
}

/** Draws each record of a set with the same template, each by a widget of its own that looks after its record. */
export class StencilClassWidgetList extends StencilClassWidget {
  static override readonly Events = { renderComplete: new StaticEvent<IWidget>() };

  /** An item stays what it is as long as its record is in the list, with all that the user has done there. */
  declare private items: Map<DataRecord, Item> | undefined;
  /** The drawing of the list ends with that of its last item. */
  declare private isDrawing: boolean;

  /** The items stand for the list's commands and links. */
  override getSubWidgets(callback: (widgets: IWidget[]) => void): void {
    callback([...(this.items?.values() ?? [])].map(({ widget }) => widget));
  }

  /** The items hear them. */
  override watchRecords(): void {}

  /** The items calculate their own. */
  override applyCalculatedFields(_node: unknown, _recordSet?: RecordSet, done?: () => void): void {
    done?.();
  }

  override render(recordSet: RecordSet, element: HTMLElement, clear?: boolean): void {
    this.recordSet = recordSet ?? this.recordSet;
    this.renderInvoked = true;
    this.htmlDom = element;
    afterTap(() => this.drawItems(element, clear), element);
  }

  private drawItems(element: HTMLElement, clear?: boolean): void {
    if (this.isDisposed) return;
    const former = this.items;
    this.items = new Map(
      this.recordSet.toArray().map((record) => [record, former?.get(record) ?? this.makeItem(record)]),
    );
    const places = [...this.items.values()].map(({ place }) => place);
    const isSame =
      places.length === element.childElementCount &&
      places.every((place, i) => place === element.children[i]);
    if (!isSame) {
      if (clear) element.replaceChildren(...places);
      else {
        for (const [record, { place }] of former ?? []) if (!this.items.has(record)) place.remove();
        element.append(...places);
      }
    }
    this._setSubWidgets([...this.items.values()].map(({ widget }) => widget));
    this.isDrawing = true;
    this.endDrawing();
  }

  private endDrawing(): void {
    if (!this.isDrawing || [...(this.items?.values() ?? [])].some(({ isDrawn }) => !isDrawn)) return;
    this.isDrawing = false;
    this.renderComplete._notify(this);
  }

  private makeItem(record: DataRecord): Item {
    const { onLoad, onChange, Class, Resource, ...binding } = this.binding;
    const own = new RecordSet(this.recordSet.getKeyFields());
    own.setRecord(record, true);
    const place = document.createElement('div');
    const params = { ...this.params, resource: undefined, isLoaded: true };
    const widget = new StencilClassWidget(binding, this.template, own, this.context, params, (set, item) =>
      item.render(set, place, true),
    );
    widget.commandExecuted.addCallback((event) => this.commandExecuted._notify(event));
    const item: Item = { widget, place, isDrawn: false };
    widget.renderComplete.addCallback(() => {
      item.isDrawn = true;
      this.endDrawing();
    });
    return item;
  }
}
