import type { ServerRow } from '../../foundation/connection/types.ts';
import { readWkt } from '../../geometry/texts/wkt.ts';
import type { Row, SqlValue } from '../../platform/database/database.ts';
import { readDateText } from '../../records/answers/date-texts.ts';
import { isSameContent } from '../../records/as-read.ts';
import { LAST_TIME } from './columns.ts';

/** They tell versions apart, and say nothing of the record. */
export const MARKS = /^_(QEL_ID|SESSIONID|RECSEQ|SEQ_ID|STATUS|(CREATED|RETIRED)(BY|DATE))$/;

/** A shape, its bounds and its looks belong together. */
const SHAPE = /^(GEOMETRY|DRAW_TYPE|SIDX|_(?!DESCRIPTOR$)\w+)$/;

const partOf = (field: string) => (SHAPE.test(field) ? 'GEOMETRY' : field);

/** A field that a table has a column for, and the form in which that keeps its values. */
export interface Column {
  name: string;
  /** In small letters. */
  type: string;
  write(value: unknown): SqlValue;
}

/** When a version was made, in milliseconds since 1970. */
export const timeOf = ({ _CREATEDDATE }: Row) => readDateText(String(_CREATEDDATE))?.getTime() ?? 0;

/** The time of a version that takes the place of both; null where none can be later. */
export function timeAfter(one: Row, other: Row): string | null {
  const time = new Date(Math.max(timeOf(one), timeOf(other)) + 1000);
  return time.getTime() > LAST_TIME ? null : `${time.toISOString().slice(0, 19)}Z`;
}

/** Whether two versions of one record are the same. */
export const isSameVersion = (row: Row, former: Row) =>
  row._CREATEDBY === former._CREATEDBY && row._CREATEDDATE === former._CREATEDDATE;

/** Whether a version says that its record was deleted, and holds. */
export const isEnd = ({ _STATUS, _RETIREDBY }: Row) => _STATUS === 'Deleted' && !_RETIREDBY;

/** Whether two values of a field of that type, in small letters, say the same in whatever form. */
export function isSameValue(type: string, one: unknown, other: unknown): boolean {
  const read = (value: unknown) =>
    (type.startsWith('date') && readDateText(String(value))) ||
    (type === 'wkt' && readWkt(String(value))) ||
    value;
  return one === other || isSameContent(read(one), read(other), type);
}

/** What a version says otherwise than the one before it; of a new record, all that was entered. */
export function changesIn(version: Row, former: Row | undefined, columns: Column[]): Row {
  const isNews = ({ name, type }: Column) =>
    !MARKS.test(name) && !isSameValue(type, former?.[name], version[name]);
  return Object.fromEntries(columns.filter(isNews).map(({ name }) => [name, version[name]]));
}

/** When the parts of a record that differ between the first version and the last one have got what they hold. */
function changesOf(versions: Row[], columns: Column[]): Map<string, number> {
  const times = new Map<string, number>();
  for (const { name, type } of columns) {
    const isSame = (one: Row, other: Row) => isSameValue(type, one[name], other[name]);
    if (MARKS.test(name) || isSame(versions[0], versions.at(-1)!)) continue;
    const last = versions.findLast((version, index) => index > 0 && !isSame(versions[index - 1], version))!;
    times.set(partOf(name), Math.max(times.get(partOf(name)) ?? 0, timeOf(last)));
  }
  return times;
}

/** The versions that have held one after another. One that came late, and was older than what held then, never did. */
function thoseThatHeld(versions: ServerRow[]): ServerRow[] {
  const held: ServerRow[] = [];
  for (const version of versions) {
    if (held.length === 0 || timeOf(version) >= timeOf(held.at(-1)!)) held.push(version);
  }
  return held;
}

