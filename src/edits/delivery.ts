/**
 * One try to bring changes to the data service: in an open edit version, with their photos and recordings, until each row has
 * an outcome. The queue of edits goes this way, and so does whoever has a queue of their own.
 */
import {
  errorMessage,
  type IRemoteConnection,
  isOffline,
  isRefusal,
  isSessionExpired,
  isTimeout,
  isTooLarge,
} from '../foundation/connection/types.ts';
import { getConnectionId } from '../foundation/util/basics.ts';
import { error as logError } from '../foundation/util/log.ts';
import type { ResourceMetadata } from '../records/record-output.ts';
import { noteArrival } from './drafts/draft-marks.ts';
import type { RowOutcome } from './edit-client.ts';
import { fitToLayers, lostFieldsOf, withoutFields } from './layer-fields.ts';
import { detachMedia, holdsMedia, type MediaSources, mediaIdsIn, readMedia } from './media/media.ts';
import { findLackOfRoom, onlyFields, sparedFieldsOf, withoutSectionMedia } from './media/section-media.ts';
import type { StoredEdit } from './queue/edit-journal.ts';
import type { OpenTry } from './queue/open-tries.ts';
import {
  describeLayer,
  hasArrived,
  isVersionOpen,
  openVersion,
  sendRequest,
} from './queue/service-questions.ts';
import { findResource } from './request-draft.ts';
import {
  keyOf,
  type RequestRow,
  requestRoot,
  requestWith,
  rowsOf,
  type TransactionRequest,
} from './request-rows.ts';
import type { TransactionClient } from './transaction-client.ts';

/** What has become of a row. */
export interface RowFate {
  /** Why it was not written; null when the service has it. */
  refusal: RowOutcome;
  /** The service has it from an earlier try, whose answer was lost. */
  wasThere?: boolean;
  /** Its photo or recording can't be read any more, or doesn't fit into its field: it was not sent. */
  isIncomplete?: boolean;
  /** The layer has no room for its photos. */
  isTight?: boolean;
}

/**
 * Either every row has its fate, or nothing is known of any: then it has to be sent again. With `isOnlyThis` the service
 * answers everything else, so that the request itself may be what breaks its way.
 */
export type Delivery = Delivered | Undelivered;

interface Delivered {
  answer: unknown;
  fates: RowFate[];
  /** The service has refused the request as a whole; a single row may be the reason. */
  isRefusedAsWhole?: boolean;
}

interface Undelivered {
  failure: unknown;
  isOnlyThis: boolean;
  /** There is no edit version, and the service gives none. */
  isWithoutVersion?: boolean;
}

/** An outcome for each row, or one refusal for all of them. */
type Sent = { answer: unknown; outcomes: RowOutcome[] } | { answer: unknown; refusal: string } | Undelivered;

interface DeliveredRequest extends TransactionRequest {
  /** Photos and recordings for which ids stand in the text. */
  media?: MediaSources;
  /** It went out before, and no answer came: the service may have it. */
  wasSent?: boolean;
  /** This try, where its owner counts what goes out. */
  openTry?: OpenTry;
}

/** Why the data service takes nothing though it can be reached; null when it can't, or wants a login. */
export function troubleOf(failure: unknown): string | null {
  const isOutOfReach = isOffline(failure) || isTimeout(failure) || isSessionExpired(failure);
  return isOutOfReach ? null : errorMessage(failure);
}

const NO_ANSWER = 'The service does not say whether it has the record.';

async function findVersion(client: TransactionClient): Promise<Undelivered | undefined> {
  let opening: Promise<void>;
  do {
    opening = client.opening;
    await opening;
    if (client.hasActiveVersion()) return undefined;
    // Somebody else who has waited may ask for one already.
  } while (opening !== client.opening);
  const failure = await openVersion(client);
  return failure === undefined ? undefined : { failure, isOnlyThis: false, isWithoutVersion: true };
}

/** Whether the service answers, and takes edits. */
export async function isTakingEdits(client: TransactionClient): Promise<boolean> {
  return (await findVersion(client)) === undefined && (await isVersionOpen(client)) === true;
}

/** The text of a request as its layers want it. Their descriptions may only come now. */
async function fitted(
  request: DeliveredRequest,
  connection: IRemoteConnection,
  client: TransactionClient,
): Promise<string | Undelivered> {
  if (!request.isUndescribed) return request.xml;
  const names = new Set(rowsOf(requestRoot(request.xml)!).map(({ resource }) => resource));
  const layers = new Map<string, ResourceMetadata | undefined>();
  try {
    for (const name of names) layers.set(name, await describeLayer(name, connection, request));
  } catch (failure) {
    return { failure, isOnlyThis: (await isVersionOpen(client)) === true };
  }
  return fitToLayers(request.xml, layers);
}

/** Photos and recordings that their row may have to go without, as a request of their own. */
export type SparedMedia = Pick<StoredEdit, 'xml' | 'media' | 'unkept' | 'title'>;

