import type { IWidget } from '../../cards/widgets/widget.ts';
import type { CommandParameters } from '../../commands/base/parameters.ts';
import { RecordSet } from '../../records/record-set.ts';
import { Draft, type FoundDraft } from '../../state/drafts/drafts.ts';
import { writeDown } from '../../state/drafts/written-values.ts';

/** What opened a card. */
interface Opening {
  params: CommandParameters;
  label?: string;
  title: string;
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
  const records = () => (widget.recordSet instanceof RecordSet ? widget.recordSet.toArray() : []);
  const draft = new Draft(
    'card',
    (texts) => {
      const content = writeDown({ params, label, records: widget.recordSet }, texts);
      return { title, content: content as any, answers: writeDown([...entered], texts) };
    },
    former,
    records,
  );
  htmlDom?.addEventListener('input', ({ target }) => {
    const { form, name, value } = target as HTMLInputElement;
    if (!form || !name) return;
    entered.set(name, value);
    draft.changed();
  });
  // Its commands have run. What doesn't store the record has sent it elsewhere.
  htmlDom?.addEventListener('submit', () => draft.sentOff());
  // The panel asks before it is closed.
  if (former) {
    setTimeout(() => htmlDom?.querySelector('form')?.dispatchEvent(new Event('change', { bubbles: true })));
  }
  return () => draft.close();
}
