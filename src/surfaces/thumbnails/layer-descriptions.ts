/*
 * Describes, as plain data, the layers that a small map has to draw in order to look like the
 * large one. describeLayers starts with a fixed imagery layer, then goes through the large map's
 * layers, keeps those listed in the legend that can be redrawn, and turns each of their
 * switched-on resource references into a class name with options.
 */
import { resolveName } from '../../foundation/names/names.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { TileLayer } from '../../map/layers/tile-layer.ts';
import { WmsLayer } from '../../map/layers/wms-layer.ts';
import type { IMapLayer } from '../../map/object/map-layer.ts';
import type { LayerDescription } from '../../map/small-map/modal-map.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import type { CommandContext } from '../../state/application-context.ts';
import { StreamingFeatureLayer } from '../../streaming/layer/streaming-feature-layer.ts';
import { SldStyle } from '../../styles/style.ts';

/**
 * Each bound stands in on its own: a zoomRange with only a min of 5 becomes 5 to 21.
 */
const WHOLE_RANGE = { min: 1, max: 21 };

function isOneImage(layer: IMapLayer): boolean {
  return layer instanceof WmsLayer || layer instanceof StreamingFeatureLayer;
}

/** The path of the reference's style file. A style that is written out has none. */
function stylePathOf({ style }: ResourceReference): string | undefined {
  // A plain string is taken as the path itself, while an SldStyle is asked for its value, where
  // null becomes undefined.
  if (typeof style === 'string') return style;
  return style instanceof SldStyle ? (style.getStyleValue() ?? undefined) : undefined;
}

function describe(layer: IMapLayer, reference: ResourceReference): LayerDescription {
  const { min = WHOLE_RANGE.min, max = WHOLE_RANGE.max } = layer.attr('zoomRange') ?? {};
  const options = {
    layers: reference.getResourceName(),
    minZoom: min,
    maxZoom: max,
    zIndex: layer.zIndex,
    sld: stylePathOf(reference),
  };
  // Layers drawn as one image get no tile options; the others also need the native zoom limit.
  if (isOneImage(layer)) return { className: 'Qel.Layer.VerdelWmsLayer', options };
  // The option's name is spelt as the layers of small maps read it.
  return {
    className: 'Qel.Layer.VerdelQelTileLayer',
    options: { ...options, maxNativeZoom: max, resuseTiles: true },
  };
}

/** Imagery, and above it what the user has switched on in the legend. */
export function describeLayers({ applicationObjects }: CommandContext): LayerDescription[] {
  const imagery: LayerDescription = {
    className: 'Qel.Layer.VerdelBingTileLayer',
    options: {
      mapkey: resolveName('MAPKEY'),
      minZoom: 1,
      maxZoom: 21,
      maxNativeZoom: 19,
      resuseTiles: false,
      zIndex: 0,
    },
  };
  const layers = applicationObjects?.getObjectByName(ApplicationObjectNames.MAP)?.qelLayers ?? [];
  // Other kinds of layer are dropped even when the legend lists them, since describe has only
  // these two forms.
  const shown = layers.filter(
    (layer) => layer.showInLegend && (isOneImage(layer) || layer instanceof TileLayer),
  );
  return [
    imagery,
    ...shown.flatMap((layer) =>
      layer
        .getResourceReferences()
        .filter(({ visibilityPreference }) => visibilityPreference)
        .map((reference) => describe(layer, reference)),
    ),
  ];
}
