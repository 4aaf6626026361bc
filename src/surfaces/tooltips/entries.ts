import type { Hit } from '../../map/selection/hits.ts';
import { drawingName } from '../../styles/symbolizers/draw-type.ts';

/** Whether the lists at a place name the record: its layer has tooltips, and shows it or is there to be asked. */
export function isListed({ record, resourceReference }: Hit): boolean {
  return (
    Boolean(resourceReference.tooltip) && Boolean(record._qel_visible || resourceReference.disableRendering)
  );
}

/** The values of the layer's tooltip fields, in their order. What is empty, 0 or false gives no line. */
export function tooltipLines({ record, resourceReference }: Hit, maxFields: number): string[] {
  const { tooltipFields, defaultTooltipFields } = resourceReference;
  const names = (tooltipFields || defaultTooltipFields || '').split(',').slice(0, maxFields);
  return names
    .map((name) => (Object.hasOwn(record, name) ? record[name] : null))
    .filter(Boolean)
    .map(String);
}

/**
 * Names one after the other the records that tell nothing of themselves: a drawing by its words or its kind, all others by their layer
 * with a number.
 */
export function nameOthers(): (entry: Hit) => string {
  const counts = new Map<string, number>();
  return ({ record, resourceReference }) => {
    const drawing = drawingName(record);
    const title = drawing ?? resourceReference.title ?? '';
    const count = (counts.get(title) ?? 0) + 1;
    counts.set(title, count);
    return drawing && count === 1 ? drawing : `${title} ${count}`;
  };
}

export function addLines(parent: HTMLElement, lines: string[]): void {
  for (const line of lines) parent.append(line, document.createElement('br'));
}
