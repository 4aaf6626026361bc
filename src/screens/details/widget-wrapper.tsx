import '../../platform/look/cards.css';
import { Component, createRef } from 'preact';
import { SurfaceTransformerV2, type WidgetTemplate } from '../../cards/transformer/record-transformer.ts';
import { StencilClassWidget } from '../../cards/widgets/stencil-widget.ts';
import type { IWidget, WidgetParameters } from '../../cards/widgets/widget.ts';
import { errorMessage } from '../../foundation/connection/types.ts';
import { Qel } from '../../foundation/names/names.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { debug, error } from '../../foundation/util/log.ts';
import { Retry, SHORT_PAUSE } from '../../platform/line/retry.ts';
import { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { Resource } from '../../resources/resource.ts';
import type { CommandContext } from '../../state/application-context.ts';
import { type Entries, openEntries } from '../../state/open-entries.ts';
import { keepCard } from '../../surfaces/commands/card-drafts.ts';
import { leaveDraft } from '../unfinished/unfinished.ts';
import {
  drawCardsWith,
  enqueue,
  finishCard,
  type QueuedCard,
  type QueueEntry,
  setLimits,
} from './card-queue.ts';

interface CardProperties {
  /** The first record is the one that is shown. */
  recordSet?: RecordSet | null;
  /** The surface that the card's files are looked for. */
  surfaceName?: string;
  connectionId?: string;
  /** Laid over the parameters of the card's widget. */
  transformParams?: WidgetParameters;
  /** Further surfaces whose default commands the card offers. */
  defaultParams?: string[];
  options?: { isLoaded?: boolean } | null;
  /** What draws the card, when it is known: then no file is looked for. */
  widgetBinding?: WidgetTemplate;
  style?: string | Record<string, string>;
  maxNumOfThreadsForCardList?: number | string;
  maxTimeoutForCardList?: number | string;
}

const NO_ANSWER = 'There is no connection right now. This card comes by itself as soon as there is one.';
const NO_CARD = 'This can’t be shown. Tell whoever looks after the app: its log says what is missing.';

const entriesOf = (hasAny: () => boolean): Entries => ({
  get hasAny() {
    return hasAny();
  },
  isHidden: true,
});

/** The shape of what will come, with the record's name, if it has one: on a slow line the card takes its time. */
function Placeholder({ recordSet }: Pick<CardProperties, 'recordSet'>) {
  const [name, ...place] = String(recordSet?.getByIndex(0)?.val('_DESCRIPTOR') ?? '').split(', ');
  return (
    <div class="card_list-block">
      <ul class="card_list toggle-select">
        <li class="card_list-item">
          <div class="card card-head">
            <h2 class="id-summary-name">{name}</h2>
            <p class="id-summary-address">{place.join(', ')}</p>
          </div>
          <div class="card-outline" aria-hidden="true">
            <i />
            <i />
            <i />
            <i />
          </div>
        </li>
      </ul>
    </div>
  );
}

/**
 * Shows a record as the card that configuration files make of it. The card is made once, when it comes into the page, and
 * looks after itself from then on: later properties change nothing.
 */
export class WidgetWrapper extends Component<CardProperties> implements QueuedCard {
  isDisposed = false;
  slotTimer?: ReturnType<typeof setTimeout>;
  private readonly element = createRef<HTMLDivElement>();
  private widget?: IWidget;
  private draftOf: ReturnType<typeof keepCard> = () => undefined;
  /** Whoever logs out is asked about what was entered. */
  private readonly entries = entriesOf(() => this.draftOf()?.isUnsaved === true);
  private readonly retry = new Retry(() => this.transform(this.props), SHORT_PAUSE);

  override componentDidMount(): void {
    this.transform(this.props);
  }

  override shouldComponentUpdate(): boolean {
    return false;
  }

  override componentWillUnmount(): void {
    this.isDisposed = true;
    this.retry.stop();
    this.leaveForm();
    this.widget?.dispose();
  }

  /** Lines up for being drawn. */
  transform(params: CardProperties): void {
    if (!this.element.current) return;
    const { recordSet, maxNumOfThreadsForCardList, maxTimeoutForCardList } = params;
    if (!(recordSet instanceof RecordSet && recordSet.getCount() > 0)) {
      debug('Listcard recordSet is not ready');
      return;
    }
    if (!(Qel.CommandContext as CommandContext | undefined)?.applicationObjects) {
      debug('Application Object is not ready');
      return;
    }
    setLimits(maxNumOfThreadsForCardList, maxTimeoutForCardList);
    enqueue({ params, item: this });
  }

  /** The card's turn has come. */
  draw({
    recordSet,
    surfaceName = '',
    connectionId = 'MX',
    transformParams,
    defaultParams = [],
    options,
    widgetBinding,
  }: CardProperties): void {
    if (this.isDisposed) {
      finishCard(this);
      return;
    }
    if (SurfaceTransformerV2.getTransformerLocations().length === 0) {
      debug('Surface Transformer is not ready');
      return;
    }
    const record = recordSet?.getByIndex(0);
    if (!(record instanceof DataRecord)) return;
    const { applicationObjects, minVersion } = Qel.CommandContext as CommandContext;
    const id = connectionId || applicationObjects.getObjectByName(ApplicationObjectNames.CONNECTION_ID);
    const resource = Resource.getResource(record.getResourceName() ?? '', id);
    // The transformer and the widget write into it, so that no two cards may share one.
    const params: WidgetParameters = {
      ConnectionId: id,
      isLoaded: options?.isLoaded,
      minVersion,
      // Through it the card hears of edits that are made elsewhere.
      ...(widgetBinding && resource && { resource }),
      ...transformParams,
    };
    if (widgetBinding) {
      const { widgetClassName, widgetBindingJson } = widgetBinding;
      SurfaceTransformerV2.transformBinding(
        record,
        widgetClassName,
        widgetBindingJson,
        params,
        (_set, widget) => this.complete(recordSet!, widget),
      );
    } else if (resource) {
      SurfaceTransformerV2.transform(
        record,
        resource,
        surfaceName,
        params,
        (shown, widget, failure) => this.complete(shown, widget, failure),
        defaultParams,
      );
    } else this.fail(new Error(`There is no resource "${record.getResourceName()}".`));
  }

  private complete(recordSet?: RecordSet, widget?: IWidget, failure?: unknown): void {
    const element = this.element.current;
    if (!element || this.isDisposed) {
      widget?.dispose();
      finishCard(this);
      return;
    }
    if (!widget) {
      if (failure) this.wait();
      else this.say(NO_CARD);
      return;
    }
    // A card whose binding has changed brings a new widget.
    const isNew = this.widget !== widget;
    if (isNew) {
      this.leaveForm();
      this.widget?.dispose();
    }
    this.widget = widget;
    // Its template may still be on its way; such a card takes the place of what stands there when it is drawn. The classes
    // below it, such as a map, draw in their own ways, and beside what they find.
    const takesPlace = widget.constructor === StencilClassWidget;
    if (takesPlace) delete element.dataset.note;
    else this.say('');
    try {
      widget.setContainerId(`card_${getGuid()}`);
      widget.render(recordSet ?? widget.recordSet, element, takesPlace);
      if (isNew) this.keepForm(widget);
    } catch (reason) {
      this.fail(reason);
    }
    finishCard(this);
  }

  /** What is typed into the card outlives the app. The next start shows it in a panel of its own. */
  private keepForm(widget: IWidget): void {
    const { surfaceName, connectionId } = this.props;
    const ResourceName = widget.recordSet?.getByIndex(0)?.getResourceName();
    const params = {
      ResourceName,
      SurfaceName: surfaceName,
      SurfaceType: 'modal',
      ConnectionId: connectionId,
    };
    this.draftOf = keepCard({ params, title: '' }, widget);
    openEntries.push(this.entries);
  }

  /** However the card goes, what was typed into it stays. */
  private leaveForm(): void {
    const place = openEntries.indexOf(this.entries);
    if (place >= 0) openEntries.splice(place, 1);
    leaveDraft(this.draftOf());
    this.draftOf = () => undefined;
  }

  private fail(reason: unknown): void {
    error(`A card can not be drawn: ${errorMessage(reason)}`);
    this.say(NO_CARD);
  }

  /** There was no answer, and one may still come. Until then at least the record's name stays. */
  private wait(): void {
    this.element.current!.dataset.note = NO_ANSWER;
    this.retry.failed();
  }

  /** Leaves the place empty. The style sheet writes into a card what is noted on it. */
  private say(note: string): void {
    const element = this.element.current!;
    element.replaceChildren();
    if (note) element.dataset.note = note;
    else delete element.dataset.note;
  }

  render() {
    return (
      <div ref={this.element} class="wrapper-flex" style={this.props.style}>
        <Placeholder recordSet={this.props.recordSet} />
      </div>
    );
  }
}

drawCardsWith(({ params, item }: QueueEntry<WidgetWrapper>) => item.draw(params));
