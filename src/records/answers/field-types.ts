/** The data type of a record field. Callers pass these objects, so that a type can be told from a value. */
export class FieldType {
  /** The name that records store per field and that the data service's schema uses. */
  name: string;
  value: number;

  constructor(name: string, value: number) {
    this.name = name;
    this.value = value;
  }
}

export const FieldTypes = {
  Int: new FieldType('int', 0),
  Double: new FieldType('double', 1),
  String: new FieldType('string', 2),
  Boolean: new FieldType('bool', 3),
  Byte: new FieldType('byte', 4),
  UnsignedInt: new FieldType('uint', 5),
  Geometry: new FieldType('geometry', 6),
  Date: new FieldType('date', 8),
  Json: new FieldType('json', 9),
};

const typesByName = new Map<string, FieldType>(Object.values(FieldTypes).map((type) => [type.name, type]));
typesByName.set('wkt', FieldTypes.Geometry);

/** The field type of a schema's type name; several names, such as "float" and "datetime", have none. */
export function fieldTypeOf(typeName: string | null | undefined): FieldType | undefined {
  return typeName ? typesByName.get(typeName) : undefined;
}
