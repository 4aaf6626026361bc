/** Tables in the store are keyed by text from outside, so they inherit no names. */
export type Table<Value> = Record<string, Value>;

export function emptyTable<Value>(): Table<Value> {
  return Object.create(null);
}

export function withEntry<Value>(table: Table<Value>, key: string, value: Value): Table<Value> {
  return Object.assign(emptyTable<Value>(), table, { [key]: value });
}

/** The same table when it holds no such entry. */
export function withoutEntry<Value>(table: Table<Value>, key: string): Table<Value> {
  if (!(key in table)) return table;
  const { [key]: _dropped, ...rest } = table;
  return Object.assign(emptyTable<Value>(), rest);
}