/**
 * Versions are whole records, and the latest one holds. Where two people have changed different fields of one record, that would take
 * away what one of them has entered. Gives the version that says what both have changed, and of a field that both have changed, the later
 * value; null where one of the two says that already.
 *
 * @param here the versions on this device, of which the active one is its own
 * @param other one of somebody else that this device hasn't known so far. It holds at the data service, or one of this device has taken its place there
 * @param there all versions that the data service has, in the order in which they came; without them the last that was exchanged counts
 * @param exchanged the last version here that the data service has or had, as far as the device knows
 */
export function joinVersions(
  here: Row[],
  other: ServerRow,
  there: ServerRow[],
  exchanged: Row | undefined,
  columns: Column[],
): Row | null {
  const own = here.find(({ _STATUS }) => _STATUS === 'Active');
  if (!own || isEnd(other) || here.some((version) => isSameVersion(version, other))) return null;
  const place = there.findIndex((version) => isSameVersion(version, other));
  const held = thoseThatHeld(there.slice(0, Math.max(place, 0)));
  const isHere = (version: Row) => here.some((each) => isSameVersion(each, version));
  // Here and there, the same value may have another form: each side is compared with its own.
  const start = held.findLastIndex(isHere);
  const last = other._RETIREDBY ? undefined : exchanged;
  const common = start < 0 ? last : here.find((version) => isSameVersion(version, held[start]));
  if (!common) return null;
  const since = here.filter((version) => version !== own && timeOf(version) > timeOf(common));
  since.sort((one, another) => timeOf(one) - timeOf(another));
  const changedHere = changesOf([common, ...since, own], columns);
  const changedThere = changesOf([...(start < 0 ? [common] : held.slice(start)), other], columns);

  const isTheirs = ({ name }: Column) => {
    const time = changedThere.get(partOf(name));
    return time !== undefined && time > (changedHere.get(partOf(name)) ?? 0);
  };
  const isOwn = (column: Column) => changedHere.has(partOf(column.name)) && !isTheirs(column);
  const values = columns.filter(({ name }) => !MARKS.test(name));
  // Of two versions of the same time, the one that is stored last holds.
  const holdsOther = !other._RETIREDBY && timeOf(other) >= timeOf(own);
  const isLost = (column: Column) =>
    (holdsOther ? isOwn(column) : isTheirs(column)) &&
    !isSameValue(column.type, own[column.name], column.write(other[column.name]));
  if (!values.some(isLost)) return null;
  const _CREATEDDATE = timeAfter(own, other);
  if (!_CREATEDDATE) return null;
  const taken = values.filter(isTheirs).map(({ name, write }) => [name, write(other[name])]);
  return { ...own, ...Object.fromEntries(taken), _CREATEDDATE };
}

/**
 * What was entered on this device and somebody else didn't know of when he deleted the record: the fields in which his version still holds
 * what was there before.
 *
 * @param own the version of this device that held last
 * @param there all versions that the data service has of the record; `isOwn` tells those that were made here
 */
export function changesUnseenBy(
  end: ServerRow,
  own: Row,
  there: ServerRow[],
  isOwn: (version: Row) => boolean,
  columns: Column[],
): Row | null {
  const earlier = there.filter(
    (version) =>
      !isSameVersion(version, end) && !isSameVersion(version, own) && timeOf(version) <= timeOf(own),
  );
  earlier.sort((one, another) => timeOf(one) - timeOf(another));
  const former = earlier.findLast((version) => !isOwn(version)) ?? earlier[0];
  if (!former) return null;
  // There, a photo has got another name than here.
  const sent = there.find((version) => isSameVersion(version, own));
  const unseen = columns.filter(({ name, type, write }) => {
    const isOwnValue = (value: unknown) =>
      isSameValue(type, sent ? write(sent[name]) : own[name], write(value));
    const isKnownThere = (version: ServerRow) => isSameValue(type, write(version[name]), write(end[name]));
    return (
      !MARKS.test(name) && !isOwnValue(former[name]) && !isOwnValue(end[name]) && earlier.some(isKnownThere)
    );
  });
  return unseen.length > 0 ? Object.fromEntries(unseen.map(({ name }) => [name, own[name]])) : null;
}
