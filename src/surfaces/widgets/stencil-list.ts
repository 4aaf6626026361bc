import { StaticEvent } from '../../foundation/events/event.ts';
import { RecordSet } from '../../records/record-set.ts';
import { StencilClassWidget } from './stencil-widget.ts';
import type { IWidget } from './widget.ts';

/** Draws each record of a set with the same template, each by a widget of its own that looks after its record. */
export class StencilClassWidgetList extends StencilClassWidget {
  static override readonly Events = { renderComplete: new StaticEvent<IWidget>() };

  /** The items stand for the list's commands and links. */
  override getSubWidgets(callback: (widgets: IWidget[]) => void): void {
    callback([]);
  }

  override render(recordSet: RecordSet, element: HTMLElement, clear?: boolean): void {
    this.recordSet = recordSet ?? this.recordSet;
    this.renderInvoked = true;
    this.htmlDom = element;
    if (clear) element.replaceChildren();
    const { onLoad, onChange, Class, ...binding } = this.binding;
    const items = this.recordSet.toArray().map((record) => {
      const own = new RecordSet(this.recordSet.getKeyFields());
      own.setRecord(record, true);
      const place = element.appendChild(document.createElement('div'));
      const item = new StencilClassWidget(binding, this.template, own, this.context, {
        ...this.params,
        isLoaded: true,
      });
      item.commandExecuted.addCallback((event) => this.commandExecuted._notify(event));
      item.render(own, place, true);
      return item;
    });
    this._setSubWidgets(items);
    this.renderComplete._notify(this);
  }
}
