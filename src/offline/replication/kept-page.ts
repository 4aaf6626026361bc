import type { StorePage } from './page-request.ts';

/** Milliseconds for which a page is tried again as it came, before it is fetched anew. */
const KEPT = 600_000;

/** The last page that came, when the device had no room for it: fetching it again in each run would cost the line. */
export class KeptPage {
  private page: { store: StorePage; until: number } | null = null;

  keep(store: StorePage): void {
    this.page = { store, until: performance.now() + KEPT };
  }

  /** Fails while there is still no room, so that nothing else is fetched. */
  async store(device?: string): Promise<void> {
    if (this.page && performance.now() < this.page.until) await this.page.store(device);
    this.page = null;
  }
}
