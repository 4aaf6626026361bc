/*
 * Turns a list kept by the data service into entries for the search bar, by two queries in a row:
 * the first reads the rows of the list, the second the records whose ids the rows name. The
 * records are put back into the order of the rows and published through listChanged. Records that
 * are at hand enter at showRecords and need no query. Each entry carries an item that passes its
 * record to handleLocateSelected when it is chosen.
 */
import { errorMessage, type ServerJSON } from '../foundation/connection/types.ts';
import { QelEvent } from '../foundation/events/event.ts';
import { error } from '../foundation/util/log.ts';
import { textLiteral } from '../foundation/util/query-text.ts';
import { JSON2RecordSet } from '../records/answers/answer-reader.ts';
import type { Record as DataRecord } from '../records/record.ts';
import { ResourceReference } from '../resources/resource-reference.ts';
import { followNewest } from './newest-question.ts';
import { tellFailure } from './notices.ts';
import type { LocateOutcome, LocateResult, Suggestion } from './types.ts';
import { showWaiting } from './waiting.ts';

type SelectLocated = (outcome: LocateOutcome) => void;

/** What stands behind one entry of the list. It hands over the same result at each choice. */
export class VantuLocateItem {
  private readonly result: LocateResult;

  constructor(
    record: DataRecord,
    private readonly handleLocateSelected: SelectLocated,
  ) {
    // A record may have no geometry; then both the text and the bounds stay undefined.
    const geometry = record.val('GEOMETRY');
    this.result = {
      geometry: geometry?.toString(),
      record,
      row: -1,
      bounds: geometry?.getBounds(),
      resource: record.getResourceName(),
      keyValue: record.val('_QEL_ID'),
    };
  }

  getSource(): string | undefined {
    return this.result.resource;
  }

  handleSelect(_event: unknown, { item }: { item: { row: unknown } }): void {
    // The row is known only at the choice; until the first one it stays -1.
    this.result.row = item.row;
    this.handleLocateSelected({ results: [this.result] });
  }
}

export interface ListParameters {
  /** The resource that holds the rows of the list. */
  listResourceName?: string;
  /** The resource of the records that they stand for. */
  resourceName?: string;
  baseResourceName?: string;
  resource?: ResourceReference;
  /** The field of the list by whose values the entries come, the smallest first. */
  orderBy?: string;
}

/** Reads a list that the data service keeps, as entries for the search bar. */
export class VantuList {
  readonly listChanged = new QelEvent<Suggestion[]>();
  readonly params: { locateBoxId?: string };

  constructor(
    params: { locateBoxId?: string },
    private readonly handleLocateSelected: SelectLocated,
  ) {
    this.params = { ...params };
  }

  /**
   * Needs a resource reference with a connection. Without one the call ends with a log entry, and
   * listeners of listChanged hear nothing.
   */
  addList({ listResourceName = '', resourceName = '', resource, orderBy }: ListParameters): void {
    const connection = resource instanceof ResourceReference ? resource.connectionObj : null;
    if (!connection) {
      error('List Resource is invalid.');
      return;
    }
    // Taken once, before the first query, so that both queries count as one question and a newer
    // question ends them together.
    const isNewest = followNewest();
    const searchBox = document.getElementById(this.params.locateBoxId ?? '');
    // Sends one query and hands the records of the first record set to take, or an empty array
    // when the answer holds none.
    const ask = (question: object, failure: string, take: (records: DataRecord[]) => void) => {
      showWaiting(searchBox, true);
      connection.getJson(
        'GetQuery.aspx',
        { ...question, showSchema: 'false' },
        (answer: ServerJSON) => {
          // An overtaken answer leaves the waiting sign alone, because a newer question may still
          // need it.
          if (!isNewest()) return;
          showWaiting(searchBox, false);
          take(JSON2RecordSet(answer)[0]?.toArray() ?? []);
        },
        (cause) => {
          // The log gets each failure, even of an overtaken question; the user is told only about
          // the newest one.
          error(`${failure}: ${errorMessage(cause)}`);
          if (!isNewest()) return;
          showWaiting(searchBox, false);
          tellFailure(cause);
        },
      );
    };
    const listed = {
      datasource: listResourceName,
      fields: '_DESCRIPTOR,_QEL_ID_FK,GEOMETRY',
      ...(orderBy && { orderBy, sortDir: 'ASC' }),
    };
    ask(listed, 'Fail to get list', (rows) => {
      // Ids become texts, so that the number 7 and the text "7" meet. The map also keeps the order
      // of the rows: for the ids 7, 9, 7 its keys are 7, 9, and the name of 7 is the one that came
      // last.
      const names = new Map(rows.map((row) => [String(row.val('_QEL_ID_FK')), row.val('_DESCRIPTOR')]));
      // The empty text keeps the condition valid when the list is empty.
      const keys = ['', ...rows.map((row) => String(row.val('_QEL_ID_FK')))].map(textLiteral);
      // For rows with the ids 7 and 9 the condition reads _QEL_ID IN ('','7','9').
      const base = {
        datasource: resourceName,
        fields: '_QEL_ID,GEOMETRY,APN',
        query: `_QEL_ID IN (${keys.join(',')})`,
      };
      ask(base, 'Fail to get feature list', (records) => {
        const byId = new Map(records.map((record) => [String(record.val('_QEL_ID')), record]));
        // The second query asks for no order, so the order comes from the names. An id without a
        // record is left out, and the entries behind it move up.
        const inOrder = [...names.keys()].map((id) => byId.get(id)).filter((record) => record !== undefined);
        this.showRecords(inOrder, resourceName, names);
      });
    });
  }

  /** Lists records that are there already. */
  showRecords(records: DataRecord[], resourceName: string, names?: Map<string, unknown>): void {
    const entries = records.map((record, i) => {
      // An empty name counts as none and gives way to the record's own descriptor. If that is
      // empty too, the entry gets no label.
      const name = names?.get(String(record.val('_QEL_ID'))) || record.val('_DESCRIPTOR');
      const entry = this.entryFor(record, i, resourceName);
      return name ? { ...entry, label: String(name) } : entry;
    });
    this.listChanged._notify(entries);
  }

  private entryFor(record: DataRecord, resultIndex: number, resource: string): Suggestion {
    return {
      row: record.toJSON(),
      locateObj: new VantuLocateItem(record, this.handleLocateSelected) as never,
      resultIndex,
      resource,
      value: String(record.val('APN') ?? ''),
    };
  }
}
