import type { SqlValue } from './database.ts';

/** The forms that every database stores alike. */
export type StoredValue = string | number | null;

export function toStoredValue(value: SqlValue): StoredValue {
  if (value === null || value === undefined || Number.isNaN(value)) return null;
  return typeof value === 'number' ? value : String(value);
}
