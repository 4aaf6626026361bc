import { error as logError } from '../../foundation/util/log.ts';
import { keepText, pageStorage } from '../../foundation/util/page-storage.ts';
import { type MediaPlace, placeOf } from '../../platform/shell/files.ts';

/** Local storage keeps the locations here, the oldest first. */
const KEY = 'tqMedia';

/** So many are kept. By then, the records that hold the older ones are long saved. */
const LIMIT = 1000;

type Noted = Map<string, MediaPlace | null>;

let read: { text: string | null; noted: Noted } = { text: null, noted: new Map() };

function notedLocations(): Noted {
  const text = pageStorage()?.getItem(KEY) ?? null;
  if (text !== null && text !== read.text) {
    try {
      read = { text, noted: new Map(JSON.parse(text)) };
    } catch (failure) {
      logError(failure);
    }
  }
  return read.noted;
}

/**
 * Remembers that the camera, the album or a recorder of this device has handed out this location, before anybody else gets
 * it. Only photos and recordings at noted locations are ever read and sent: a record's text, which others may have
 * written, could name any file of the device. A location that holds the whole content ("data:…") needs no note.
 */
export function noteMediaLocation(address: string): void {
  if (!address || /^data:/i.test(address)) return;
  const noted = new Map(notedLocations());
  noted.delete(address);
  noted.set(address, placeOf(address) ?? null);
  const text = JSON.stringify([...noted].slice(-LIMIT));
  // Where there is no room, this page still knows it.
  read = { text: keepText(KEY, text) ? text : read.text, noted };
}

/** Whether this device has handed out the location, and if so, in which folder of the app it lies. */
export function findNoted(address: string): { place?: MediaPlace } | undefined {
  const place = notedLocations().get(address);
  return place === undefined ? undefined : place ? { place } : {};
}
