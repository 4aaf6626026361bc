import type { RequestParameters } from '../../foundation/connection/types.ts';
import { ResolveAliases } from '../../foundation/util/aliases.ts';

/**
 * The questions by which the default map composition is found and read. They stand in one place, because the app's start
 * sends them before their turn, and has to ask the same.
 */

/** Where a composition lies inside of the folders that are searched. */
export function compositionPattern(name: string): string {
  return `MapCompositions/${name}.xml`;
}

/** Searches a folder for a composition: for "BrowsePath.aspx". */
export function compositionSearch(folder: string, pattern: string): RequestParameters {
  return { folder_name: folder, search_pattern: pattern };
}

/** Reads a composition as it was saved last. */
export function compositionFile(path: string, mapOrRegistry: object | null | undefined): RequestParameters {
  return {
    file: ResolveAliases(path, mapOrRegistry),
    folder_location: 'STAGING',
    outputFormat: 'string',
  };
}
