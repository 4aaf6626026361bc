/**
 * The queue in which all cards of the page wait for their turn, so that a long list doesn't ask for dozens of files at
 * once. Its values are the page's own: one that is there already stays.
 */

/** A card that waits to be drawn, or is being drawn. */
export interface QueuedCard {
  isDisposed: boolean;
  /** Frees the card's slot when nothing comes of it. */
  slotTimer?: ReturnType<typeof setTimeout>;
}

export interface QueueEntry<Item extends QueuedCard = QueuedCard> {
  /** The card's properties when it was mounted. */
  params: object;
  item: Item;
}

interface Page {
  _qel_ww_queue_: QueueEntry[];
  /** How many have begun and hold a slot, whatever its name says. */
  _qel_ww_maxThreads_: number;
  /** One more than this may run. */
  maxNumOfThreadsForCardList: number;
  /** Milliseconds after which a card no longer counts as running. */
  maxTimeoutForCardList: number;
}

const page = globalThis as unknown as Page;
page._qel_ww_queue_ ??= [];
page._qel_ww_maxThreads_ ??= 0;
page.maxNumOfThreadsForCardList ??= 8;
page.maxTimeoutForCardList ??= 5000;

/** Draws one card. It must free the slot, or leave that to the timer. */
type Run = (entry: QueueEntry<any>) => void;

let run: Run = () => {};
let chances = 0;
let isStarting = false;

/** Who draws the cards. */
export function drawCardsWith(draw: Run): void {
  run = draw;
}

function startNext(): void {
  if (page._qel_ww_queue_.length === 0 || page._qel_ww_maxThreads_ > page.maxNumOfThreadsForCardList) return;
  const entry = page._qel_ww_queue_.shift()!;
  entry.item.slotTimer = setTimeout(releaseSlot, page.maxTimeoutForCardList);
  page._qel_ww_maxThreads_++;
  run(entry);
}

/** Each chance starts one card at most. One that comes while a card is being started waits: a list may hold thousands. */
function giveChance(): void {
  chances++;
  if (isStarting) return;
  isStarting = true;
  try {
    for (; chances > 0; chances--) startNext();
  } finally {
    isStarting = false;
    chances = 0;
  }
}

function releaseSlot(): void {
  if (page._qel_ww_maxThreads_ <= 0) return;
  page._qel_ww_maxThreads_--;
  giveChance();
}

export function enqueue(entry: QueueEntry): void {
  page._qel_ww_queue_.push(entry);
  giveChance();
}

/** The card is done with: the next one may begin. */
export function finishCard(card: QueuedCard): void {
  clearTimeout(card.slotTimer);
  releaseSlot();
}

/** Replaces the page's limits where a text or number reads as a whole number. */
export function setLimits(most: unknown, timeout: unknown): void {
  const [count, milliseconds] = [most, timeout].map((value) => Number.parseInt(String(value), 10));
  if (!Number.isNaN(count)) page.maxNumOfThreadsForCardList = count;
  if (!Number.isNaN(milliseconds)) page.maxTimeoutForCardList = milliseconds;
}