/** What the owner of a request does for its delivery. */
interface Owner {
  /** Gives the content of a photo or recording by its id. */
  contentOf(id: string): Promise<string>;
  /** Hears of the edit version that the request is about to go into, and may take its time. */
  beforeSending?(versionId: string): Promise<void>;
  /**
   * Keeps what a row goes without, before it goes: its answer may never come. With `isFinal` there is no use in another try. Gives
   * the way to forget it again.
   */
  spare(media: SparedMedia, words: string, isFinal: boolean): Promise<() => void>;
}

/** Sends the request in a version that is open, and asks what a failure means. */
async function sendInVersion(
  client: TransactionClient,
  request: TransactionRequest,
  { beforeSending }: Owner,
): Promise<Sent> {
  for (let isRenewed = false; ; isRenewed = true) {
    const missing = await findVersion(client);
    if (missing) return missing;
    await beforeSending?.(client.getVersionId()!);
    const report = await sendRequest(client, request);
    if (!('failure' in report)) return report;
    const { failure } = report;
    if (isSessionExpired(failure) || isTooLarge(failure)) return { failure, isOnlyThis: isTooLarge(failure) };
    // Nothing is ever given up on the word of a line that is down, or of a version that is over.
    const isOpen = await isVersionOpen(client);
    if (isOpen && isRefusal(failure)) return { answer: failure, refusal: errorMessage(failure) };
    // Without an answer it may have arrived before the version was over.
    if (isOpen !== false || isRenewed || !isRefusal(failure)) return { failure, isOnlyThis: isOpen === true };
  }
}

/** Why a row can't be sent: its photo or recording is gone. Undefined when all is there. */
type Complaint = (row: RequestRow) => string | undefined;

async function readContents(
  { xml, media }: DeliveredRequest,
  { contentOf }: Owner,
): Promise<{ contents: Map<string, string>; complaintOf: Complaint }> {
  const contents = new Map<string, string>();
  const missing = new Map<string, string>();
  for (const id of mediaIdsIn(xml, media)) {
    try {
      contents.set(id, await contentOf(id));
    } catch (failure) {
      logError(failure);
      missing.set(id, errorMessage(failure));
    }
  }
  const complaintOf: Complaint = ({ row }) => [...missing].find(([id]) => holdsMedia(row, id))?.[1];
  return { contents, complaintOf };
}

/** A request on its way. */
interface Way {
  request: DeliveredRequest;
  rows: RequestRow[];
  /** What has become of each row so far. */
  fates: RowFate[];
  contents: Map<string, string>;
  connection: IRemoteConnection;
  client: TransactionClient;
  owner: Owner;
}

/** Sends some rows of the text, and notes their fates. */
async function sendRows(
  text: string,
  areWanted: boolean[],
  { request, rows, fates, contents, connection, client, owner }: Way,
): Promise<Undelivered | Omit<Delivered, 'fates'>> {
  const xml = requestWith(text, (_row, index) => areWanted[index]);
  if (xml === null) return { answer: null };
  const sent = await sendInVersion(client, { ...request, xml, contents }, owner);
  if ('failure' in sent) return sent;
  const outcomes = 'outcomes' in sent ? [...sent.outcomes] : [];
  for (const [index, row] of rows.entries()) {
    if (!areWanted[index]) continue;
    const refusal = 'refusal' in sent ? sent.refusal : (outcomes.shift() ?? null);
    fates[index] = { refusal };
    if (refusal === null) continue;
    const key = keyOf(row) ?? '';
    const isThere = await hasArrived(row, connection, request.temporaryResourceName, {
      wasSent: request.wasSent || request.takenIn?.includes(key) === true,
      ownVersion: request.openTry?.earlier[key] ? null : client.getVersionId(),
    });
    if (isThere === null) return { failure: new Error(NO_ANSWER), isOnlyThis: true };
    if (isThere) fates[index] = { refusal: null, wasThere: true };
  }
  return { answer: sent.answer, ...('refusal' in sent && { isRefusedAsWhole: true }) };
}

/** What rows may go without: for each row its fields, and how they are taken out of the text. */
interface Ballast {
  fields: readonly (readonly string[])[];
  takeOut: (text: string, fields: readonly (readonly string[])[]) => string;
  /** Why the rest goes alone, and whether there is no use in another try. */
  reasonOf: (index: number) => { words: string; isFinal: boolean };
}

const isOpen = ({ refusal, isIncomplete }: RowFate) => refusal !== null && !isIncomplete;

/** Sends refused rows once more without their ballast, which their owner keeps. Nothing where none of them has any. */
async function sendWithout(
  { fields, takeOut, reasonOf }: Ballast,
  text: string,
  isRefusedAsWhole: boolean,
  way: Way,
): Promise<ReturnType<typeof sendRows> | undefined> {
  const { request, rows, fates, owner } = way;
  const areHeavy = fields.map(({ length }) => length > 0);
  if (!areHeavy.includes(true)) return undefined;
  const forget: (() => void)[] = [];
  for (const index of fates.keys()) {
    const given = fields[index].filter((name) => rows[index].row.getAttribute(name));
    if (given.length === 0) continue;
    const xml = onlyFields(text, index, given);
    const media = Object.fromEntries(mediaIdsIn(xml, request.media).map((id) => [id, request.media![id]]));
    const title = rows[index].row.getAttribute('_DESCRIPTOR') ?? undefined;
    const { words, isFinal } = reasonOf(index);
    forget[index] = await owner.spare({ xml, media, title }, words, isFinal);
  }
  const areWanted = fates.map((fate, index) => areHeavy[index] || (isRefusedAsWhole && isOpen(fate)));
  const sent = await sendRows(takeOut(text, fields), areWanted, way);
  // It wasn't for them.
  if (!('failure' in sent)) for (const index in forget) if (fates[index].refusal !== null) forget[index]();
  return sent;
}

