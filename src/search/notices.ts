import { errorMessage, isOffline, isSessionExpired, isUnanswered } from '../foundation/connection/types.ts';
import { error } from '../foundation/util/log.ts';
import { showToast } from '../platform/widgets/toast.ts';

/** Longer texts would fill the notice. */
const MAX_SHOWN = 40;

const quoted = (text: string) => `“${text.length > MAX_SHOWN ? `${text.slice(0, MAX_SHOWN - 1)}…` : text}”`;

/** Says that the search has been answered, and that there is nothing of that kind. */
export function tellNothingFound(text: string, keywords: string[] = []): void {
  const what = text ? `There is nothing for ${quoted(text)}.` : 'Type what you are looking for.';
  const examples = keywords.map((keyword) => `“${keyword}:”`);
  const list = new Intl.ListFormat('en', { type: 'disjunction' }).format(examples);
  const hint = examples.length ? ` You can also begin with ${list}.` : '';
  showToast(what + hint, { header: text ? 'Nothing found' : 'Search' });
}

/** Says that nobody knows yet what a text with a keyword means. */
export function tellSearchesMissing(): void {
  showToast('Not all searches have arrived yet. Please search again in a moment.', { header: 'No answer' });
}

/** Says why a search has brought nothing, and that it is worth another try. What was typed is still in the box. */
export function tellFailure(failure: unknown): void {
  error(`The search has failed: ${errorMessage(failure)}`);
  // The user is asked to log in again, which says enough.
  if (isSessionExpired(failure)) return;
  if (isOffline(failure))
    showToast('Search again as soon as you have a connection.', { header: 'No network' });
  else if (isUnanswered(failure))
    showToast('The data service does not answer. Please search again.', { header: 'No answer' });
  else showToast('The data service can not search for this.', { header: 'Search failed' });
}
