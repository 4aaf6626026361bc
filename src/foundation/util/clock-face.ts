/** The time of a date when it was kept, and the minutes by which the clock was behind UTC. Copies have it too. */
const KEPT = Symbol('clock face');

type KeptDate = Date & { [KEPT]?: { time: number; offset: number } };

/** Has the date stay the day and time that the clock shows for it here, wherever the phone travels before it is stored. */
export function keepClockFace(date: Date): Date {
  const kept = { time: date.getTime(), offset: date.getTimezoneOffset() };
  return Object.assign(date, { [KEPT]: kept });
}

/** The date for which the clock here shows the day and time that were kept. One that has been changed since is left as it is. */
export function onThisClock(date: Date): Date {
  const kept = (date as KeptDate)[KEPT];
  if (!kept || kept.offset === date.getTimezoneOffset() || kept.time !== date.getTime()) return date;
  const face = new Date(kept.time - kept.offset * 60_000);
  const here = new Date(0);
  here.setFullYear(face.getUTCFullYear(), face.getUTCMonth(), face.getUTCDate());
  here.setHours(face.getUTCHours(), face.getUTCMinutes(), face.getUTCSeconds(), face.getUTCMilliseconds());
  return here;
}
