/** Has the search bar show that an answer is on its way, or that it has come. */
export function showWaiting(searchBox: Element | null, isWaiting: boolean): void {
  searchBox?.setAttribute('aria-busy', String(isWaiting));
}
