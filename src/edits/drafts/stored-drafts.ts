/** What the stores say of the drafts that were given to them. */
import { Connections } from '../../foundation/registries/connections.ts';
import { error as logError } from '../../foundation/util/log.ts';
import type { EditClient } from '../edit-client.ts';
import { editQueue } from '../persistence.ts';
import type { StoredEdit } from '../queue/edit-journal.ts';
import { whenEditsAreKnown } from '../queue/waiting-edits.ts';
import { type DraftMark, forgetArrivals, noteStoredParts, readArrivals } from './draft-marks.ts';

const marksIn = (edits: readonly StoredEdit[]): DraftMark[] => edits.flatMap(({ marks }) => marks ?? []);

const deviceClient = (): EditClient | null | undefined => Connections.LOCAL?.getTransactionClient?.();

/** Whether edits of the draft wait to be sent. */
export const isWaiting = (draft: string): boolean =>
  marksIn(editQueue.waitingEdits()).some((mark) => mark.draft === draft);

/** Whether edits of the draft wait for which the device has no room: they end with this page. */
export const isOnlyInPage = (draft: string): boolean =>
  marksIn(editQueue.notKept()).some((mark) => mark.draft === draft);

/** Whether the data service has refused edits of the draft, and the user has yet to say what is to become of them. */
export const isSetAside = (draft: string): boolean =>
  marksIn(editQueue.allSetAside()).some((mark) => mark.draft === draft);

/** The drafts of which every record waits to be sent, stands in a table of the device, or has arrived. */
export async function findStoredDrafts(): Promise<Set<string>> {
  await whenEditsAreKnown();
  const onDevice = deviceClient()?.readDraftMarks?.() ?? [];
  const marks = [...marksIn(editQueue.waitingEdits()), ...(await readArrivals()), ...(await onDevice)];
  noteStoredParts(marks);
  const isWhole = ({ draft, total }: DraftMark) =>
    new Set(marks.filter((mark) => mark.draft === draft).map(({ part }) => part)).size >= total;
  return new Set(marks.filter(isWhole).map(({ draft }) => draft));
}

/** Nobody will ask for the drafts stored so far any more, but for those that `isOpen` tells of. */
export async function forgetStoredDrafts(isOpen: (draft: string) => boolean): Promise<void> {
  await Promise.all([forgetArrivals(isOpen), deviceClient()?.forgetDraftMarks?.(isOpen)]).catch(logError);
}
