import './detail-panel.css';
import { Component, createRef } from 'preact';
import { deselectFeature } from '../../cards/tapped-card.ts';
import { ApplicationObjectNames, appRegistry } from '../../foundation/registries/application-objects.ts';
import { connected } from '../../foundation/store/connected.tsx';
import { hiliteFeature } from '../../map/selection/highlight.ts';
import { takeBackButton } from '../../platform/shell/back-button.ts';
import { whenTurned } from '../../platform/shell/turned.ts';
import { keepWayBack } from '../../platform/widgets/focus-return.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { RecordSet } from '../../records/record-set.ts';
import { Resource } from '../../resources/resource.ts';
import { DETAILPANEL_CLOSE, type DetailPanelState } from '../../state/branches/detail-panel.ts';
import { isLeft, unfinished, unfinishedChanged } from '../unfinished/unfinished.ts';
import { keepInSight, pullOf, wasSeenBeforeTurn } from './in-sight.ts';
import { WidgetWrapper } from './widget-wrapper.tsx';

interface DetailProperties extends Partial<DetailPanelState> {
  surfaceName?: string;
  closePanel(): void;
}

/** Where the card comes from below. Else it stands beside the map, and there is nothing to pull. */
const isSheet = matchMedia('(max-width: 599px)');

/** The card of one record with its cross. On a phone it peeks from below, and the region around it scrolls. */
class OpenDetails extends Component<DetailProperties> {
  private readonly bar = createRef<HTMLElement>();

  private endWatching = () => {};
  private endFollowing = () => {};
  private readonly listening = new AbortController();
  /** How far the sheet is pulled up, or was before the device was turned. */
  private pulled = 0;
  private leaveBackButton: (() => void) | undefined;
  private returnFocus: (() => void) | undefined;

  private get region(): HTMLElement | null | undefined {
    return this.bar.current?.parentElement;
  }

  override componentDidMount(): void {
    // The one before may have been pulled up.
    const { region } = this;
    region?.scrollTo?.({ top: 0, behavior: 'instant' });
    if (region) {
      this.leaveBackButton = takeBackButton(region, this.props.closePanel);
      this.returnFocus = keepWayBack(region);
    }
    if (this.props.recordSet) this.showOnMap(this.props.recordSet);
    this.watchRecord();
    this.endFollowing = whenTurned(this.followTurn);
    const { signal } = this.listening;
    region?.addEventListener('scroll', this.notePull, { signal, passive: true });
    isSheet.addEventListener('change', this.changeShape, { signal });
    unfinishedChanged.addCallback(this.followOffer);
  }

  override componentDidUpdate({ recordSet }: DetailProperties): void {
    if (recordSet !== this.props.recordSet) this.watchRecord();
  }

  /** A record that is deleted takes its card with it; one whose shape is changed is outlined anew. */
  private watchRecord(): void {
    this.endWatching();
    const { recordSet, connectionId, closePanel } = this.props;
    const record = recordSet?.getByIndex(0);
    const resource = Resource.getResource(record?.getResourceName() ?? '', connectionId || 'MX');
    if (!record || !resource) return;
    this.endWatching = resource.watchRecords(({ records: [changed], action, isReplicated }) => {
      if (changed.getKey() !== record.getKey()) return;
      if (action === 'Update' && changed.val('GEOMETRY')) {
        const shown = new RecordSet(recordSet!.getKeyFields());
        shown.setRecord(changed, true);
        hiliteFeature(shown);
      }
      if (action !== 'Delete') return;
      closePanel();
      if (isReplicated)
        showToast('What you were looking at is no longer there.', { header: 'Deleted on another device' });
    });
  }

  override componentWillUnmount(): void {
    this.endWatching();
    this.leaveBackButton?.();
    this.returnFocus?.();
    this.endFollowing();
    this.listening.abort();
    unfinishedChanged.removeCallback(this.followOffer);
  }

  /** What the former card held is offered above this one a moment later. */
  private readonly followOffer = (): void => {
    const { recordSet } = this.props;
    if (recordSet && unfinished[0] && isLeft(unfinished[0])) this.showOnMap(recordSet);
  };

  private readonly followTurn = (): void => {
    const { recordSet } = this.props;
    const map = appRegistry()?.getObjectByName(ApplicationObjectNames.MAP);
    if (map && recordSet && this.region && wasSeenBeforeTurn(map, recordSet))
      keepInSight(map, recordSet, this.region);
  };

  private readonly notePull = (): void => {
    if (isSheet.matches) this.pulled = this.region?.scrollTop ?? 0;
  };

  /** Beside the map the card begins with its name and buttons; turned back, the sheet is as far up as it was. */
  private readonly changeShape = (): void => {
    this.region?.scrollTo({ top: isSheet.matches ? this.pulled : 0, behavior: 'instant' });
  };

  /** Whoever opens the panel may also zoom to the record, so this waits until all of that has been said. */
  private readonly showOnMap = (recordSet: RecordSet): void => {
    setTimeout(() => {
      const map = appRegistry()?.getObjectByName(ApplicationObjectNames.MAP);
      // Who was led to the record, and has not tapped it, gets it as a whole.
      const isLedHere = Boolean(this.props.options);
      if (map && this.region) keepInSight(map, recordSet, this.region, isLedHere);
    });
  };

  private readonly pull = (): void => {
    const { region } = this;
    region?.scrollTo({ top: region.scrollTop > 0 ? 0 : pullOf(region) });
  };

  render() {
    const { closePanel, ...card } = this.props;
    return (
      <>
        <section class="card-section" ref={this.bar}>
          <button type="button" class="sheet-grip" aria-label="Show more or less" onClick={this.pull} />
          <div class="block-right">
            <button
              type="button"
              id="Close_detail1476734603150899000598202"
              class="icon-button"
              aria-label="Close"
              onClick={closePanel}
            >
              <i class="fa fa-times" aria-hidden="true" />
            </button>
          </div>
        </section>
        <WidgetWrapper {...card} options={card.options ?? {}} surfaceName={card.surfaceName ?? 'summary'} />
      </>
    );
  }
}

/** Draws nothing while it is closed, so that the next opening makes a new card. */
function DetailComponent(properties: DetailProperties) {
  return properties.status === DETAILPANEL_CLOSE ? null : <OpenDetails {...properties} />;
}

export const DetailPanel = connected(DetailComponent, 'QEL.OVV.DetailPanel', () => ({
  closePanel: deselectFeature,
}));
