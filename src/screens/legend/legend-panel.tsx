import './legend-panel.css';
import { useLayoutEffect } from 'preact/hooks';
import { connected } from '../../foundation/store/connected.tsx';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import type { IMapLayer } from '../../map/object/map-layer.ts';
import { close, type LegendPanelState, updateLayer } from '../../state/branches/legend-panel.ts';
import { TopToolbar } from '../menus/top-toolbar.tsx';
import { Region } from '../region.tsx';

interface LegendProps extends Partial<LegendPanelState> {
  /** Has the legend read the layer anew. */
  update(layer: IMapLayer): void;
  close(): void;
}

/** What a layer shows, and whether the user wants it. */
interface Switchable {
  title: string | null;
  visibilityPreference: boolean;
  attr(property: string, value?: unknown): unknown;
}

/** The first of the layer's resources, or the tile service that it shows in place of one. */
function contentsOf(layer: IMapLayer): Switchable | undefined {
  return layer.getResourceReferences()[0] ?? layer.getTileSources?.()[0];
}

function LayerCard({ layer, update }: { layer: IMapLayer; update: LegendProps['update'] }) {
  const contents = contentsOf(layer);
  if (!contents) return null;
  const isVisible = contents.visibilityPreference === true;
  const id = `switch_${layer.id}`;

  const toggle = (event: Event) => {
    event.stopPropagation();
    // The keyboard reaches the checkbox itself, whose own change then leads to the same state.
    if (!(event.target instanceof HTMLInputElement)) event.preventDefault();
    contents.attr('visibilityPreference', !isVisible);
    layer.refresh();
    update(layer);
  };
  return (
    <li class="card_list-item">
      <div class="card">
        {/* biome-ignore lint/a11y/useKeyWithClickEvents: the keyboard uses the checkbox */}
        {/* biome-ignore lint/a11y/noStaticElementInteractions: the whole row is the switch */}
        <section
          class={isVisible ? 'card-section bg-light bg-success' : 'card-section bg-light'}
          onClick={toggle}
        >
          <div class="switch tiny round">
            <input type="checkbox" id={id} checked={isVisible} />
            {/* biome-ignore lint/a11y/noLabelWithoutControl: the visible switch; its words stand beside it */}
            <label for={id} />
          </div>
          <label class="switch-label" for={id}>
            {contents.attr('title') as string}
          </label>
          <p />
        </section>
      </div>
    </li>
  );
}

const CARD = 'QEL.OVV.DetailPanel.recordSet';

/**
 * The layers of the map, each with a switch. The legend lies above the card over which it was opened, and makes room for the next one:
 * whoever taps the map wants to see what is there.
 */
function LegendComponent({ isShown, qelLayers = {}, update, close }: LegendProps) {
  useLayoutEffect(() => {
    if (isShown !== true) return;
    const below = StoreManager.get(CARD);
    return StoreManager.subscribe(CARD, (card) => card && card !== below && close()) ?? undefined;
  }, [isShown]);
  if (isShown !== true) return null;
  return (
    <Region class="panel width-80 on-right stack-1" onClose={close}>
      <TopToolbar menuType="TopToolbar_Legend" onClose={close} />
      <section class="card-section bg-light">
        <p>Layers</p>
      </section>
      <section class="panel-section panel-body order-2">
        <ul class="card_list small-card-grid-1 medium-card-grid-2">
          {Object.entries(qelLayers).map(([id, layer]) => (
            <LayerCard key={id} layer={layer as IMapLayer} update={update} />
          ))}
        </ul>
      </section>
    </Region>
  );
}

export const LegendPanel = connected(LegendComponent, 'QEL.OVV.LegendPanel', (dispatch) => ({
  update: (layer: IMapLayer) => dispatch(updateLayer(layer)),
  close: () => dispatch(close()),
}));
