import './card-list.css';
import { Component, createRef } from 'preact';
import { useEffect, useRef } from 'preact/hooks';
import { SurfaceTransformerV2, type WidgetTemplate } from '../../cards/transformer/record-transformer.ts';
import { connected } from '../../foundation/store/connected.tsx';
import { memo } from '../../foundation/store/memo.tsx';
import { dispatch } from '../../foundation/store/store-manager.ts';
import { error } from '../../foundation/util/log.ts';
import { Retry, SHORT_PAUSE } from '../../platform/line/retry.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { Resource } from '../../resources/resource.ts';
import type { CardListState, CardSection } from '../../state/branches/card-list.ts';
import { show } from '../../state/branches/side-panel.ts';
import { WidgetWrapper } from '../details/widget-wrapper.tsx';

interface CardListProperties extends Partial<CardListState> {
  listId: string;
  surfaceName?: string;
}

interface ListState {
  widgetBindingObj: WidgetTemplate | null;
  /** Why there are no cards. */
  note?: string;
}

/** So many cards are made at once; the others when they come near. */
const FIRST_CARDS = 12;
/** Neighbours come together: to watch each of thousands of places would cost more than to draw what is seen. */
const NEIGHBOURS = 10;
/** How far from the visible part the first of them is noticed, so that nobody sees them come: more than all their places. */
const NEARNESS = '1200px';

const NO_CARDS = 'This list can’t be shown. Tell whoever looks after the app: its log says what is missing.';
const NO_ANSWER = 'There is no connection right now. The list comes by itself as soon as there is one.';

const ownSets = new WeakMap<DataRecord, RecordSet>();

/** A set with only this record: the same one each time, so that its card isn't drawn again. */
function setOf(record: DataRecord): RecordSet {
  let own = ownSets.get(record);
  if (!own) {
    own = new RecordSet(record.getCompositeKeyField());
    own.setRecord(record, true);
    ownSets.set(record, own);
  }
  return own;
}

/** Neighbouring elements, the first of which is watched, with what each of them does. */
type Neighbours = Map<Element, () => void>;

/** Tells once for each element that it has come near to what is seen. */
class Approach {
  private readonly groups = new Map<Element, Neighbours>();
  private last: Element | undefined;
  private readonly observer = new IntersectionObserver(
    (entries) => {
      for (const { isIntersecting, target } of entries) {
        if (!isIntersecting) continue;
        for (const [element, come] of [...(this.groups.get(target) ?? [])]) {
          this.forget(element);
          come();
        }
      }
    },
    // Only the scrolling element's own edge can be widened, and the list is one itself.
    { root: null, rootMargin: NEARNESS, scrollMargin: NEARNESS } as IntersectionObserverInit,
  );

  watch(element: Element, come: () => void): void {
    const former = this.last && this.groups.get(this.last);
    const isNext = element.previousElementSibling === this.last;
    const group: Neighbours = former && isNext && former.size < NEIGHBOURS ? former : new Map();
    group.set(element, come);
    this.groups.set(element, group);
    this.last = element;
    if (group.size === 1) this.observer.observe(element);
  }

  forget(element: Element): void {
    const group = this.groups.get(element);
    if (!group) return;
    const [watched] = group.keys();
    this.groups.delete(element);
    group.delete(element);
    if (watched !== element) return;
    this.observer.unobserve(element);
    const [next] = group.keys();
    if (next) this.observer.observe(next);
  }

  end(): void {
    this.observer.disconnect();
  }
}

interface ItemProperties {
  record: DataRecord;
  surfaceName: string;
  connectionId?: string;
  widgetBinding: WidgetTemplate;
  isFirst: boolean;
  approach: Approach;
}

/** Once made, a card stays: it may hold what the user has typed. */
class CardItem extends Component<ItemProperties, { isNear: boolean }> {
  override state = { isNear: this.props.isFirst };
  private readonly place = createRef<HTMLLIElement>();

  override componentDidMount(): void {
    if (!this.state.isNear)
      this.props.approach.watch(this.place.current!, () => this.setState({ isNear: true }));
  }

  override componentWillUnmount(): void {
    if (!this.state.isNear && this.place.current) this.props.approach.forget(this.place.current);
  }

  render() {
    const { record, surfaceName, connectionId, widgetBinding } = this.props;
    return (
      <li class="card_list-item" ref={this.place}>
        {this.state.isNear && (
          <WidgetWrapper
            recordSet={setOf(record)}
            surfaceName={surfaceName}
            connectionId={connectionId}
            widgetBinding={widgetBinding}
          />
        )}
      </li>
    );
  }
}

const Item = memo(CardItem);

function EmptyList({ title, defaultTitle, defaultMessage }: CardSection['options']) {
  const name = defaultTitle || (defaultMessage ? '' : 'There is nothing in this list.');
  return (
    <div class="empty-list">
      {title && <h2>{title}</h2>}
      {name && <h3>{name}</h3>}
      {defaultMessage && <p>{defaultMessage}</p>}
    </div>
  );
}

