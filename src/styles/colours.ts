/** Turns "#RRGGBB" or "#AARRGGBB" (alpha first) into "rgba(r,g,b,a)". */
export function hexToRgba(hexColor: string): string {
  const digits = hexColor.replace(/^#/, '');
  const hasAlpha = hexColor.length > 7;
  const pairAt = (index: number) => Number.parseInt(digits.slice(index, index + 2), 16);
  const start = hasAlpha ? 2 : 0;
  const alpha = hasAlpha ? (pairAt(0) / 255).toFixed(2) : '1.0';
  return `rgba(${pairAt(start)},${pairAt(start + 2)},${pairAt(start + 4)},${alpha})`;
}

function twoDigits(value: number): string {
  return value.toString(16).padStart(2, '0');
}

/** Turns "rgba(r,g,b,a)" or "rgb(r,g,b)" into "#AARRGGBB", or "#RRGGBB" when alpha is not wanted. */
export function rgbaToHex(rgbaColor: string, includeAlpha?: boolean): string {
  const parts = rgbaColor.slice(rgbaColor.indexOf('(') + 1, -1).split(',');
  const alpha = parts.length === 4 ? twoDigits(Math.round(Number.parseFloat(parts[3]) * 255)) : 'ff';
  const colour =
    parts.length >= 3 ? parts.slice(0, 3).map((part) => twoDigits(Number.parseInt(part, 10))) : [];
  return `#${includeAlpha === false ? '' : alpha}${colour.join('')}`.toUpperCase();
}
