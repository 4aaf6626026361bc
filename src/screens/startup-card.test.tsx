/*
 * Takes the card of the start-up through a whole run against a real store: empty, with rows,
 * failed and closed. Each expectation follows its dispatch without a wait, so the redraw has to be
 * finished when dispatch returns.
 */
import { render } from 'preact';
import { expect, test } from 'vitest';
import { setupQelStore } from '../start/store-tree.ts';
import { addProcess, closeStartupScreen, hasError, updateProcessStatus } from '../state/startup-card.ts';
import { StartupScreenContainer } from './startup-card.tsx';

/** What a person reads, without what the page hides. */
// biome-ignore lint/performance/useDomNodeTextContent: hidden text must not count
const read = (element: Element): string => (element as HTMLElement).innerText.replace(/\s+/g, ' ').trim();

test('the card follows the start-up, becomes an alert when a step fails, and hides at the end', () => {
  // It has to hang in the document: innerText leaves out hidden text only for elements that are
  // being rendered.
  const page = document.body.appendChild(document.createElement('main'));
  const { dispatch } = setupQelStore();
  render(<StartupScreenContainer isSmall />, page);
  const card = () => page.querySelector('section')!;
  expect(read(page)).toBe('Update In Progress Getting Things Ready...');

  dispatch(addProcess('init', 'Loading Map'));
  dispatch(addProcess('sync', 'Syncing Your Data'));
  dispatch(addProcess('load', 'Loading Property Data'));
  dispatch(updateProcessStatus('init', 'DONE'));
  dispatch(updateProcessStatus('sync', 'RUNNING'));
  // Each row holds all four marks in the markup. "Done" is read in the first row alone because the
  // others carry the class hide.
  expect([...page.querySelectorAll('li')].map(read)).toEqual([
    'Loading Map Done',
    'Syncing Your Data',
    'Loading Property Data',
  ]);
  expect(page.querySelectorAll('.pulse:not(.hide)')).toHaveLength(1);
  expect(card().classList).not.toContain('width-60');

  // An empty message brings up the fallback text, whose double space the helper folds into one.
  dispatch(hasError(true, ''));
  expect(read(page)).toBe(
    'Alert! An Error Has Occurred. Please Restart The Application To Update. Restart Application',
  );
  expect(card().classList).toContain('width-60');

  dispatch(closeStartupScreen());
  expect(read(page)).toBe('');
  render(null, page);
});
