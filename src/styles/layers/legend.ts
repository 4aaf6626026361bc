import type { ResourceReference } from '../../resources/resource-reference.ts';

/** What the legend page takes, in the order in which it is written. */
const PARAMETERS = [
  'layer',
  'sld',
  'sld_body',
  'width',
  'height',
  'showSize',
  'bbox',
  'orientation',
  'labels',
  'headers',
  'swatchWidth',
  'swatchHeight',
  'swatchSpacing',
  'maxSwatches',
  'maxLabels',
  'rampWidth',
  'rampHeight',
  'full_path',
  'contextPoint',
  'xPath',
  'backgroundStyle',
  'query',
  'labelStyle',
  'headerStyle',
  'folder_location',
] as const;

/** The legend image of a layer: a fixed one, or one that the data service draws. */
export class Legend {
  declare legendImage: string | null | undefined;
  /** Parameters of the legend page by name; callers set what they need. */
  [parameter: string]: any;

  constructor(legendImage?: string | null) {
    this.legendImage = legendImage;
  }

  /** Relative to the data service, unless the image lies elsewhere. */
  getUrl(): string {
    if (this.legendImage) {
      if (/^http/i.test(this.legendImage)) return this.legendImage;
      return `GetFile.aspx?file=${encodeURIComponent(this.legendImage)}`;
    }
    const pairs = PARAMETERS.filter((name) => this[name] != null && this[name] !== '').map(
      (name) => `${name}=${encodeURIComponent(this[name])}`,
    );
    return `Legend.aspx?${pairs.join('&')}`;
  }
}

export function getLegendModel(reference: ResourceReference): Legend {
  const legend = new Legend(reference.legendImage);
  const style: any = reference.getCurrentStyle(reference.styleConditions);
  legend.layer = reference.resourceName;
  legend.sld = typeof style?.styleValue === 'function' ? style.styleValue() : style;
  if (style?.useStagingFolder) legend.folder_location = 'Staging';
  if (reference.sld_body) legend.sld_body = reference.sld_body;
  return legend;
}
