/**
 * A row action is a look-up that the data service runs while it writes a row, so that the row can take values that the
 * device does not have. Other fields of the row refer to its result as "{", its name, ".", a field name and "}".
 */
import { encodeXmlAttributeValue, NOT_IN_XML } from '../foundation/util/xml.ts';

const ResultSetBehavior = { SelectTop: 'SelectTop', Merge: 'Merge' } as const;

/** Line breaks are written as references, since an attribute's value would lose them. */
function escapeText(value: unknown): string {
  const text = String(value).replace(NOT_IN_XML, '');
  return encodeXmlAttributeValue(text).replace(/[\t\n\r]/g, (blank) => `&#${blank.charCodeAt(0)};`);
}

/** An attribute with a blank before it; an unset value is the text "null". */
function attribute(name: string, value: unknown): string {
  return ` ${name}="${escapeText(value ?? null)}"`;
}

function attributeWhenSet(name: string, value: unknown): string {
  return value ? attribute(name, value) : '';
}

function wrap(content: string): string {
  return `<TempWrapper>${content}</TempWrapper>`;
}

/** What a row action asks of the connection that it is written for. */
interface RowConnection {
  getInstantActive?(): boolean;
}

/** Copies the given members, except those that would replace an operation. */
function takeOver(target: any, params: Record<string, any> | undefined): void {
  for (const [name, value] of Object.entries(params ?? {})) {
    if (name === '__proto__' || typeof target[name] === 'function') continue;
    target[name] = value;
  }
}

export class IRowAction {
  static readonly QEL_ROW_ACTION_FIELD = '_QEL_ROW_ACTION';
  static readonly ResultSetBehavior = ResultSetBehavior;
  /** One counter for all kinds; it names the row actions that bring no name. */
  static nameCounter = 1;

  /** Name of the element; each kind has its own. */
  declare rowActionName: string;
  declare name: string;
  declare datasource?: string;
  declare resourceName?: string;
  /** The fields to fetch, joined by ",". */
  declare fields: string;
  declare host?: string;
  declare tempId?: string;
  declare query?: string;
  declare inclusionGeoSource?: string;
  declare exclusionGeoSource?: string;
  declare resultSetBufferDistance?: string | number;
  declare resultSetBufferUnit?: string;
  /** 0 none, 1 centroid, 2 label point, 3 the geometry. */
  declare returnGeoType?: number;
  declare mergeTolerance?: string | number;
  declare resultSetBehavior: string;
  declare activeVersionId?: string;
  /** Copy all fields of the found row into the written one. */
  declare copyFields: boolean;
  /** Fields left out of that copy, joined by ",". */
  declare excludeFields?: string;

  constructor(params?: Record<string, any>) {
    this.setDefaults();
    takeOver(this, params);
  }

  /** Runs before the parameters are taken over. */
  setDefaults(): void {
    this.name = `R${IRowAction.nameCounter++}`;
    this.fields = '*';
    this.resultSetBehavior = ResultSetBehavior.SelectTop;
    this.copyFields = false;
  }

  /** The row action as it stands in a row, below a wrapper that only serves to parse it. */
  toXml(connection?: RowConnection | null): string {
    const copy = this.copyFields
      ? `<CopyFields${attributeWhenSet('Exclude', this.excludeFields)}>${escapeText(this.name)}</CopyFields>`
      : '';
    return wrap(
      `${copy}<${this.rowActionName}${this.attributes(connection)}${this.ownAttributes()}></${this.rowActionName}>`,
    );
  }

  private attributes(connection?: RowConnection | null): string {
    const isBuffered = Number.parseFloat(String(this.resultSetBufferDistance)) > 0;
    const isMerged = Number.parseFloat(String(this.mergeTolerance)) > 0;
    const geoSource = (value?: string) => value && encodeURIComponent(value);
    const readsThroughVersion = this.activeVersionId && connection && !connection.getInstantActive?.();
    return [
      attribute('Name', this.name),
      attribute('Datasource', this.datasource),
      attribute('Fields', this.fields),
      attribute('Host', this.host),
      attribute('ResultSetBehavior', this.resultSetBehavior),
      isBuffered ? attribute('ResultSetBufferDistance', this.resultSetBufferDistance) : '',
      isBuffered ? attribute('ResultSetBufferUnit', this.resultSetBufferUnit) : '',
      isMerged ? attribute('MergeTolerance', this.mergeTolerance) : '',
      attributeWhenSet('TempId', this.tempId),
      attributeWhenSet('Query', this.query),
      attributeWhenSet('InclusionGeoSource', geoSource(this.inclusionGeoSource)),
      attributeWhenSet('ExclusionGeoSource', geoSource(this.exclusionGeoSource)),
      attributeWhenSet('ReturnGeoType', this.returnGeoType),
      readsThroughVersion ? attribute('ActiveVersionId', this.activeVersionId) : '',
    ].join('');
  }

  /** What a kind writes after the attributes that all share. */
  ownAttributes(): string {
    return '';
  }

  getFieldReferenceName(fieldName: string): string {
    return `{${this.name}.${fieldName}}`;
  }

  /** A new row action of the same kind with the same members, its name included. */
  clone(overrides?: Record<string, any>): this {
    const Kind = this.constructor as new (params: Record<string, any>) => this;
    return new Kind({ ...this, ...overrides });
  }
}

export class GetByKeyRowAction extends IRowAction {
  declare keyFields?: string | string[];
  declare keyValues?: string | string[];

  override setDefaults(): void {
    super.setDefaults();
    this.rowActionName = 'GetByKey';
  }

  override ownAttributes(): string {
    return attribute('KeyFields', this.keyFields) + attribute('KeyValues', this.keyValues);
  }
}

export class GetQueryRowAction extends IRowAction {
  /** A list, or names joined by ",". */
  declare mergeFields?: string | string[];

  override setDefaults(): void {
    super.setDefaults();
    this.rowActionName = 'GetQuery';
  }

  override ownAttributes(): string {
    if (Array.isArray(this.mergeFields)) this.mergeFields = this.mergeFields.join(',');
    return attributeWhenSet('MergeProperty', this.mergeFields);
  }
}

export class GetByGeometryRowAction extends IRowAction {
  /** A geometry; its text form is its WKT. */
  declare geo?: { toString(): string };

  override setDefaults(): void {
    super.setDefaults();
    this.rowActionName = 'GetByGeometry';
  }

  override ownAttributes(): string {
    return attribute('Geo', this.geo);
  }
}

export class BufferRowAction extends IRowAction {
  override setDefaults(): void {
    super.setDefaults();
    this.rowActionName = 'Buffer';
  }

  override toXml(): string {
    return wrap(
      `<Buffer${attribute('Field', this.fields)}${attribute('Distance', this.resultSetBufferDistance)}` +
        `${attribute('Unit', this.resultSetBufferUnit)}></Buffer>`,
    );
  }
}

/** A named text. */
export class StringRowAction {
  declare name: string;
  declare value: string;

  constructor(params?: Record<string, any>) {
    this.value = '';
    takeOver(this, params);
    this.name ||= `R${IRowAction.nameCounter++}`;
  }

  toXml(): string {
    return wrap(`<String${attribute('Name', this.name)}${attribute('Value', this.value)}></String>`);
  }

  getFieldReferenceName(): string {
    return `{${this.name}}`;
  }

  clone(): StringRowAction {
    return new StringRowAction({ name: this.name, value: this.value });
  }
}
