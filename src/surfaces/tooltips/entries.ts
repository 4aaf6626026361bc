import type { Hit } from '../../map/selection/hits.ts';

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

/** What stands for a record that tells nothing of itself. */
export function countedTitle({ resourceReference }: Hit, count: number): string {
  return `${resourceReference.title ?? ''} ${count}`;
}

export function addLines(parent: HTMLElement, lines: string[]): void {
  for (const line of lines) parent.append(line, document.createElement('br'));
}
