import { valueWithContents } from '../../edits/media/media.ts';
import { mediaNamesIn } from '../../edits/media/media-names.ts';
import type { Connection } from '../../foundation/connection/remote-connection.ts';
import { errorMessage, listOf } from '../../foundation/connection/types.ts';
import { remoteConnectionWithId } from '../../foundation/registries/connections.ts';
import { debug, error } from '../../foundation/util/log.ts';
import { pageStorage } from '../../foundation/util/page-storage.ts';
import { writeDateTime } from '../../records/answers/date-texts.ts';
import { RecordSet } from '../../records/record-set.ts';
import { AbstractCommand } from '../base/abstract-command.ts';
import { isPlainObject } from '../base/parameters.ts';

interface ReportParameters {
  /** Address of the report service. */
  HostName: string;
  ConnectionId: string;
  /** Names of the fields to remember on the device: a list, or joined by ",". */
  CacheFields: string | string[];
  /** The key in local storage under which they are remembered. */
  CacheStorage: string;
  [name: string]: any;
}

type Fields = Record<string, unknown>;

const textOf = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value));

/** A value as others can read it: dates as local time, photos and recordings with their contents. */
async function readable(value: unknown): Promise<unknown> {
  if (typeof value === 'string') return (await valueWithContents(value)) ?? value;
  if (value instanceof Date) return Number.isNaN(value.getTime()) ? null : writeDateTime(value);
  if (Array.isArray(value)) return Promise.all(value.map(readable));
  if (!isPlainObject(value)) return value;
  const entries = Object.entries(value).map(async ([name, each]) => [name, await readable(each)] as const);
  return Object.fromEntries(await Promise.all(entries));
}

/**
 * Reports the fields of a record as a new case of the report service, as far as that knows them. `executed` carries whether
 * the case was created.
 */
export class DataReportingCommand extends AbstractCommand<ReportParameters> {
  protected override getDefaultParameters(): ReportParameters {
    return { HostName: '', ConnectionId: 'MX', CacheFields: '', CacheStorage: '_rdi_data' };
  }

  override async exec(recordSet?: unknown): Promise<void> {
    const record = recordSet instanceof RecordSet ? recordSet.getByIndex(0) : undefined;
    if (record) this.executed._notify(await this.report(record.toJSON().record));
    else {
      error('Invalid RecordSet');
      this.executed._notify(false);
    }
  }

  private async report(fields: Fields): Promise<boolean> {
    let known: Fields;
    try {
      const { body } = await this.ask({ op: 'inquiry', objectType: 'Case', serviceName: 'describe' });
      const names = new Set(listOf<{ name: string }>(body.fields).map(({ name }) => name));
      known = Object.fromEntries(Object.entries(fields).filter(([name]) => names.has(name)));
    } catch (failure) {
      debug(failure);
      error('Error in query Salesforce Data');
      return false;
    }
    try {
      const data = (await readable(known)) as Fields;
      const answer = this.ask({ op: 'setdata', data });
      this.remember(data);
      await answer;
    } catch (failure) {
      error(`Error in creating the data issue: ${errorMessage(failure)}`);
      return false;
    }
    debug('Success in creating the data issue');
    return true;
  }

  /** Fails for everything that is not an answer of the report service, such as the login page of a wireless network. */
  private ask(request: object): Promise<any> {
    const { HostName, ConnectionId } = this.params;
    const connection: Partial<Connection> | undefined = remoteConnectionWithId(ConnectionId);
    return new Promise((resolve, reject) => {
      if (!HostName || !connection?.getJsonData) throw new Error('There is no report service.');
      const take = (answer: any) => {
        if (!isPlainObject(answer)) reject(new Error('The report service did not answer.'));
        else if (String(answer.status).toUpperCase() === 'ERROR') reject(new Error(String(answer.message)));
        else resolve(answer);
      };
      connection.getJsonData(HostName, request, take, reject);
    });
  }

  /** The next report can be filled in with these values. Photos and recordings belong to one report alone. */
  private remember(fields: Fields): void {
    const { CacheFields, CacheStorage } = this.params;
    const names = listOf(typeof CacheFields === 'string' ? CacheFields.split(',') : CacheFields);
    const values = names
      .map((name) => String(name).trim())
      .filter((name) => Object.hasOwn(fields, name) && fields[name] != null && fields[name] !== '')
      .filter((name) => mediaNamesIn(textOf(fields[name])).length === 0)
      .map((name) => [name, fields[name]]);
    if (typeof CacheStorage !== 'string' || !CacheStorage) {
      error('DataReportingCommand: Invalid Storage Name.');
      return;
    }
    const storage = pageStorage();
    if (values.length === 0 || !storage) return;
    try {
      const former = JSON.parse(storage.getItem(CacheStorage) ?? '{}');
      storage.setItem(CacheStorage, JSON.stringify({ ...former, ...Object.fromEntries(values) }));
    } catch (failure) {
      error(failure);
    }
  }
}
