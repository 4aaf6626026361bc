/**
 * What a request holds, and what the service's answer says about it. A request is a value: the text of a `Request`
 * document, with one element per edit (`Insert`, `Update`, `Delete`) around the edited row.
 */

import { listOf, type ServerRow } from '../foundation/connection/types.ts';
import { getNodeXml, getXmlDom } from '../foundation/util/xml.ts';
import { recordName } from '../records/key-fields.ts';
import type { DraftMark } from './drafts/draft-marks.ts';
import type { RowOutcome } from './edit-client.ts';

/** Edits as a transaction client sends them. */
export interface TransactionRequest {
  /** The whole request document, under the version it was made in. */
  xml: string;
  /** The resource whose temporary folder the request goes to; empty when there is none. */
  temporaryResourceName: string;
  useStagingFolder?: boolean;
  /** It was written before its layers were described, and may hold what they have no field for. */
  isUndescribed?: boolean;
  /** Its new records of which an earlier edit may have reached the service, as they were then; by the keys of `keyOf`. */
  takenIn?: string[];
  /** Of the drafts that it stores, one for each of their edits. */
  marks?: DraftMark[];
  /** Photos and recordings for which ids stand in the text. */
  contents?: ReadonlyMap<string, string>;
}

export interface RequestRow {
  action: string;
  resource: string;
  row: Element;
}

/** The root of a request's document; null for a text that is none. */
export function requestRoot(xml: string): Element | null {
  const root = getXmlDom(xml)?.documentElement;
  return root?.nodeName === 'Request' ? root : null;
}

export function rowsOf(root: Element): RequestRow[] {
  return [...root.children].flatMap((action) =>
    [...action.children]
      .filter((row) => row.nodeName === 'Row')
      .map((row) => ({ action: action.nodeName, resource: action.getAttribute('resource') ?? '', row })),
  );
}

/** The id by which the service knows the row's record; a new record is named after its session and number. */
export function recordIdOf(row: Element): string | null {
  const id = row.getAttribute('_QEL_ID');
  if (id) return id;
  const [session, sequence] = [row.getAttribute('_SESSIONID'), row.getAttribute('_RECSEQ')];
  return session && sequence ? `${session}_${sequence}` : null;
}

/** The request with only those of its rows that the filter wants; null when none is left. */
export function requestWith(
  xml: string,
  isWanted: (row: RequestRow, index: number) => boolean,
): string | null {
  const root = requestRoot(xml);
  if (!root) return null;
  rowsOf(root).forEach((entry, index) => {
    if (isWanted(entry, index)) return;
    const action = entry.row.parentElement!;
    entry.row.remove();
    if (action.childElementCount === 0) action.remove();
  });
  return root.childElementCount > 0 ? getNodeXml(root) : null;
}

/** What names a record. */
export const IDENTITY = ['_QEL_ID', '_SESSIONID', '_RECSEQ'];

/** Whether anything is left of a row without these fields. */
export function bringsMoreThan(fields: readonly string[], { action, row }: RequestRow): boolean {
  return (
    action !== 'Update' ||
    row.getAttributeNames().some((name) => !IDENTITY.includes(name) && !fields.includes(name))
  );
}

/** Names a row's record among those of all layers. Null for one that the service will name. */
export function keyOf({ resource, row }: Omit<RequestRow, 'action'>): string | null {
  const id = recordIdOf(row);
  return id && recordName(resource, id);
}

const known = new WeakMap<{ xml: string }, { xml: string; keys: Set<string> }>();

/** The records that an edit is about. They are read from its text once: hundreds of edits may be compared with each other. */
export function recordsOf(edit: { xml: string }): ReadonlySet<string> {
  const kept = known.get(edit);
  if (kept?.xml === edit.xml) return kept.keys;
  const root = requestRoot(edit.xml);
  const keys = new Set((root ? rowsOf(root) : []).map(keyOf).filter((key) => key !== null));
  known.set(edit, { xml: edit.xml, keys });
  return keys;
}

export function shareRecords(edit: { xml: string }, other: { xml: string }): boolean {
  const keys = recordsOf(other);
  return [...recordsOf(edit)].some((key) => keys.has(key));
}

interface Outcome {
  /** The member of the answer that it stands in: the action, as far as the service names it. */
  action: string;
  row: ServerRow;
}

function outcomesIn(answer: any): Outcome[] {
  if (!answer || typeof answer !== 'object') return [];
  return Object.entries(answer.Response ?? {}).flatMap(([action, entries]) =>
    action === 'versionId'
      ? []
      : listOf<any>(entries as any).flatMap((entry) =>
          listOf<ServerRow>(entry?.Row).map((row) => ({ action, row })),
        ),
  );
}

