import type { ServerJSON, ServerRow } from '../../foundation/connection/types.ts';
import { createPlexaGeom } from '../../geometry/planar/planar.ts';
import { showAlert } from '../../platform/widgets/alert.ts';
import { Record } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { readPlanar, writeGeoJson } from './planar-io.ts';
import type { OutputWriter, Passed, PipelineRecord, PlainRow } from './types.ts';

export interface WriterParameters {
  /** Name of the resource that the records come from. */
  datasource?: string;
  /** Names joined by ",". */
  fields?: string;
}

/** Holds the records that arrive, in their order, until its result is asked for. */
abstract class HoldingWriter implements OutputWriter {
  protected readonly records: PipelineRecord[] = [];

  process(record: Passed, done: (record: Passed) => void): void {
    if (record) this.records.push(record);
    done(record);
  }

  signal(_totalRecords: number, done: () => void): void {
    done();
  }

  end(callback: (output: any) => void): void {
    callback(this.write());
  }

  protected abstract write(): unknown;

  writeError(_callback?: () => void): void {
    showAlert(`err - ${this.constructor.name}`);
  }
}

/** Writes an answer as the data service gives it. */
export class DefaultWriter extends HoldingWriter {
  constructor(private readonly params: WriterParameters = {}) {
    super();
  }

  protected override write(): ServerJSON {
    const rows = this.records.map(
      (record): ServerRow => (record instanceof Record ? record.toJSON().record : record),
    );
    const answer = new Record().toServerJSON();
    const results = answer.Response.Results!;
    const last = String(rows.length - 1);
    results.Data = { Row: rows.length > 1 ? rows : (rows[0] ?? null) };
    results.datasource = rows.length > 0 ? this.params.datasource : '';
    results.recordFrom = rows.length > 0 ? '0' : '-1';
    results.recordTo = last;
    results.totalRecords = String(rows.length);
    return answer;
  }
}

/** Writes the rows that have a geometry as GeoJSON. */
export class GeoJsonWriter implements OutputWriter {
  private readonly features: object[] = [];

  process(record: Passed, done: (record: Passed) => void): void {
    const { GEOMETRY: given, ...properties } = (record ?? {}) as PlainRow;
    if (given) {
      const isText = typeof given === 'string';
      const geometry = isText ? readPlanar(given) : 'TYPE' in given ? createPlexaGeom(given) : given;
      this.features.push({ type: 'Feature', geometry: writeGeoJson(geometry), properties });
    }
    done(record);
  }

  signal(_totalRecords: number, done: () => void): void {
    done();
  }

  end(callback: (output: object) => void): void {
    callback({ type: 'FeatureCollection', features: this.features });
  }
}

/** Collects the records in a record set, each as a step that can be undone. */
export class RecordSetWriter extends HoldingWriter {
  protected override write(): RecordSet {
    const set = new RecordSet();
    for (const record of this.records) set.setRecord(record as Record, false, true);
    return set;
  }
}

/** Writes the requested fields of the rows, separated by commas. */
export class CsvWriter extends HoldingWriter {
  private readonly fields: string[];

  constructor({ fields }: WriterParameters = {}) {
    super();
    this.fields = fields ? fields.split(',') : [];
  }

  protected override write(): string {
    const cell = (value: unknown) => (value ? `"${String(value).replaceAll('"', '""')}"` : '');
    const lines = (this.records as PlainRow[]).map((row) => this.fields.map((field) => cell(row[field])));
    return [this.fields, ...lines].map((cells) => `${cells.join(',')}\n`).join('');
  }
}
