import { getClass } from '../../foundation/util/basics.ts';
import { error } from '../../foundation/util/log.ts';
import {
  ADDRESS_SEARCH,
  type LocateTable,
  type SelectCallback,
  type Suggestion,
  type SuggestionSource,
} from '../types.ts';
import { ProximityAddressAutocomplete } from './proximity-source.ts';

/** Makes the sources that a search configuration names, in its order. One whose class nobody publishes is left out. */
export function makeSources(
  mapName: string,
  searchBox: Element | null,
  locates: LocateTable,
  select: SelectCallback,
  setupType?: string,
): SuggestionSource[] {
  return Object.entries(locates).flatMap(([keyword, { autocompletes, className }]): SuggestionSource[] => {
    if (!autocompletes) return [];
    if (keyword === ADDRESS_SEARCH) {
      const Source = getClass(className ?? '') ?? ProximityAddressAutocomplete;
      return [new Source(mapName, searchBox, locates, select)];
    }
    return autocompletes.flatMap((setting) => {
      const Source = getClass(setting.className ?? '');
      if (Source) return [new Source(mapName, setting, setupType)];
      error(`The autocomplete class '${setting.className}' was not found.`);
      return [];
    });
  });
}

/** Adds what is new. The first answer is taken as it is. */
export function mergeSuggestions(merged: Suggestion[], suggestions: Suggestion[] | null | undefined): void {
  if (!Array.isArray(suggestions)) return;
  if (!merged.length) {
    merged.push(...suggestions);
    return;
  }
  for (const suggestion of suggestions) {
    if (!merged.some(({ value }) => value && value === suggestion.value)) merged.push(suggestion);
  }
}

/** The typed text as the sources are asked for it. */
export function trimExtraWhiteSpace(text: string): string {
  return text.trimStart().replace(/\s{2,}/g, ' ');
}

/** Tells two suggestions of one address apart from those of two. */
export function addressKeyOf({ row }: Suggestion): string {
  return `${row.LOCATION_ID}_${row.ADDRESS_ID}`;
}
