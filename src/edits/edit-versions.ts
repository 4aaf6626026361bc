import type { ErrorCallback, IConnection, SuccessCallback } from '../foundation/connection/types.ts';
import { getGuid } from '../foundation/util/basics.ts';
import { callSafely } from '../foundation/util/call-safely.ts';
import { keepText, pageStorage } from '../foundation/util/page-storage.ts';
import { NUMBER_LIMIT, needsNumbers, reserveNumbers } from './records/record-numbers.ts';

/** Texts that describe a version. */
export const TransactionDescriptions = { USESLOCALSTORAGE: 'UsesLocalStorage' } as const;

/** Which part of the app a version was made by. */
export const TransactionNames = {
  /** At its start, for the edits that go to the data service. */
  APP: 'Quarro App',
  /** For the edits that are written on the device. */
  DEVICE: 'MeridaxDashboard',
} as const;

/** What an edit or a discard was about: handed to the observers of a transaction. */
export interface ActionEntry {
  action: string;
  resource: string;
  recordKeys?: string[];
}

export type TransactionEvent = 'transactionComplete' | 'transactionFailed';

/**
 * Local storage keeps the next record sequence here. New records are named after their session and this number. A start
 * without a network goes on with the last session, so the number only grows, whatever session it is.
 */
export const SEQUENCE_KEY = 'recordSequence';

function query(values: Record<string, unknown>): string {
  return Object.entries(values)
    .map(([name, value]) => `${name}=${encodeURIComponent(String(value ?? null))}`)
    .join('&');
}

/** Makes an edit version, or ends one, as `action` says. */
export function askVersionService(
  connection: IConnection,
  values: Record<string, unknown>,
  onSuccess?: SuccessCallback,
  onError?: ErrorCallback,
): void {
  connection.getJson(
    `${connection.getBaseUrl()}version.aspx?${query(values)}`,
    (answer: any) => onSuccess?.(answer),
    (failure) => onError?.(failure),
  );
}

/**
 * The edit version of a connection: the service writes edits into it, apart from the published data, until it is
 * published. While there is one, every request address of the connection carries its id, so that reads see the edits.
 */
export class EditVersions {
  protected versionId: string | null = null;
  protected instantActive = false;
  protected sequence = 1;
  /** The numbers that follow belong to this page alone. */
  private hasOwnNumbers = false;
  protected versionSequence = 1;
  /** Ends when the version that was asked for last is there, or is not given. Edits wait for it. */
  opening: Promise<void> = Promise.resolve();
  private readonly observers = new Map<string, Map<string, (actions: ActionEntry[]) => void>>();

  constructor(protected readonly connection: IConnection) {}

  addCallback(event: TransactionEvent, callback: (actions: ActionEntry[]) => void): string | undefined {
    if (typeof event !== 'string' || !event || typeof callback !== 'function') return undefined;
    const id = getGuid();
    if (!this.observers.has(event)) this.observers.set(event, new Map());
    this.observers.get(event)!.set(id, callback);
    return id;
  }

  removeCallback(event: TransactionEvent, id?: string): void {
    if (id == null) this.observers.delete(event);
    else this.observers.get(event)?.delete(id);
  }

  protected announce(event: TransactionEvent, actions: ActionEntry[]): void {
    for (const callback of [...(this.observers.get(event)?.values() ?? [])]) callSafely(callback, actions);
  }

  getInstantActive(): boolean {
    return this.instantActive;
  }

  setInstantActive(flag: boolean): void {
    this.instantActive = flag;
  }

  getVersionId(): string | null {
    return this.versionId;
  }

  setVersionId(id: string | null): void {
    this.versionId = id;
  }

  hasActiveVersion(): boolean {
    return Boolean(this.versionId);
  }

  getSequenceId(): number {
    if (!this.hasOwnNumbers) this.sequence = Math.max(this.sequence, this.keptSequence());
    return this.sequence;
  }

  /** What local storage knows of the pages so far. */
  private keptSequence(): number {
    const kept = Number(pageStorage()?.getItem(SEQUENCE_KEY));
    return kept < NUMBER_LIMIT ? kept : 1;
  }

  getNextSequenceId(): number {
    const sequence = this.getSequenceId();
    this.setSequenceId(sequence + 1);
    if (this.hasOwnNumbers && needsNumbers(sequence)) this.reserveNumbers();
    return sequence;
  }

  /** A number below that of the device is none to go on with. */
  setSequenceId(sequence: number): void {
    this.sequence = Math.max(sequence, this.getSequenceId());
    const kept = Math.max(this.sequence, this.keptSequence());
    // A text that never grows finds room in a full storage too.
    keepText(SEQUENCE_KEY, String(kept).padStart(9, '0'));
  }

  /** From now on, new records get numbers that no other page gives. `used` are numbers of records that the device knows. */
  async reserveNumbers(...used: number[]): Promise<void> {
    const first = await reserveNumbers(this.getSequenceId() - 1, ...used);
    this.hasOwnNumbers = true;
    this.setSequenceId(first);
  }

