import type { ServerAttribute, ServerRow } from '../../foundation/connection/types.ts';
import { error } from '../../foundation/util/log.ts';
import { Bounds } from '../../geometry/bounds.ts';
import { Circle } from '../../geometry/circle.ts';
import { noteNew } from '../as-read.ts';
import { refreshTogether } from '../calculations.ts';
import { OrderedHashtable, refuseInvalid, type TableForm, ValueMap } from '../field-table.ts';
import { type CalculatedField, Record } from '../record.ts';
import { fieldTypeOf } from './field-types.ts';
import { parserOf, type ValueParser } from './value-parsers.ts';

/** Row members that never become fields. */
const NO_FIELDS = new Set(['_LATFIELD', '_LONFIELD', 'Link']);

/** Kinds of drawing (`DRAW_TYPE`) whose geometry travels as a ring but is something else. */
const DRAWN_CIRCLE = 5;
const DRAWN_IMAGE = 6;
const DRAWN_BOUNDS = 7;

interface RowReaderOptions {
  attributes: ServerAttribute[];
  keyFields: string[];
  /** The first key field gets the number of the row, from 1: in all rows, or in those that have no such field. */
  numbering: 'all' | 'missing' | 'none';
  resourceName: string;
  /** Completes each record before its fields are computed. */
  prepare?: (record: Record, row: ServerRow) => void;
}

/** How one row member becomes a field. */
interface FieldPlan {
  member: string;
  name: string;
  typeName: string;
  parse?: ValueParser;
  script?: string;
}

/** How the rows with one sequence of members become records. */
interface RowPlan {
  members: string[];
  isNumbered: boolean;
  fields: FieldPlan[];
  form: TableForm;
  /** Fields that may hold another kind of geometry than their text says. */
  drawnFields: string[];
  /** The scripts of the calculated fields, these as they stand in a new record, and the records that have them. */
  scripts: Map<string, string>;
  calculated?: Map<string, CalculatedField>;
  calculatedRecords: Record[];
}

/**
 * Reads the rows of one result. Rows mostly have the same members in the same order, so what each member means is
 * worked out once for every such sequence.
 */
export class RowReader {
  private readonly attributes: Map<string, ServerAttribute>;
  private readonly plans = new Map<string, RowPlan>();
  private lastPlan: RowPlan | undefined;

  constructor(private readonly options: RowReaderOptions) {
    this.attributes = new Map(options.attributes.map((attribute) => [attribute.name, attribute]));
  }

  /** Gives the record of each row; a row that is null or can't be read leaves a gap. */
  read(rows: (ServerRow | null)[]): (Record | undefined)[] {
    const records = rows.map((row, i) => {
      if (!row) return undefined;
      try {
        return this.readRow(row, i);
      } catch (failure) {
        error(failure);
        return undefined;
      }
    });
    for (const { scripts, calculatedRecords } of this.plans.values())
      refreshTogether(calculatedRecords, scripts);
    return records;
  }

  /** Hot: every row of every answer. */
  private readRow(row: ServerRow, position: number): Record {
    const { keyFields, resourceName, prepare } = this.options;
    const plan = this.planFor(row);
    const values = new ValueMap();
    if (plan.isNumbered) values[keyFields[0]] = String(position + 1);
    for (const { member, name, parse } of plan.fields) {
      const value = row[member];
      if (typeof value === 'function') refuseInvalid(name, value);
      values[name] = parse && value != null ? parse(value) : value;
    }
    for (const name of plan.drawnFields) values[name] = drawnGeometry(values[name], row.DRAW_TYPE);

    const record = new Record(keyFields, resourceName);
    record._adopt(plan.form, values);
    if (plan.calculated) {
      record._calculatedFields = calculatedFieldsFor(plan.calculated, values);
      plan.calculatedRecords.push(record);
    }
    prepare?.(record, row);
    noteNew(record);
    return record;
  }

  private planFor(row: ServerRow): RowPlan {
    const last = this.lastPlan;
    if (last && hasMembers(row, last.members)) return last;
    const members = Object.keys(row);
    const key = JSON.stringify(members);
    let plan = this.plans.get(key);
    if (!plan) {
      plan = this.makePlan(members);
      this.plans.set(key, plan);
    }
    this.lastPlan = plan;
    return plan;
  }

  private makePlan(members: string[]): RowPlan {
    const fields = members.filter((member) => !NO_FIELDS.has(member)).map((member) => this.planField(member));
    const { keyFields, numbering, resourceName } = this.options;
    const hasKey = fields.some(({ name }) => name === keyFields[0]);
    const isNumbered = numbering === 'all' || (numbering === 'missing' && !hasKey);
    const table = new OrderedHashtable();
    if (isNumbered) table.setByName(keyFields[0], null, 'string');
    for (const { name, typeName } of fields) table.setByName(name, null, fieldTypeOf(typeName)?.name);

    const isDrawn = members.includes('DRAW_TYPE');
    const plan: RowPlan = {
      members,
      isNumbered,
      fields,
      form: table._shareForm(),
      scripts: new Map(),
      calculatedRecords: [],
      drawnFields: isDrawn ? fields.filter(({ typeName }) => typeName === 'wkt').map(({ name }) => name) : [],
    };
    if (fields.some(({ script }) => script)) {
      const model = new Record(keyFields, resourceName);
      for (const { name, script } of fields) {
        if (plan.scripts.has(name)) continue;
        // With a value, so that only base fields behind it make it due.
        model.val(name, '', script);
        if (script) plan.scripts.set(name, script);
      }
      plan.calculated = model._calculatedFields;
    }
    return plan;
  }

  private planField(member: string): FieldPlan {
    const attribute = this.attributes.get(member);
    const name = attribute?.basecolumn || member;
    const typeName = attribute?.Datatype?.type || (name === 'GEOMETRY' ? 'wkt' : 'string');
    return { member, name, typeName, parse: parserOf(typeName), script: attribute?.script };
  }
}

/** Hot: whether the row has exactly these members in this order. */
function hasMembers(row: ServerRow, members: string[]): boolean {
  let i = 0;
  for (const member in row) {
    if (member !== members[i]) return false;
    i++;
  }
  return i === members.length;
}

/** The geometry as which a record was drawn, where it travels as something else. */
function drawnGeometry(geometry: any, drawType: unknown): any {
  if (!geometry?.getPoints) return geometry;
  switch (Number.parseInt(String(drawType), 10)) {
    case DRAWN_CIRCLE:
      return new Circle(geometry.getPoints());
    case DRAWN_IMAGE:
    case DRAWN_BOUNDS:
      return new Bounds(geometry.getPoints());
    default:
      return geometry;
  }
}

function calculatedFieldsFor(
  model: Map<string, CalculatedField>,
  values: ValueMap,
): Map<string, CalculatedField> {
  const fields = new Map<string, CalculatedField>();
  for (const [name, field] of model) {
    fields.set(name, {
      ...field,
      baseFields: field.baseFields.slice(),
      isModified: field.isModified || values[name] == null,
    });
  }
  return fields;
}
