/** The data service as far as edits go, for tests: it keeps records by their ids, and fails as it is told. */
import { Connection } from '../src/foundation/connection/remote-connection.ts';
import { type FakeRequest, fakeService, SESSION } from './fake-service.ts';

/**
 * What happens to a request: its line breaks before or after the work, it arrives twice, it is late or never answered, it is refused as a
 * whole or row by row, or something else answers in the service's place.
 */
export type Trouble =
  | 'cut before'
  | 'cut after'
  | 'doubled'
  | 'late'
  | 'silence'
  | 'refused'
  | 'rows refused'
  | Response
  | object;

export class EditService {
  readonly records = new Map<string, Record<string, string>>();
  /** What each change has made of a record, with the edit version that it came in. */
  private readonly versions: Record<string, string>[] = [];
  /** Everything that was written, in order: the action and the record's id. */
  readonly written: string[] = [];
  /** Every text that was written, with the record's id before it. */
  readonly texts = new Set<string>();
  /** Asked for each request; nothing means that all goes well. */
  trouble: (page: string, params: Record<string, string>) => Trouble | undefined = () => undefined;
  /** Whether a row is refused for what it holds. */
  refuses: (row: Element) => boolean = () => false;
  /** Names the device on which its pages keep their edits. */
  readonly device = crypto.randomUUID();
  private version = 0;
  private isVersionOpen = false;
  private readonly closedPages = new Set<string>();
  private openedPages = 0;

  constructor() {
    const answer = (request: FakeRequest) => this.receive(request);
    const pages = ['version', 'getversioninfo', 'transaction', 'getbykey', 'sync'];
    fakeService(Object.fromEntries(pages.map((page) => [`${page}.aspx`, answer])));
  }

  /** A connection as each page of the app has one. `close` ends its page: it hears nothing any more. */
  async connect(userId: string = SESSION.UserId): Promise<{ connection: Connection; close: () => void }> {
    const host = `page${++this.openedPages}.${this.device}.test`;
    const connection = new Connection(`https://${host}/InitSession.aspx`, null, { ID: 'MX' });
    await new Promise<void>((done, fail) => connection.init('key', done, undefined, fail));
    connection.userId = userId;
    connection.getTransactionClient()!.params.resolveLocalFileURIs = true;
    return { connection, close: () => this.closedPages.add(host) };
  }

  endVersion(): void {
    this.isVersionOpen = false;
  }

  private async receive({ url, page, params }: FakeRequest): Promise<unknown> {
    const hang = () => new Promise<never>(() => {});
    // What a page of an earlier test still has to say comes late.
    if (this.closedPages.has(url.host) || !url.host.includes(this.device)) return hang();
    const name = page.replace('.aspx', '');
    const trouble = this.trouble(name, params);
    if (trouble === 'silence') return hang();
    const answer = this.answerWith(trouble, name, params);
    await new Promise((done) => setTimeout(done, trouble === 'late' ? 5 : 0));
    return this.closedPages.has(url.host) ? hang() : answer();
  }

  private answerWith(
    trouble: Trouble | undefined,
    page: string,
    params: Record<string, string>,
  ): () => unknown {
    const cut = () => {
      throw new TypeError('Failed to fetch');
    };
    if (trouble === 'cut before') return cut;
    if (trouble === 'refused') {
      return () => ({ Response: { Error: { message: 'The transaction was deadlocked. Rerun it.' } } });
    }
    if (typeof trouble === 'object') return () => (trouble instanceof Response ? trouble.clone() : trouble);
    if (trouble === 'doubled') this.work(page, params);
    const answer = this.work(page, params, trouble === 'rows refused');
    return trouble === 'cut after' ? cut : () => answer;
  }

  private work(page: string, params: Record<string, string>, refusesRows = false): object {
    if (page === 'version') {
      this.isVersionOpen = true;
      return { Response: { versionId: String(++this.version) } };
    }
    const count = (isThere: boolean) => ({ totalRecords: isThere ? '1' : '0' });
    if (page === 'getversioninfo') {
      const isOpen = this.isVersionOpen && params.versionid === String(this.version);
      return { Response: { Results: count(isOpen) } };
    }
    if (page === 'getbykey') {
      const record = this.records.get(params.keyvalue);
      return { Response: { Results: { ...count(Boolean(record)), Data: record ? { Row: record } : null } } };
    }
    if (page === 'sync') {
      const [, version, ids] = /^_CREATEDBY = '(.*)' AND _QEL_ID IN \((.*)\)$/.exec(params.query)!;
      const rows = this.versions.filter(
        ({ _CREATEDBY, _QEL_ID }) => _CREATEDBY === version && ids.includes(`'${_QEL_ID}'`),
      );
      return { Response: { Results: { totalRecords: String(rows.length), Data: { Row: rows } } } };
    }
    return this.write(new DOMParser().parseFromString(params.xml, 'text/xml').documentElement, refusesRows);
  }

  private write(request: Element, refusesRows: boolean): object {
    if (!this.isVersionOpen || request.getAttribute('versionId') !== String(this.version)) {
      return { Response: { Error: { message: 'The version is not active' } } };
    }
    const outcomes: Record<string, object[]> = {};
    for (const action of request.children) {
      const rows = [...action.children].map((row) => {
        const message = refusesRows ? 'The record is locked' : this.writeRow(action.nodeName, row);
        const echo = { _RECSEQ: row.getAttribute('_RECSEQ') };
        return message ? { ...echo, status: 'fail', message } : { ...echo, status: 'success' };
      });
      outcomes[action.nodeName] = [...(outcomes[action.nodeName] ?? []), { Row: rows }];
    }
    return { Response: { versionId: String(this.version), ...outcomes } };
  }

  /** Gives the reason when the row isn't written. */
  private writeRow(action: string, row: Element): string | undefined {
    if (this.refuses(row)) return 'The value is too long';
    const id = `${row.getAttribute('_SESSIONID')}_${row.getAttribute('_RECSEQ')}`;
    const record = this.records.get(id);
    if (action === 'Insert' && record) return 'The record exists already';
    if (!['Insert', 'Replicate'].includes(action) && !record) return 'The record does not exist';
    this.written.push(`${action} ${id}`);
    this.texts.add(`${id} ${row.getAttribute('TEXT')}`);
    const values = Object.fromEntries([...row.attributes].map(({ name, value }) => [name, value]));
    this.keep(id, action === 'Delete' ? null : values, String(this.version));
    return undefined;
  }

  /** Writes a record as it now is, or takes it away. */
  private keep(id: string, values: Record<string, string> | null, version: string): void {
    const record = { ...this.records.get(id), ...values, _CREATEDBY: version };
    this.versions.push({
      ...record,
      _QEL_ID: id,
      _STATUS: values ? 'Active' : 'Deleted',
    });
    if (values) this.records.set(id, record);
    else this.records.delete(id);
  }

  /** A change that comes from somebody else. */
  changeAsColleague(id: string, values: Record<string, string>): void {
    this.keep(id, values, 'a colleague');
  }
}
