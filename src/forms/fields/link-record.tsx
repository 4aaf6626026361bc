import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { useRedraw } from '../../foundation/store/use-redraw.ts';
import { FieldFrame } from './frame.tsx';
import { OptionBox } from './option-box.tsx';
import { RecordSearch } from './record-search.ts';
import { registerWidget } from './registry.ts';
import type { FieldProps } from './types.ts';
import { editableText } from './value-text.ts';

const STATUS = {
  rest: undefined,
  asking: 'Searching…',
  answered: 'Nothing found',
  failed: 'No answer yet. You can go on typing.',
};

/** What becomes of a text that was left before there was an answer. */
const LEFT = {
  rest: undefined,
  asking: 'This is still being looked up. What you typed is there already.',
  answered: undefined,
  failed: 'This could not be looked up yet, so no other field is filled in. What you typed stays.',
};

/** A text box that searches records while somebody types. The one that is chosen fills other fields in. */
function LinkRecord(field: FieldProps) {
  const [search] = useState(() => new RecordSearch(field));
  const redraw = useRedraw();
  useLayoutEffect(() => {
    search.changed = redraw;
    return () => search.close();
  }, [search]);

  search.field = field;
  const text = editableText(field.value);
  const linked = search.recordOf(text);
  /** The text whose record was handed over. Two such fields would else take turns without end. */
  const linkedText = useRef<string | null | undefined>(null);
  const isInUse = useRef(false);
  if (!linked) linkedText.current &&= undefined;
  else if (linkedText.current !== text) {
    // Whoever finds the name of a stored record again has chosen nothing new.
    const isStored = linkedText.current === null && text === editableText(field.initialValue);
    linkedText.current = text;
    field.handleChange(linked, isStored || !isInUse.current);
  }

  const change = (entered: string) => {
    isInUse.current = true;
    search.type(entered);
    field.onChange(entered);
  };
  const control = (
    <OptionBox
      field={field}
      listId={`resultList_${field.id}`}
      text={text}
      placeholder="Start Typing"
      isFreeText
      options={search.suggestionsFor(text)}
      status={STATUS[search.state]}
      onText={change}
      onChoose={({ value }) => change(value)}
      onLeave={() => {
        isInUse.current = false;
        redraw();
        field.onBlur();
      }}
    />
  );
  const note = text && !linked && !isInUse.current ? LEFT[search.state] : undefined;
  const after = (
    <>
      {control}
      {note && (
        <p class="help-text" role="status">
          {note}
        </p>
      )}
    </>
  );
  return <FieldFrame field={field} after={after} />;
}

registerWidget('linkrecord', LinkRecord);
