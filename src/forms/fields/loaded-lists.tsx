/*
 * Draws two kinds of field whose choices come from a loaded list: a plain select, and a text box
 * that searches the list and can hold several choices. Both take entries, status and captions from
 * useLoadedList and tell useListedChoice which stored values they hold. The select passes a change
 * to choose at once. The search box gathers choices in a draft, which commit joins with commas and
 * hands to field.onBlur when the box is left.
 */
import { useMemo, useRef, useState } from 'preact/hooks';
import { useRedraw } from '../../foundation/store/use-redraw.ts';
import { choiceAttributes, NO_CHOICE } from './choice-fields.tsx';
import { choose } from './choosing.ts';
import { announceEntry, FieldFrame } from './frame.tsx';
import type { ListEntry, ListKind } from './list-loader.ts';
import { ListFailure, useListedChoice, useLoadedList } from './loaded-list.tsx';
import { OptionBox } from './option-box.tsx';
import { registerWidget } from './registry.ts';
import type { FieldProps } from './types.ts';
import { valueText } from './value-text.ts';

const DROPDOWN: ListKind = { name: 'LayerPopulatedDropDown', takesAll: false };
const MULTI_SELECT: ListKind = {
  name: 'MultiSelect',
  textField: 'label',
  valueField: 'name',
  takesAll: true,
};

/** "None" is an answer, but no value. */
const withoutNone = (field: FieldProps, value: string) =>
  field.none === 'true' && value === 'None' ? '' : value;

function LayerPopulatedDropDown(field: FieldProps) {
  const loader = useLoadedList(field, DROPDOWN);
  const { entries, status } = loader.list;
  const current = valueText(field.value);
  const isKnown = entries.some(({ value }) => value === current);
  // Also without the list, or beside it, what the form holds can be seen.
  const isKept = current !== '' && !isKnown;
  useListedChoice(field, loader, current === '' ? [] : [current]);
  // The same elements are reused until the entries change, so a new value alone doesn't build a
  // long list again.
  const options = useMemo(
    () =>
      entries.map(({ text, value }, index) => (
        <option key={index} value={value}>
          {text}
        </option>
      )),
    [entries],
  );
  const leave = () => {
    const left = withoutNone(field, current);
    field.onBlur(left === current ? undefined : left);
  };
  return (
    <FieldFrame field={field} after={<ListFailure loader={loader} />}>
      <select
        {...choiceAttributes(field)}
        value={current}
        onChange={({ currentTarget }) => choose(field, currentTarget.value)}
        onBlur={leave}
      >
        <option value="">{NO_CHOICE}</option>
        {isKept && <option value={current}>{loader.captions.get(current) ?? current}</option>}
        {options}
        {status && <option disabled>{status}</option>}
      </select>
    </FieldFrame>
  );
}

/** The stored values of several choices. A value of the list may hold a "," itself. */
function valuesIn(text: string, entries: readonly ListEntry[]): string[] {
  const parts = text.split(',');
  // Splitting at each comma is enough while no value of the list contains one. Splitting an empty
  // text gives one empty part, so that case returns no values.
  if (parts.length === 1 || !entries.some(({ value }) => value.includes(','))) return text ? parts : [];
  const known = new Set(entries.map(({ value }) => value));
  const values: string[] = [];
  for (let start = 0; start < parts.length; ) {
    // Tries the longest run of parts first and shortens it until the list knows it. With the
    // values "a,b" and "c", the text "a,b,c" fails as a whole, then gives "a,b" and "c". A single
    // part is accepted even if unknown, so nothing stored is dropped and the loop always moves on.
    let end = parts.length;
    while (end > start + 1 && !known.has(parts.slice(start, end).join(','))) end--;
    values.push(parts.slice(start, end).join(','));
    start = end;
  }
  return values;
}

/**
 * The searched text must already be in lower case.
 */
const holds = (text: string, searched: string) => text.toLowerCase().includes(searched);

