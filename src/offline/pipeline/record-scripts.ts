/**
 * Loads what streamed layers are configured with: display filters, which decide how records are shown, and user
 * scripts, which process every record. A script that can't be loaded is logged and left out; the callback comes in
 * any case, and hears of the failure where the script may come later.
 */

import { getScriptModule, scriptModules } from '../../foundation/connection/scripts/script-modules.ts';
import { mayComeLater } from '../../foundation/connection/types.ts';
import { followPath, getClassFromString } from '../../foundation/names/names.ts';
import { ApplicationObjectNames, appRegistry } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { countDown } from '../../foundation/util/count-down.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { ScriptError } from '../../platform/scripts/script-host.ts';
import { FieldType } from '../../records/answers/field-types.ts';
import { UserScript } from './user-script.ts';

interface DisplayScriptEntry {
  uniqueID: string;
  /** Handed to the filter. */
  params?: any;
}

export interface UserScriptEntry {
  uniqueID: string;
  /** Path of the script on the data service. */
  src: string;
  userParams: { src?: string; params?: any; [member: string]: any };
}

interface FilteredReference {
  displayFilters?: any[];
}

type FilterCallback = (filter: any, failure?: unknown) => void;

/** Each display filter of the page by its id; while it is loading, those who wait for it. */
export const uniqueScripts = new Map<string, { filter?: any; waiting?: FilterCallback[] }>();

function getDisplayFilter(
  path: string,
  entry: DisplayScriptEntry,
  className: string,
  callback: FilterCallback,
): void {
  const known = uniqueScripts.get(entry.uniqueID);
  if (known) {
    if (known.waiting) known.waiting.push(callback);
    else callback(known.filter);
    return;
  }
  const waiting = [callback];
  uniqueScripts.set(entry.uniqueID, { waiting });
  const finish = (definitions?: any, failure?: unknown) => {
    // Two filters may share a script: each is the object that its own run has defined.
    const filter = followPath(definitions, className);
    try {
      filter?.updateParams(entry.params);
    } catch (failure) {
      logError(failure);
    }
    if (filter) uniqueScripts.set(entry.uniqueID, { filter });
    else {
      logError(`loadDisplayScripts: the script "${path}" defines no "${className}".`);
      uniqueScripts.delete(entry.uniqueID);
    }
    for (const waitingCallback of waiting) callSafely(waitingCallback, filter, failure);
  };
  if (Connections.MX) Connections.MX.getScript(path, finish);
  else finish();
}

/**
 * Loads each display filter once per page, and puts it into the reference's `displayFilters` at its position. A
 * filter that a reference has already is not put there twice.
 */
export function loadDisplayScripts(
  paths: string[],
  entries: DisplayScriptEntry[],
  classNames: string[],
  callback: (failure?: unknown) => void,
  resourceReference?: FilteredReference | null,
): void {
  let lost: unknown;
  const finishOne = countDown(paths.length, () => callback(lost));
  paths.forEach((path, position) => {
    getDisplayFilter(path, entries[position], classNames[position], (filter, failure) => {
      if (mayComeLater(failure)) lost = failure;
      if (filter && resourceReference) {
        resourceReference.displayFilters ??= [];
        const filters = resourceReference.displayFilters;
        if (!filters.includes(filter)) filters[position] = filter;
      }
      finishOne();
    });
  });
}

/** The one script that is told the system's own type for numbers. */
function takesFieldTypes(path: string): boolean {
  const folders = appRegistry()?.getObjectByName(ApplicationObjectNames.KNOWN_FOLDER_LOCATIONS);
  return folders?.APPLICATION !== undefined && path === `${folders.APPLICATION}/js/weighter_matcher.js`;
}

/** The name under which a script is shared. */
function moduleNameOf({ uniqueID, src }: UserScriptEntry): string {
  return uniqueID.replace(/\s/g, '') + src.slice(src.lastIndexOf('/') + 1);
}

/** Makes the processor of a script that is loaded; nothing when the script doesn't start. */
function makeUserScript(entry: UserScriptEntry): any {
  const { src, userParams } = entry;
  const name = moduleNameOf(entry);
  if (!scriptModules.has(name)) return null;
  if (takesFieldTypes(src)) {
    userParams.params ??= {};
    userParams.params._qel_ = { Collections: { RECORD_FIELD_TYPES: { Double: new FieldType('double', 1) } } };
  }
  try {
    return Object.assign(new UserScript({ src, ...userParams }, name), { src: name });
  } catch (failure) {
    logError(failure);
    return null;
  }
}

/**
 * Calls back with one record processor for each user script, in the order of the entries: within the call when all
 * scripts are loaded already, so that records can be processed at once.
 */
export function loadUserScripts2(
  entries: UserScriptEntry[],
  callback: (userScripts: any[], failure?: unknown) => void,
): void {
  let lost: unknown;
  const finish = () => {
    const userScripts = entries.map(makeUserScript).filter((userScript) => userScript !== null);
    callback(userScripts, lost);
  };
  const missing = entries.filter((entry) => !scriptModules.has(moduleNameOf(entry)));
  if (missing.length === 0) {
    finish();
    return;
  }
  const load = (entry: UserScriptEntry) =>
    getScriptModule(moduleNameOf(entry), entry.src).catch((failure) => {
      logError(failure);
      if (!(failure instanceof ScriptError) && mayComeLater(failure)) lost = failure;
    });
  Promise.all(missing.map(load)).then(finish);
}

/** Calls back with the classes, in the order in which they became available. */
export function loadRecordProcessors(
  paths: string[],
  classPaths: string[][],
  callback: (classes: any[]) => void,
): void {
  const classes: any[] = [];
  const countOne = countDown(paths.length, () => callback(classes));
  const finishOne = (position: number) => {
    const found = getClassFromString(classPaths[position]);
    if (found) classes.push(found);
    else logError(`loadRecordProcessors: the script "${paths[position]}" defines no such class.`);
    countOne();
  };
  paths.forEach((path, position) => {
    const isKnown = getClassFromString(classPaths[position]) || !Connections.MX;
    if (isKnown) finishOne(position);
    else Connections.MX.getScript(path, () => finishOne(position));
  });
}
