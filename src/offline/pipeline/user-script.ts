import {
  callForRows,
  getScriptModule,
  scriptModules,
} from '../../foundation/connection/scripts/script-modules.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { changeable } from '../../platform/scripts/script-host.ts';
import { Record } from '../../records/record.ts';
import type { Passed, PipelineRecord, RecordProcessor } from './types.ts';

interface UserScriptParameters {
  /** Path of the script on the data service. */
  src: string;
  /** For the script itself. */
  params?: object | null;
}

type Continuation = (record: Passed) => void;
type Signal = [totalRecords: number, done: (failure?: unknown) => void];

/** Scripts call a record's own methods, and change plain rows in place. */
const handedOver = (record: Passed): unknown =>
  record === null || record instanceof Record ? record : changeable(record);

/**
 * Has a script of the data service process the records. While the script is on its way they wait; when it can't be had,
 * or doesn't start, none of them passes and the chain ends with the error.
 */
export class UserScript implements RecordProcessor {
  scriptPath: string;
  params: object;
  module: any = null;
  _ready = false;
  _pendingProcesses: { record: Passed; next: Continuation }[] = [];
  _pendingSignal: Signal | null = null;
  _error: Error | null = null;

  /** Scripts are shared by their file names. One that is there already is started at once, and may fail at once. */
  constructor({ src, params }: UserScriptParameters, fileName?: string) {
    this.scriptPath = src;
    this.params = params ?? {};
    const name = fileName ?? String(src).slice(String(src).lastIndexOf('/') + 1);
    if (scriptModules.has(name)) {
      this.start(scriptModules.get(name));
      if (this._error) throw this._error;
      return;
    }
    getScriptModule(name, src).then(
      (module) => this.start(module),
      (failure) => this.fail(failure),
    );
  }

  private start(module: any): void {
    this.module = module;
    try {
      if (module.init) module.init(this.params);
    } catch (failure) {
      this.fail(failure);
      return;
    }
    this._ready = true;
    const waiting = this._pendingProcesses;
    this._pendingProcesses = [];
    for (const { record, next } of waiting) this.process(record, next);
    const signal = this._pendingSignal;
    this._pendingSignal = null;
    if (signal) this.signal(...signal);
  }

  private fail(failure: any): void {
    const reason = failure?.message ?? failure?.Response?.Error?.message ?? failure;
    this._error = new Error(`Error occured in UserScript Constructor :${reason}`, { cause: failure });
    logError(this._error);
    // The chain hears of the failure before its last record arrives, or it would end as if all had gone well.
    this._pendingSignal?.[1](this._error);
    this._pendingSignal = null;
    for (const { next } of this._pendingProcesses) next(null);
    this._pendingProcesses = [];
  }

  getRequiredFields(callback: (fieldNames: string[]) => void): void {
    callback([]);
  }

  process(record: Passed, next: Continuation): void {
    if (this._error) {
      next(null);
    } else if (!this._ready) {
      this._pendingProcesses.push({ record, next });
    } else if (this.module.isUserDefined) {
      if (record) this.module.processRecord(handedOver(record));
      next(record);
    } else {
      this.module.processRecord(handedOver(record), (passed?: PipelineRecord | null) => next(passed ?? null));
    }
  }

  processAll(records: readonly Passed[]): Passed[] | undefined {
    if (!this._ready || !this.module.isUserDefined) return undefined;
    const present = records.filter((record) => record !== null);
    if (present.some((record) => record instanceof Record)) return undefined;
    if (present.length > 0) callForRows(this.module, 'processRecord', present);
    return records as Passed[];
  }

  signal(totalRecords: number, done: (failure?: unknown) => void): void {
    if (this._error) done(this._error);
    else if (!this._ready) this._pendingSignal = [totalRecords, done];
    else if (this.module.signal) this.module.signal(totalRecords, () => done());
    else done();
  }

  dispose(): unknown {
    return this._ready && this.module.dispose ? this.module.dispose() : undefined;
  }
}

/** Links records to rows of other resources, which only the data service can do. */
export class AttributeLinker {
  constructor(_params?: unknown) {
    throw new Error('AttributeLinker is not available on the device');
  }
}