  createVersion(
    name?: string,
    desc?: string,
    onSuccess?: () => void,
    onError?: ErrorCallback,
    recSeq?: number,
  ): void {
    const sequence = recSeq ?? this.versionSequence;
    this.versionSequence = sequence + 1;
    const action = this.instantActive ? 'createAndCheckIn' : 'create';
    let end = () => {};
    this.opening = new Promise((resolve) => {
      end = resolve;
    });
    const fail: ErrorCallback = (failure) => {
      end();
      onError?.(failure);
    };
    askVersionService(
      this.connection,
      { _qel_debug: true, action, recSeq: sequence, name, desc },
      (answer) => {
        const id = answer?.Response?.versionId;
        if (!id) {
          fail('version.aspx: the answer holds no version.');
          return;
        }
        this.versionId = String(id);
        end();
        onSuccess?.();
      },
      fail,
    );
  }

  /** Keeps the version id in a file of the service, so that a later run can go on in the same version. */
  saveVersion(filePath: string, onSuccess?: () => void, onError?: () => void): void {
    this.connection.getJson(
      `PutFile.aspx?${query({ FILE: filePath, DATA: this.versionId })}`,
      () => onSuccess?.(),
      () => onError?.(),
    );
  }

  /** Takes up the version whose id stands in the file, when the service still has it open. */
  getActiveVersion(filePath: string, onSuccess?: () => void, onError?: () => void): void {
    const fail = () => {
      this.versionId = null;
      onError?.();
    };
    this.connection.getJson(
      `GetFile.aspx?${query({ FILE: filePath })}`,
      (text: unknown) => {
        // The file holds nothing but the id, which a reader of JSON would take for a number.
        this.versionId = String(text ?? '').trim();
        this.askWhetherActive(this.versionId, (isActive) => (isActive ? onSuccess?.() : fail()), fail);
      },
      fail,
    );
  }

  private askWhetherActive(
    versionId: string | null,
    onAnswer: (isActive: boolean) => void,
    onError: ErrorCallback,
  ): void {
    this.connection.getJson(
      `GetVersionInfo.aspx?${query({ status: 'ACTIVE', versionId })}`,
      (answer: any) => {
        const count = Number.parseInt(answer?.Response?.Results?.totalRecords, 10);
        if (Number.isNaN(count)) onError('GetVersionInfo.aspx: the answer says nothing about the version.');
        else onAnswer(count > 0);
      },
      onError,
    );
  }

  /** Asks whether the service still takes edits into the current version. When it doesn't, there is none any more. */
  checkVersion(onAnswer: (isActive: boolean) => void, onError: ErrorCallback): void {
    const { versionId } = this;
    const answer = (isActive: boolean) => {
      if (!isActive && this.versionId === versionId) this.versionId = null;
      onAnswer(isActive);
    };
    if (versionId) this.askWhetherActive(versionId, answer, onError);
    else answer(false);
  }

  discardVersion(onSuccess?: SuccessCallback, onError?: ErrorCallback): void {
    this.endVersion('discard', onSuccess, onError);
  }

  suspendVersion(onSuccess?: SuccessCallback, onError?: ErrorCallback): void {
    this.endVersion('suspend', onSuccess, onError);
  }

  publishVersion(onSuccess?: SuccessCallback, onError?: ErrorCallback): void {
    this.endVersion('publish', onSuccess, onError);
  }

  /**
   * The version is over as soon as it is asked for, so that no edit made meanwhile goes into it. When the service does not
   * end it, the client takes it up again, unless it has a new one by then: its edits would be stranded otherwise.
   */
  private endVersion(action: string, onSuccess?: SuccessCallback, onError?: ErrorCallback): void {
    const versionid = this.versionId;
    const fail: ErrorCallback = (error) => {
      if (!this.hasActiveVersion()) this.versionId = versionid;
      onError?.(error);
    };
    const take = (answer: any) => {
      if (answer?.Response === undefined) fail('version.aspx: the answer says nothing about the version.');
      else onSuccess?.(answer);
    };
    askVersionService(this.connection, { action, versionid }, take, fail);
    this.versionId = null;
  }

  /** Takes back the edits of one resource in the current version. */
  discardChanges(resourceName: string, onSuccess?: SuccessCallback, onError?: ErrorCallback): void {
    if (!resourceName) {
      onError?.({ Response: { Error: { message: "'resourceName' must not be null or empty!" } } });
      return;
    }
    const actions = [{ action: 'Discard', resource: resourceName }];
    askVersionService(
      this.connection,
      { action: 'discard', versionid: this.versionId, layers: resourceName },
      (answer) => {
        onSuccess?.(answer);
        this.announce('transactionComplete', actions);
      },
      (error) => {
        onError?.(error);
        this.announce('transactionFailed', actions);
      },
    );
  }

  activateVersion(versionId: string, onSuccess?: () => void, onError?: () => void): void {
    askVersionService(
      this.connection,
      { action: 'activate', versionid: versionId },
      () => onSuccess?.(),
      () => onError?.(),
    );
  }

  assignVersion(versionId: string, onSuccess?: SuccessCallback, onError?: ErrorCallback): void {
    askVersionService(this.connection, { action: 'assign', versionid: versionId }, onSuccess, onError);
  }
}