function Title({ title }: CardSection['options']) {
  if (!title) return null;
  return (
    <section class="card-section bg-light">
      <p>{title}</p>
    </section>
  );
}

/** Milliseconds after which a finger may be on its way to a button above the list. */
const REACTION = 400;

/**
 * The shape of what will come. Whatever that is: a button that the user has seen above it stays where it is, since its panel keeps its
 * height from then on.
 */
function AwaitedList({ title }: CardSection['options']) {
  const place = useRef<HTMLElement>(null);
  useEffect(() => {
    const panel = place.current?.closest<HTMLElement>('.panel');
    const timer = setTimeout(() => panel?.setAttribute('data-keeps-height', ''), REACTION);
    return () => clearTimeout(timer);
  }, []);
  return (
    <aside class="view-sites" aria-busy="true" ref={place}>
      <Title title={title} />
      <div class="card_list-block">
        <ul class="card_list" aria-label="Loading...">
          {[1, 2, 3, 4, 5, 6, 7, 8].map((row) => (
            <li key={row} class="card_list-item card-head">
              <div class="id-summary-name" />
              <div class="id-summary-address" />
            </li>
          ))}
        </ul>
      </div>
    </aside>
  );
}

/**
 * Draws a card for each record of its section. What draws the cards is looked up once, by the first record, and serves as
 * long as the list is open.
 */
class CardListComponent extends Component<CardListProperties, ListState> {
  override state: ListState = { widgetBindingObj: null };
  private readonly approach = new Approach();
  private isGone = false;
  private readonly retry = new Retry(() => this.lookUpCurrent(), SHORT_PAUSE);

  private sectionOf({ sections = [], listId }: CardListProperties): CardSection | undefined {
    const [section, ...others] = sections.filter(({ id }) => id === listId);
    return others.length ? undefined : section;
  }

  override shouldComponentUpdate(next: CardListProperties, nextState: ListState): boolean {
    if (nextState !== this.state) return true;
    const section = this.sectionOf(next);
    if (!section?.recordSet?.getCount() || this.state.widgetBindingObj) return true;
    this.lookUp(next, section);
    // The words of an empty list don't hold any more.
    return !this.sectionOf(this.props)?.recordSet?.getCount();
  }

  override componentWillUnmount(): void {
    this.isGone = true;
    this.retry.stop();
    this.approach.end();
  }

  private lookUpCurrent(): void {
    const section = this.sectionOf(this.props);
    if (section?.recordSet?.getCount()) this.lookUp(this.props, section);
  }

  /** Finds what draws the cards, and then has the panel hand the list over once more. */
  private lookUp({ surfaceName = 'listcard' }: CardListProperties, section: CardSection): void {
    const record = section.recordSet.getByIndex(0)!;
    const { connectionId } = section;
    const resource = Resource.getResource(record.getResourceName() ?? '', connectionId ?? 'MX');
    if (!resource) {
      error(`CardList: There is no resource "${record.getResourceName()}".`);
      this.say(NO_CARDS);
      return;
    }
    const take = (binding?: WidgetTemplate | null, _recordSet?: RecordSet, failure?: unknown) => {
      // Meanwhile the panel may have been closed, or got another list.
      if (this.isGone || this.state.widgetBindingObj) return;
      if (!binding) {
        this.say(failure ? NO_ANSWER : NO_CARDS);
        if (failure) this.retry.failed();
        return;
      }
      this.setState({ widgetBindingObj: binding, note: undefined });
      const current = this.sectionOf(this.props) ?? section;
      const { recordSet, connectionId, id, options } = current;
      dispatch(show(recordSet, connectionId, id, options));
    };
    SurfaceTransformerV2.getTemplates(record, resource, surfaceName, { ConnectionId: connectionId }, take);
  }

  private say(note: string): void {
    // Not within a decision on drawing.
    queueMicrotask(() => {
      if (!this.isGone && !this.state.widgetBindingObj) this.setState({ note });
    });
  }

  render() {
    const { surfaceName = 'listcard' } = this.props;
    const { widgetBindingObj, note } = this.state;
    const section = this.sectionOf(this.props);
    if (!section) return null;
    const { recordSet, connectionId, options } = section;
    if (options.isWaiting) return <AwaitedList title={options.title} />;
    if (!recordSet?.getCount()) return <EmptyList {...options} />;
    if (!widgetBindingObj) {
      if (note) return <EmptyList title={options.title} defaultMessage={note} />;
      return <AwaitedList title={options.title} />;
    }
    return (
      <aside class="view-sites">
        <Title title={options.title} />
        <div class="card_list-block">
          <ul class="card_list toggle-select">
            {recordSet.toArray().map((record, index) => (
              <Item
                key={record.val('_QEL_ID')}
                record={record}
                surfaceName={surfaceName}
                connectionId={connectionId}
                widgetBinding={widgetBindingObj}
                isFirst={index < FIRST_CARDS}
                approach={this.approach}
              />
            ))}
          </ul>
        </div>
      </aside>
    );
  }
}

export const CardList = connected<{ listId: string; surfaceName?: string }>(
  CardListComponent,
  'QEL.OVV.CardList',
);
