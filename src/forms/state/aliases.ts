import { getPackage } from '../../foundation/util/basics.ts';
import { error } from '../../foundation/util/log.ts';

interface AliasParameters {
  str?: string | null;
  dataObj?: object | null;
  /** What becomes of each text that is put in, such as the doubling of quotes in a query. */
  write?: (value: string) => string;
}

const ALIAS = /\$\((\w+(?:\.\w+)*)\)/g;

/**
 * Replaces each `$(NAME)` or `$(path.to.member)` of the text by the text found there. Whatever is no text leaves an empty
 * place, and what was put in isn't searched again.
 */
export function resolveAliases({ str, dataObj, write = String }: AliasParameters): string {
  if (!str || !dataObj) {
    error('InputValidator Error: Cannot resolve aliases without required parameters');
    return '';
  }
  return str.replace(ALIAS, (_alias, path) => {
    const value = getPackage(path, dataObj);
    return typeof value === 'string' ? write(value) : '';
  });
}
