import '../side-panel.css';
import { Component } from 'preact';
import { connected } from '../../foundation/store/connected.tsx';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import type { RecordSet } from '../../records/record-set.ts';
import { addCardList } from '../../state/branches/card-list.ts';
import { close as closeLegend } from '../../state/branches/legend-panel.ts';
import { close, type SidePanelState } from '../../state/branches/side-panel.ts';
import { TopToolbar } from '../menus/top-toolbar.tsx';
import { Region } from '../region.tsx';
import { CardList } from './card-list.tsx';

/** The lists that have a place on the screen. */
export const LIST_IDS = ['Site', 'Contact', 'Property'] as const;
type ListId = (typeof LIST_IDS)[number];

interface SideProperties extends Partial<SidePanelState> {
  panelId?: ListId;
  className?: string;
  addCardList(...list: Parameters<typeof addCardList>): void;
  close(panelId: string): void;
  closeLegend(): void;
}

const CARD = 'QEL.OVV.DetailPanel.recordSet';
const LEGEND = 'QEL.OVV.LegendPanel.isShown';

/**
 * A list of records at the side of the map, while the store holds one under the panel's id. Of several, the newest is in sight, until
 * the legend is opened. The card of one record lies above the lists that were there before it, and below one that is opened over it.
 */
class SideComponent extends Component<SideProperties, { card: RecordSet | null; isLegendShown: boolean }> {
  override state = { card: null, isLegendShown: StoreManager.get(LEGEND) === true };
  private shown: RecordSet | undefined;
  /** The card over which the list was opened. */
  private cardBelow: RecordSet | null = null;
  private opening = {};
  private known = this.opening;
  /** What is shown only holds the place of a list. */
  private isAwaited = false;
  private handedOver: SidePanelState['panels'] | undefined;
  private readonly endWatching = [
    StoreManager.subscribe(CARD, (card: RecordSet | null) => {
      if (this.state.card !== card) this.setState({ card });
    }),
    StoreManager.subscribe(LEGEND, (isShown) => {
      const isLegendShown = isShown === true;
      if (this.state.isLegendShown !== isLegendShown) this.setState({ isLegendShown });
    }),
  ];

  private get id(): string {
    return this.props.panelId || 'default';
  }

  override componentDidMount(): void {
    this.handOver();
  }

  override componentDidUpdate(): void {
    this.handOver();
  }

  override componentWillUnmount(): void {
    for (const end of this.endWatching) end?.();
  }

  private readonly close = (): void => this.props.close(this.id);

  /** The card list has its records from a branch of its own. */
  private handOver(): void {
    const { panels, addCardList, closeLegend } = this.props;
    const entry = panels?.[this.id];
    if (this.known !== this.opening) {
      this.known = this.opening;
      if (entry && this.state.isLegendShown) closeLegend();
    }
    if (!entry?.recordSet || panels === this.handedOver) return;
    this.handedOver = panels;
    addCardList(entry.recordSet, entry.connectionId, this.id, entry.options);
  }

  render() {
    const { panels = {}, className } = this.props;
    const { id } = this;
    const { recordSet, options } = panels[id] ?? {};
    if (recordSet !== this.shown) {
      // What was awaited keeps its place: meanwhile another card may have been opened over it.
      if (!this.isAwaited || !recordSet) {
        this.cardBelow = StoreManager.get(CARD);
        this.opening = {};
      }
      this.shown = recordSet;
      this.isAwaited = options?.isWaiting === true;
    }
    if (!recordSet) return null;
    const isOverCard = this.cardBelow !== null && this.cardBelow === StoreManager.get(CARD);
    const ids = Object.keys(panels);
    const isCovered = ids.at(-1) !== id || this.state.isLegendShown;
    const classes = [
      'panel on-right stack-1',
      isCovered ? 'is-covered' : isOverCard && 'is-over-card',
      className,
    ];
    return (
      <Region
        opened={this.opening}
        onClose={this.close}
        class={classes.filter(Boolean).join(' ')}
        style={{ '--place': String(ids.indexOf(id) + 1) }}
      >
        <TopToolbar menuType={`TopToolbar_${id}`} onClose={this.close} />
        <section class="panel-section order2-2 stack-1 panel-body js-list-view">
          <CardList listId={id} />
        </section>
      </Region>
    );
  }
}

export const SidePanel = connected<{ panelId?: ListId; className?: string }>(
  SideComponent,
  'QEL.OVV.SidePanel',
  (dispatch) => ({
    addCardList: (...list: Parameters<typeof addCardList>) => dispatch(addCardList(...list)),
    close: (panelId: string) => dispatch(close(panelId)),
    closeLegend: () => dispatch(closeLegend()),
  }),
);
