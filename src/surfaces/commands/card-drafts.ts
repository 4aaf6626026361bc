import type { IWidget } from '../../cards/widgets/widget.ts';
import type { CommandParameters } from '../../commands/base/parameters.ts';
import { type NewRecord, newRecord } from '../../edits/queue/stored-records.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { Resource } from '../../resources/resource.ts';
import { Draft, type FoundDraft } from '../../state/drafts/drafts.ts';
import { writeDown } from '../../state/drafts/written-values.ts';

/** What opened a card. */
interface Opening {
  params: CommandParameters;
  label?: string;
  title: string;
}

/** Records that nobody has stored before. */
function newRecordsOf({ recordSet }: IWidget): NewRecord[] {
  const connectionId = Connections.LOCAL ? 'LOCAL' : 'MX';
  const records: DataRecord[] = recordSet instanceof RecordSet ? recordSet.toArray() : [];
  return records.flatMap((record) => {
    const resource = Resource.getResource(record.getResourceName() ?? '', connectionId);
    const isNew = record.val('_RECSEQ') != null && !record.val('_CREATEDDATE');
    return resource && isNew ? [newRecord(record, resource.getResourceName(), connectionId)] : [];
  });
}

/**
 * Has the device keep a card while somebody fills in its form, which edits the card's own record. Gives what to call when the card
 * is closed.
 */
export function keepCard(
  { params, label, title }: Opening,
  widget: IWidget,
  former?: FoundDraft,
): () => void {
  const { htmlDom } = widget;
  const entered = new Map<string, string>();
  let hasEntries = former !== undefined;
  const draft = new Draft(
    'card',
    (texts) => {
      if (!hasEntries) return null;
      const content = writeDown({ params, label, records: widget.recordSet }, texts);
      return { title, content: content as any, answers: writeDown([...entered], texts) };
    },
    former,
  );
  htmlDom?.addEventListener('input', ({ target }) => {
    const { form, name, value } = target as HTMLInputElement;
    if (!form || !name) return;
    hasEntries = true;
    entered.set(name, value);
    draft.changed();
  });
  // Its commands have run.
  htmlDom?.addEventListener('submit', () => {
    draft.willBe(newRecordsOf(widget));
    hasEntries = false;
    draft.changed();
  });
  // The panel asks before it is closed.
  if (former) {
    setTimeout(() => htmlDom?.querySelector('form')?.dispatchEvent(new Event('change', { bubbles: true })));
  }
  return () => {
    // Where its command closes the card, the form no longer tells that it was sent off.
    draft.willBe(newRecordsOf(widget));
    draft.end();
  };
}
