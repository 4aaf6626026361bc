import '../side-panel.css';
import { useCallback, useLayoutEffect, useRef } from 'preact/hooks';
import { connected } from '../../foundation/store/connected.tsx';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import type { RecordSet } from '../../records/record-set.ts';
import { addCardList } from '../../state/branches/card-list.ts';
import { close as closeLegend } from '../../state/branches/legend-panel.ts';
import { close, type SidePanelEntry, type SidePanelState } from '../../state/branches/side-panel.ts';
import { TopToolbar } from '../menus/top-toolbar.tsx';
import { Region } from '../region.tsx';
import { CardList } from './card-list.tsx';

/** The lists that have a place on the screen. */
export const LIST_IDS = ['Site', 'Contact', 'Property'] as const;
type ListId = (typeof LIST_IDS)[number];

interface SideProperties {
  panelId?: ListId;
  className?: string;
  panels: SidePanelState['panels'] | null;
  /** Of the card that is open. */
  card: RecordSet | null;
  isLegendShown: boolean;
  addCardList(...list: Parameters<typeof addCardList>): void;
  close(panelId: string): void;
  closeLegend(): void;
}

/**
 * A list of records at the side of the map, while the store holds one under the panel's id. Of several, the newest is in sight, until
 * the legend is opened. The card of one record lies above the lists that were there before it, and below one that is opened over it.
 */
function SideList(properties: SideProperties) {
  const { panelId: id = 'default', className, card, isLegendShown } = properties;
  const panels = properties.panels ?? {};
  const entry = panels[id] as SidePanelEntry | undefined;
  const shown = useRef<SidePanelEntry | undefined>(undefined);
  /** Another one each time that a list is opened, with the card over which that was. */
  const opening = useRef<{ card: RecordSet | null }>({ card: null });
  if (entry?.recordSet !== shown.current?.recordSet) {
    // What was awaited keeps its place: meanwhile another card may have been opened over it.
    const isAnswer = entry?.recordSet && shown.current?.options?.isWaiting && !entry.options?.isWaiting;
    if (!isAnswer) opening.current = { card };
    shown.current = entry;
  }
  useLayoutEffect(() => {
    if (entry?.recordSet && isLegendShown) properties.closeLegend();
  }, [opening.current]);
  // The card list has its records from a branch of its own.
  useLayoutEffect(() => {
    if (entry?.recordSet) properties.addCardList(entry.recordSet, entry.connectionId, id, entry.options);
  }, [properties.panels]);
  const close = useCallback(() => properties.close(id), [id]);
  if (!entry?.recordSet) return null;
  // One that got no answer has left its entry behind, and is not on the screen.
  const ids = Object.keys(panels).filter((known) => panels[known].recordSet);
  const isCovered = ids.at(-1) !== id || isLegendShown;
  const isOverCard = card !== null && card === opening.current.card;
  const classes = [
    'panel on-right stack-1',
    isCovered ? 'is-covered' : isOverCard && 'is-over-card',
    className,
  ];
  return (
    <Region
      opened={opening.current}
      onClose={close}
      class={classes.filter(Boolean).join(' ')}
      style={{ '--place': String(ids.indexOf(id) + 1) }}
    >
      <TopToolbar menuType={`TopToolbar_${id}`} onClose={close} />
      <section class="panel-section order2-2 stack-1 panel-body js-list-view">
        {/* The next list may be of other records, which another card draws. */}
        <CardList key={opening.current} listId={id} />
      </section>
    </Region>
  );
}

const readPanels = StoreManager.reader('QEL.OVV.SidePanel.panels');
const readCard = StoreManager.reader('QEL.OVV.DetailPanel.recordSet');
const readLegend = StoreManager.reader('QEL.OVV.LegendPanel.isShown');

export const SidePanel = connected<{ panelId?: ListId; className?: string }>(
  SideList,
  () => ({ panels: readPanels(), card: readCard(), isLegendShown: readLegend() === true }),
  (dispatch) => ({
    addCardList: (...list: Parameters<typeof addCardList>) => dispatch(addCardList(...list)),
    close: (panelId: string) => dispatch(close(panelId)),
    closeLegend: () => dispatch(closeLegend()),
  }),
);