/** A list that is searched by typing. What is chosen there is stored when the field is left. */
function MultiSelect(field: FieldProps) {
  const { multi, initialValue, label } = field;
  const loader = useLoadedList(field, MULTI_SELECT);
  const { entries, status } = loader.list;
  const isMultiple = Boolean(multi);
  /** What was chosen since the field was entered. */
  const draft = useRef<string[] | null>(null);
  const redraw = useRedraw();
  const [searched, setSearched] = useState<string | null>(null);

  const stored = valueText(field.value);

  /** An initial value may be a caption, which stands for the value of its entry. */
  const storedValues = (): string[] => {
    const isCaption =
      stored &&
      stored === valueText(initialValue) &&
      String(field.ConvertLabelToValue).toLowerCase() === 'true';
    // Until the entries are loaded nothing matches, and the caption itself counts as the value.
    // Afterwards "Red" with an entry of value "1" gives "1", which commit then stores even if
    // nothing was chosen.
    const entry = isCaption && entries.find(({ text }) => text.toLowerCase() === stored.toLowerCase());
    if (entry) return [entry.value];
    return isMultiple ? valuesIn(stored, entries) : [stored].filter(Boolean);
  };
  // An empty draft means that all choices were taken back; only null falls back to what is stored.
  const chosen = draft.current ?? storedValues();
  useListedChoice(field, loader, storedValues());

  const offered = useMemo(() => {
    const text = searched?.trim().toLowerCase();
    return text ? entries.filter((entry) => holds(entry.text, text)) : entries;
  }, [entries, searched]);
  const isRemoved = isMultiple && field.removeSelected !== 'false' && chosen.length > 0;
  const options = isRemoved ? offered.filter(({ value }) => !chosen.includes(value)) : offered;

  const commit = () => {
    // "None" becomes empty only when it is the sole choice: "None,a" is stored as it is.
    const next = withoutNone(field, (draft.current ?? storedValues()).join(','));
    draft.current = null;
    field.onBlur(next === stored ? undefined : next);
  };

  const take = (values: string[]) => {
    // A ref holds the new values at once, so remove can call commit straight after this. Setting
    // it draws nothing, hence the redraw.
    draft.current = values;
    redraw();
  };

  const remove = (value: string, event: MouseEvent) => {
    const box = (event.currentTarget as Element).closest('.theme-material') as HTMLElement;
    // Has to be read before the redraw takes the clicked button away. With the focus inside,
    // leaving the box will commit later; without it no such event follows, so remove commits
    // itself.
    const isInUse = box.contains(document.activeElement);
    take(chosen.filter((each) => each !== value));
    announceEntry(box);
    if (isInUse) box.querySelector('input')?.focus();
    else commit();
  };

  const chooseOne = ({ value }: ListEntry) => {
    setSearched(null);
    if (!isMultiple) take([value]);
    else take(chosen.includes(value) ? chosen.filter((each) => each !== value) : [...chosen, value]);
  };

  const type = (text: string) => {
    setSearched(text);
    // Where one is chosen, the box holds its text: emptying it takes the choice back.
    if (!isMultiple && !text) take([]);
  };

  const textOf = (value: string) => loader.captions.get(value) ?? value;
  const control = (
    <>
      <OptionBox
        field={field}
        listId={`${field.id}-list`}
        text={searched ?? (isMultiple ? '' : chosen.map(textOf).join())}
        placeholder="Search"
        isReadOnly={field.searchable === 'false'}
        options={options}
        status={status ?? 'Nothing found'}
        chosen={chosen}
        isMultiple={isMultiple}
        staysOpen={field.closeonselect === 'false'}
        onText={type}
        onChoose={chooseOne}
        onLeave={() => {
          // Text that was typed but not chosen is no answer, so it is dropped and only the choices
          // are committed.
          setSearched(null);
          commit();
        }}
      >
        {isMultiple &&
          chosen.map((value) => (
            <button
              key={value}
              type="button"
              class="choice"
              aria-label={`Remove ${textOf(value)}`}
              onMouseDown={(event) => event.preventDefault()}
              onClick={(event) => remove(value, event)}
            >
              {textOf(value)}
            </button>
          ))}
      </OptionBox>
      <ListFailure loader={loader} />
    </>
  );
  return <FieldFrame field={field} label={label} after={control} />;
}

registerWidget('layerpopulateddropdown', LayerPopulatedDropDown);
registerWidget('multiselect', MultiSelect);
