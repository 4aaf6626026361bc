import type { IWidget } from '../../cards/widgets/widget.ts';
import type { CommandParameters } from '../../commands/base/parameters.ts';
import { RecordSet } from '../../records/record-set.ts';
import { Draft, type Entered, type FoundDraft } from '../../state/drafts/drafts.ts';
import { type KeptTexts, writeDown } from '../../state/drafts/written-values.ts';

/** What opens a card like it. */
interface Opening {
  params: CommandParameters;
  label?: string;
  /** Without one, the card's own heading tells what it is about. */
  title: string;
}

/**
 * Has the device keep a card while somebody fills in its form, which edits the card's own record. Gives the way to the draft, which
 * is there as soon as something has been entered: whoever takes the card away closes or leaves it.
 */
export function keepCard(
  { params, label, title }: Opening,
  widget: IWidget,
  former?: FoundDraft,
): () => Draft | undefined {
  const { htmlDom } = widget;
  const entered = new Map<string, string>();
  const records = () => (widget.recordSet instanceof RecordSet ? widget.recordSet.toArray() : []);
  const readEntries = (texts: KeptTexts): Entered => {
    const content = writeDown({ params, label, records: widget.recordSet }, texts);
    const heading = htmlDom?.querySelector('h2')?.textContent?.trim();
    return {
      title: title || heading || '',
      content: content as any,
      answers: writeDown([...entered], texts),
    };
  };
  const beginDraft = () => new Draft('card', readEntries, former, records);
  // Most cards have no form.
  let draft = former && beginDraft();
  htmlDom?.addEventListener('input', ({ target }) => {
    const { form, name, value } = target as HTMLInputElement;
    if (!form || !name) return;
    entered.set(name, value);
    draft ??= beginDraft();
    draft.changed();
  });
  // The panel asks before it is closed.
  if (former) {
    setTimeout(() => htmlDom?.querySelector('form')?.dispatchEvent(new Event('change', { bubbles: true })));
  }
  return () => draft;
}
