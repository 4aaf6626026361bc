import { findLogin } from '../../edits/queue/waiting-edits.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { keepText, pageStorage } from '../../foundation/util/page-storage.ts';
import type { PullProgress } from '../../offline/replication/page-request.ts';
import { currentUser } from '../../state/application-context.ts';

/** How far the tables are that the device has never held as a whole. Until they are there, the app needs a network. */
export interface FirstLoad extends PullProgress {
  phase: 'under way' | 'stopped' | 'done';
  /** It has stopped because the device has no room left. */
  isFull?: boolean;
  /** Layers of which nothing has come, where all others are there: the user may have lost the right to them. */
  missing?: string[];
}

/** How the tables on the device stand to the data service. */
interface DataState {
  /** When they were the same last, in milliseconds since 1970; null when nobody knows, or when there are no tables. */
  upToDate: number | null;
  /** The last exchange has failed. */
  hasFailed: boolean;
  /** Null when the device held all tables from the start. */
  firstLoad: FirstLoad | null;
}

export const dataState: DataState = { upToDate: null, hasFailed: false, firstLoad: null };

/** Notified with each change. */
export const dataStateChanged = new QelEvent<void>();

export function changeDataState(state: Partial<DataState>): void {
  Object.assign(dataState, state);
  dataStateChanged._notify();
}

const keyOf = () => `tablesUpToDate_${currentUser()}`;

/** When the user's tables were the same last, be it before this start. */
export const lastUpToDate = (): number | null => Number(pageStorage()?.getItem(keyOf())) || null;

export const keepUpToDate = (time: number) => keepText(keyOf(), String(time));

const countOf = (count: number) => count.toLocaleString('en-US');

/** What the user hears of it, on the map and in the menu. */
export function firstLoadWords({ phase, done, total, isFull, missing = [] }: FirstLoad): {
  text: string;
  more: string;
} {
  const count = total > 0 ? `${countOf(done)} of ${countOf(total)} records` : '';
  const lack = missing.length > 0 && `Missing: ${missing.join(', ')}`;
  switch (phase) {
    case 'under way':
      return { text: 'Getting ready for work offline', more: count || 'Your data comes to this device' };
    case 'stopped':
      return {
        text: 'Not ready for work offline',
        more: isFull
          ? 'This device is full. Free some space, and it goes on by itself'
          : [lack || count, findLogin() ? 'Goes on after a login' : 'Tried again by itself']
              .filter(Boolean)
              .join('. '),
      };
    case 'done':
      return { text: 'Ready for work offline', more: 'Your data is on this device' };
  }
}
