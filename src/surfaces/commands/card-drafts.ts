import type { IWidget } from '../../cards/widgets/widget.ts';
import type { CommandParameters } from '../../commands/base/parameters.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { Draft, draftLeft, type Entered, type FoundDraft } from '../../state/drafts/drafts.ts';
import { type KeptTexts, writeDown } from '../../state/drafts/written-values.ts';
import { type Entries, openEntries } from '../../state/open-entries.ts';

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
  const isOnCard = (record: DataRecord) =>
    widget.recordSet instanceof RecordSet && widget.recordSet.toArray().includes(record);
  const readEntries = (texts: KeptTexts): Entered => {
    const content = writeDown({ params, label, records: widget.recordSet }, texts);
    const heading = htmlDom?.querySelector('h2')?.textContent?.trim();
    return {
      title: title || heading || '',
      content: content as any,
      answers: writeDown([...entered], texts),
    };
  };
  const beginDraft = () => new Draft('card', readEntries, former, isOnCard);
  // Most cards have no form.
  let draft = former && beginDraft();
  const note = ({ target }: Event) => {
    const { form, name, value } = target as HTMLInputElement;
    if (!form || !name || entered.get(name) === value) return;
    entered.set(name, value);
    draft ??= beginDraft();
    draft.changed();
  };
  for (const name of ['input', 'change']) htmlDom?.addEventListener(name, note);
  // The panel asks before it is closed.
  if (former) {
    setTimeout(() => htmlDom?.querySelector('form')?.dispatchEvent(new Event('change', { bubbles: true })));
  }
  return () => draft;
}

/** What becomes of the drafts of the cards that a panel shows. */
export class PanelDrafts {
  /** They tell whether the user would lose something. Whoever asks him about it first settles that. */
  private readonly entries: Entries | undefined;

  constructor(
    panelId: string,
    private readonly waysToDrafts: ReturnType<typeof keepCard>[],
  ) {
    this.entries = openEntries.find((entries) => entries.panelId === panelId);
  }

  private get drafts(): Draft[] {
    return this.waysToDrafts.flatMap((draftOf) => draftOf() ?? []);
  }

  /** A command of a card has run. */
  settle({ executed, closeWindow }: { executed?: boolean; closeWindow?: boolean } = {}): void {
    const { drafts, entries } = this;
    const isSaved = executed !== false && drafts.length > 0 && drafts.every(({ isUnsaved }) => !isUnsaved);
    if (entries && (closeWindow || isSaved)) entries.hasAny = false;
  }

  /** The panel is gone. What nobody has settled is offered to the user again. */
  leave(): void {
    // A command that has closed the panel tells only then that it is done with it.
    queueMicrotask(() => {
      for (const draft of this.drafts) {
        if (this.entries?.hasAny) draftLeft._notify(draft);
        else draft.close();
      }
    });
  }
}