function mediaBallast({ rows, fates }: Way): Ballast {
  return {
    fields: rows.map((row, index) => (isOpen(fates[index]) ? sparedFieldsOf(row) : [])),
    takeOut: withoutSectionMedia,
    reasonOf: (index) => ({ words: fates[index].refusal!, isFinal: fates[index].isTight === true }),
  };
}

async function lostBallast({ rows, fates, connection, request }: Way): Promise<Ballast> {
  const refused = rows.filter((_row, index) => isOpen(fates[index]));
  const lost = refused.length > 0 ? await lostFieldsOf(refused, connection, request) : [];
  const fields = rows.map((row) => lost[refused.indexOf(row)] ?? []);
  const wordsFor = (index: number) => {
    const former = findResource(rows[index].resource, getConnectionId(connection) ?? '')?.getFields(
      true,
      true,
    );
    const labels = fields[index].map((name) => `"${former?.[name]?.label ?? name}"`);
    return `The data service has no place for ${labels.join(', ')} any more.`;
  };
  return {
    fields,
    takeOut: withoutFields,
    reasonOf: (index) => ({ words: wordsFor(index), isFinal: true }),
  };
}

/** What is known of the rows before they go out: a refused one can't, or not with all that it holds. */
async function judgeRows(
  rows: RequestRow[],
  request: DeliveredRequest,
  contents: Map<string, string>,
  complaintOf: Complaint,
  connection: IRemoteConnection,
): Promise<RowFate[]> {
  const fates: RowFate[] = [];
  for (const row of rows) {
    const complaint = complaintOf(row);
    const lack = complaint ? null : await findLackOfRoom(row, contents, connection, request);
    if (complaint || (lack && sparedFieldsOf(row).length === 0))
      fates.push({ refusal: complaint ?? lack, isIncomplete: true });
    else fates.push(lack ? { refusal: lack, isTight: true } : { refusal: null });
  }
  return fates;
}

/**
 * Sends a request as its layers want it. What is refused goes out once more without what may be the reason: photos in sections, then
 * fields that its layer has no longer.
 */
export async function deliver(
  request: DeliveredRequest,
  connection: IRemoteConnection,
  owner: Owner,
): Promise<Delivery> {
  const client = connection.getTransactionClient()!;
  // Out of reach, nobody has to know whether the photos are there.
  const missing = await findVersion(client);
  if (missing) return missing;
  const text = await fitted(request, connection, client);
  if (typeof text !== 'string') return text;
  const { contents, complaintOf } = await readContents({ ...request, xml: text }, owner);
  const rows = rowsOf(requestRoot(text)!);
  const fates = await judgeRows(rows, request, contents, complaintOf, connection);
  const way: Way = { request, rows, fates, contents, connection, client, owner };
  const isAlone = rows.length === 1;
  let sent = await sendRows(
    text,
    fates.map(({ refusal }) => refusal === null),
    way,
  );
  if ('failure' in sent) {
    if (!isAlone || !isTooLarge(sent.failure)) return sent;
    fates[0] = { refusal: errorMessage(sent.failure) };
  }
  for (const findBallast of [mediaBallast, lostBallast]) {
    const isWhole = 'isRefusedAsWhole' in sent && sent.isRefusedAsWhole === true;
    const next = await sendWithout(await findBallast(way), text, isWhole, way);
    if (next) sent = isWhole || isAlone ? next : { ...next, isRefusedAsWhole: undefined };
    if ('failure' in sent) return sent;
  }

  const there = requestWith(text, (_row, index) => fates[index].wasThere === true);
  if (there !== null) client.announceWritten(there);
  // Before the edit leaves the device: its draft may still be there.
  if (request.marks && fates.every(({ refusal }) => refusal === null))
    await noteArrival(request.marks).catch(logError);
  return { ...sent, fates };
}

/**
 * Delivers a request that stands for itself: its photos and recordings are read from where they lie. `spare` keeps those that their
 * rows go without.
 */
export function deliverRequest(
  request: TransactionRequest,
  connection: IRemoteConnection,
  spare: Owner['spare'],
): Promise<Delivery> {
  const { xml, media, contents } = detachMedia(request.xml);
  return deliver({ ...request, xml, media }, connection, {
    contentOf: async (id) => contents.get(id) ?? readMedia(media[id]),
    spare: (spared, words, isFinal) => {
      const unkept = [...contents].filter(([id]) => spared.media?.[id]);
      return spare({ ...spared, unkept: Object.fromEntries(unkept) }, words, isFinal);
    },
  });
}
