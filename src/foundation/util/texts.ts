import type { IConnection } from '../connection/types.ts';
import {
  ApplicationObjectNames,
  type ObjectRegistry,
  registryOf,
} from '../registries/application-objects.ts';
import { getPackage } from './basics.ts';

/** Whether a flag is on that may come from a configuration, where it is the word "true" in any letter case. */
export const isTrue = (flag: unknown): boolean => String(flag).toLowerCase() === 'true';

/** Whether a value says anything: an empty text counts as none. */
export const isGiven = (value: unknown): boolean => value != null && value !== '';

function samePiece(piece: string, wanted: string, caseSensitive: unknown): boolean {
  return caseSensitive ? piece === wanted : piece.toLowerCase() === wanted.toLowerCase();
}

/** Whether a text begins with another; letter case counts only when asked for. */
export function startsWith(text: unknown, prefix: unknown, caseSensitive?: unknown): boolean {
  if (typeof text !== 'string' || typeof prefix !== 'string' || prefix.length > text.length) return false;
  return samePiece(text.slice(0, prefix.length), prefix, caseSensitive);
}

/** Whether a text ends with another; letter case counts only when asked for. */
export function endsWith(text: unknown, suffix: unknown, caseSensitive?: unknown): boolean {
  if (typeof text !== 'string' || typeof suffix !== 'string' || suffix.length > text.length) return false;
  return samePiece(text.slice(text.length - suffix.length), suffix, caseSensitive);
}

type Parameters = Record<string, any>;

function withUpperCaseKeys(params: Parameters): Parameters {
  const result: Parameters = Object.create(null);
  for (const [name, value] of Object.entries(params)) result[name.toUpperCase()] = value;
  return result;
}

function valueOf(name: string, params: Parameters | null | undefined): any {
  if (params == null) return undefined;
  return (Object.hasOwn(params, name) && params[name]) || getPackage(name, params);
}

/**
 * Replaces the placeholders of a text, `$(NAME)` or `$(path.to.member)`, by members of the parameter object.
 * One without a value stays as it is; an inserted value is never searched again.
 *
 * A text that is one placeholder gives the raw value, whatever it is. An unclosed placeholder gives null.
 */
export function fieldReplace(
  text: unknown,
  params?: Parameters | null,
  startPattern?: string | null,
  endPattern?: string | null,
  defaultValue?: any,
  caseInsensitive?: boolean,
): any {
  if (typeof text !== 'string') return '';
  const start = startPattern || '$(';
  const end = endPattern || ')';
  const defaultGiven = defaultValue !== undefined && typeof defaultValue !== 'boolean';
  const anyCase = typeof defaultValue === 'boolean' ? defaultValue : caseInsensitive;
  const values = anyCase && params ? withUpperCaseKeys(params) : params;

  let result = '';
  let done = 0;
  for (let from = text.indexOf(start); from >= 0; from = text.indexOf(start, done)) {
    const nameStart = from + start.length;
    const nameEnd = text.indexOf(end, nameStart);
    if (nameEnd < 0) return null;
    const name = text.slice(nameStart, nameEnd);
    const found = valueOf(anyCase ? name.toUpperCase() : name, values);
    const value = !found && defaultGiven ? defaultValue : found;
    result += text.slice(done, from);
    done = nameEnd + end.length;
    if (value == null) result += text.slice(from, done);
    else if (from === 0 && nameEnd === text.length - 1) return value;
    else result += String(value);
  }
  return result + text.slice(done);
}

/** Lays tables over each other, later ones winning; a member without a value doesn't override. */
function mergeAliases(...tables: (Parameters | null | undefined)[]): Parameters {
  const merged: Parameters = Object.create(null);
  for (const table of tables) {
    for (const [name, value] of Object.entries(table ?? {})) if (value != null) merged[name] = value;
  }
  return merged;
}

/** The names of account, group and login, as aliases. */
function connectionAliases(connection: Partial<IConnection> | null | undefined): Parameters {
  return {
    ACCOUNT_NAME: connection?.account,
    GROUP_NAME: connection?.group,
    LOGIN_NAME: connection?.login,
  };
}

/**
 * Resolves the folder aliases of a path: account, group and login of the connection, over them the known folders of
 * the map (given by its name or its object registry), and over all the custom aliases.
 */
export function resolveFolderAliases<Text extends string | null | undefined>(
  path: Text,
  connection: Partial<IConnection> | null | undefined,
  mapNameOrRegistry?: string | Pick<ObjectRegistry, 'getObjectByName'> | null,
  customAliases?: Parameters | null,
): Text {
  if (!path) return path;
  const knownFolders = registryOf(mapNameOrRegistry)?.getObjectByName(
    ApplicationObjectNames.KNOWN_FOLDER_LOCATIONS,
  );
  return fieldReplace(path, mergeAliases(connectionAliases(connection), knownFolders, customAliases));
}

/** The parts between the separators, none of them empty; what stands in parentheses stays whole. */
export function outerParts(given: unknown, separators = ','): string[] {
  const text = String(given);
  const parts: string[] = [];
  let depth = 0;
  let start = 0;
  for (let i = 0; i < text.length; i++) {
    if (text[i] === '(') depth++;
    else if (text[i] === ')') depth--;
    else if (separators.includes(text[i]) && depth <= 0) {
      parts.push(text.slice(start, i));
      start = i + 1;
    }
  }
  return [...parts, text.slice(start)].map((part) => part.trim()).filter(Boolean);
}
