/** "Today, 11:42", or the day in its place. */
export function dayAndTime(milliseconds: number): string {
  const date = new Date(milliseconds);
  // Calendar days in local time count, not hours: at 00:05 a time of 23:55 is no longer "Today".
  const isToday = date.toDateString() === new Date().toDateString();
  const time = date.toLocaleTimeString(undefined, { timeStyle: 'short' });
  return `${isToday ? 'Today' : date.toLocaleDateString(undefined, { dateStyle: 'medium' })}, ${time}`;
}