const refusalOf = ({ row }: Outcome): string | null =>
  row.status === 'fail' ? String(row.message ?? 'No reason was given.') : null;

/** What is said of an answer that doesn't name an outcome for every row. */
export const UNCLEAR_ANSWER = 'The answer does not say what was written.';

/**
 * The service's words about each row of a request, null for a written one. Undefined when the answer doesn't name an
 * outcome for every row: then nothing is known about any of them.
 */
export function readOutcomes(rows: RequestRow[], answer: unknown): RowOutcome[] | undefined {
  const outcomes = outcomesIn(answer);
  if (!answer || typeof answer !== 'object' || !('Response' in answer) || outcomes.length < rows.length) {
    return undefined;
  }
  const refused = outcomes.filter((outcome) => refusalOf(outcome) !== null);
  if (refused.length === 0) return rows.map(() => null);

  const byAction = (name: string) => outcomes.filter(({ action }) => action === name);
  const positions = new Map<string, number>();
  const words = rows.map(({ action, row }) => {
    const position = positions.get(action) ?? 0;
    positions.set(action, position + 1);
    const own = byAction(action);
    if (own.length === rows.filter((other) => other.action === action).length)
      return refusalOf(own[position]);
    const sequence = row.getAttribute('_RECSEQ');
    const echo = refused.find((outcome) => sequence && String(outcome.row._RECSEQ) === sequence);
    return echo ? refusalOf(echo) : null;
  });
  // Refusals that fit no row may concern any of them.
  return words.some((text) => text !== null) ? words : rows.map(() => refusalOf(refused[0]));
}

/** What an edit becomes when an earlier one of the same record was set aside: from the earlier to the later action. */
const JOINED: Record<string, Record<string, string>> = {
  Insert: { Insert: 'Insert', Update: 'Insert', Delete: 'Delete' },
  Update: { Insert: 'Update', Update: 'Update', Delete: 'Delete' },
  Delete: { Insert: 'Update', Update: 'Update', Delete: 'Delete' },
};

/** Puts the row below an element of another action, in its place. */
export function rename({ action, resource, row }: RequestRow, newAction: string): void {
  if (action === newAction) return;
  const holder = row.parentElement!;
  const renamed = row.ownerDocument.createElement(newAction);
  renamed.setAttribute('resource', resource);
  holder.before(renamed);
  renamed.append(row);
  if (holder.childElementCount === 0) holder.remove();
}

/** The request with those of its inserts as updates that the list marks. */
export function insertsAsUpdates(xml: string, areMarked: boolean[]): string {
  const root = requestRoot(xml)!;
  rowsOf(root).forEach((entry, index) => {
    if (areMarked[index] && entry.action === 'Insert') rename(entry, 'Update');
  });
  return getNodeXml(root);
}

function takeOver(row: Element, earlier: Element): void {
  for (const { name, value } of earlier.attributes)
    if (!row.hasAttribute(name)) row.setAttribute(name, value);
  const names = new Set([...row.children].map((child) => child.getAttribute('Name')));
  for (const child of [...earlier.children]) {
    if (!names.has(child.getAttribute('Name'))) row.append(row.ownerDocument.importNode(child, true));
  }
}

/**
 * Lets a request take in the rows of an earlier one that was set aside: a corrected note goes out as the new note that it
 * still is. `rest` is what the earlier request still holds. Undefined when the two have no record in common.
 */
export function joinRequests(
  xml: string,
  earlierXml: string,
): { xml: string; rest: string | null } | undefined {
  const [root, earlier] = [requestRoot(xml), requestRoot(earlierXml)];
  if (!root || !earlier) return undefined;
  const open = new Map(rowsOf(earlier).map((entry) => [keyOf(entry), entry]));
  const taken = new Set<string>();
  for (const entry of rowsOf(root)) {
    const key = keyOf(entry);
    const before = key ? open.get(key) : undefined;
    const action = before && JOINED[before.action]?.[entry.action];
    if (!key || !before || !action) continue;
    taken.add(key);
    open.delete(key);
    if (action !== 'Delete') takeOver(entry.row, before.row);
    rename(entry, action);
  }
  if (taken.size === 0) return undefined;
  return { xml: getNodeXml(root), rest: requestWith(earlierXml, (entry) => !taken.has(keyOf(entry) ?? '')) };
}
