/** What the search bar reads out for those who don't see the map move. */
export function readOut(searchBox: Element | null, text: string): void {
  const news = searchBox?.closest('.search-toolbar')?.querySelector('.search-news');
  if (news) news.textContent = text;
}

/** Has the search bar show that an answer is on its way, or that it has come. */
export function showWaiting(searchBox: Element | null, isWaiting: boolean): void {
  searchBox?.setAttribute('aria-busy', String(isWaiting));
  readOut(searchBox, isWaiting ? 'Searching...' : '');
}
