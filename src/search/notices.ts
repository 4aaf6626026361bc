import {
  errorMessage,
  isOffline,
  isOwnRefusal,
  isSessionExpired,
  isUnanswered,
  refusalText,
} from '../foundation/connection/types.ts';
import { tellSlip } from '../foundation/util/author-slip.ts';
import { error } from '../foundation/util/log.ts';
import { showToast } from '../platform/widgets/toast.ts';
import type { SearchHint } from './types.ts';

/** In place of suggestions, while somebody types. */
export const NO_SUCH_ADDRESS = 'No address begins like this.';
export const NO_SUGGESTIONS = 'No addresses can be suggested without a connection.';

/** Longer texts would fill the notice. */
const MAX_SHOWN = 40;

let endLast = () => {};

/** Only the newest question counts: what is said of it takes the place of what was said before. */
function say(text: string, header: string): void {
  endLast();
  endLast = showToast(text, { header });
}

/** Somebody looks for something else, and needs the room. */
export function endNotices(): void {
  endLast();
}

const quoted = (text: string) => `“${text.length > MAX_SHOWN ? `${text.slice(0, MAX_SHOWN - 1)}…` : text}”`;

function hintAt(keywords: SearchHint[]): string {
  const examples = keywords.map(({ keyword, title }) => {
    const isPlain = !title || title.toLowerCase() === keyword.toLowerCase();
    return `“${keyword}:”${isPlain ? '' : ` (${title})`}`;
  });
  const list = new Intl.ListFormat('en', { type: 'disjunction' }).format(examples);
  return examples.length ? ` You can also begin with ${list}.` : '';
}

/** Says that the search has been answered, and that there is nothing of that kind. */
export function tellNothingFound(text: string, keywords: SearchHint[] = []): void {
  const what = text ? `There is nothing for ${quoted(text)}.` : 'Type what you are looking for.';
  say(what + hintAt(keywords), text ? 'Nothing found' : 'Search');
}

/** Says that the search has found something of another name, for want of a better one. */
export function tellGuess(text: string, found: string, keywords: SearchHint[] = []): void {
  say(`${quoted(found)} comes closest.${hintAt(keywords)}`, `There is no ${quoted(text)}`);
}

/** Says that nobody knows yet what a text with a keyword means. */
export function tellSearchesMissing(): void {
  say('Not all searches have arrived yet. Please search again in a moment.', 'No answer');
}

/**
 * Says why a search has brought nothing, and that it is worth another try. What was typed is still in the box.
 *
 * @param file the search file, where the fault may lie
 */
export function tellFailure(failure: unknown, file?: string): void {
  if (file && isOwnRefusal(failure))
    tellSlip(file, `The data service refuses a search: ${refusalText(failure)}.`, 'It finds nothing.');
  else error(`The search has failed: ${errorMessage(failure)}`);
  if (isSessionExpired(failure)) say('Search again when you are logged in.', 'Not logged in');
  else if (isOffline(failure)) say('Search again as soon as you have a connection.', 'No network');
  else if (isUnanswered(failure)) say('The data service does not answer. Please search again.', 'No answer');
  else say('The data service can’t search for this.', 'Search failed');
}
