/** The day of a date, or today, at local midnight. */
export function getDatePortion(date?: Date | null): Date {
  const day = date ? new Date(date.getTime()) : new Date();
  day.setHours(0, 0, 0, 0);
  return day;
}

/** Reads "2024-05-01", "2024-05-01 10:30" or "2024-05-01T10:30:15.5" as local time; nothing for any other text. */
function readLocalTime(text: string, PlatformDate: DateConstructor): Date | undefined {
  const [dayText, timeText, ...others] = text.split(/[\sT]/);
  if (!dayText || others.length > 0 || text.includes('Z')) return undefined;
  const date = new PlatformDate(dayText.replaceAll('-', '/'));
  if (timeText) {
    const [hours, minutes, seconds = 0] = timeText.split(':').map(Number);
    date.setHours(hours, minutes, Math.floor(seconds), Math.round((seconds % 1) * 1000));
  }
  return date;
}

/**
 * Replaces the page's date constructor by one that reads date texts without a zone as local time; the platform takes
 * a bare day as midnight UTC. Everything else stays as it is. The app itself never installs it.
 */
export function setupDateWrapper(): void {
  const PlatformDate = Date;
  globalThis.Date = new Proxy(PlatformDate, {
    construct(target, args, newTarget) {
      const [text] = args;
      const local = args.length === 1 && text && typeof text === 'string' && readLocalTime(text, target);
      return Reflect.construct(target, local ? [local.getTime()] : args, newTarget);
    },
  });
}
