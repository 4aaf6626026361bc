import { createElement } from 'preact';
import { useRef } from 'preact/hooks';
import { describedBy } from '../../commands/query/unsent-records.ts';
import { NUMBER_TYPES, withoutThousands } from '../../records/answers/number-texts.ts';
import { schemaTypeOf } from '../../records/record-output.ts';
import { splitFullName } from '../state/types.ts';
import { Digits, Range } from '../validation/validators.ts';
import { controlAttributes, FieldFrame, frameClasses } from './frame.tsx';
import { registerWidget } from './registry.ts';
import type { FieldProps } from './types.ts';
import { editableText, valueText } from './value-text.ts';

export const isNotDrawn = ({ ishidden }: FieldProps) => String(ishidden).toLowerCase() === 'true';

/** Whether the layer has a number there. Where nobody knows that yet: whether the field asks for one, or tests for it. */
function isForNumbers({ record, name, inputmode, validators }: FieldProps): boolean {
  const type = schemaTypeOf(describedBy(record?.getResourceName() ?? ''), name);
  if (type) return NUMBER_TYPES.has(type);
  return (
    /^decimal$/i.test(String(inputmode)) ||
    Object.values(validators ?? {}).some(
      ({ validator }) => validator instanceof Digits || validator instanceof Range,
    )
  );
}

function TextBox(field: FieldProps) {
  /** What stood there when the user came. */
  const former = useRef('');
  if (isNotDrawn(field)) return null;
  const leave = ({ currentTarget: { value } }: { currentTarget: HTMLInputElement }) => {
    const isTyped = value !== former.current && isForNumbers(field);
    const number = isTyped ? withoutThousands(value, former.current) : value;
    field.onBlur(number === value ? undefined : number);
  };
  return (
    <FieldFrame field={field}>
      <input
        enterkeyhint="next"
        {...controlAttributes(field)}
        type="text"
        value={editableText(field.value)}
        onFocus={({ currentTarget }) => {
          former.current = currentTarget.value;
        }}
        onInput={field.onChange}
        onBlur={leave}
      />
    </FieldFrame>
  );
}

function TextArea(field: FieldProps) {
  return (
    <FieldFrame field={field}>
      <textarea
        rows={3}
        cols={75}
        {...controlAttributes(field)}
        value={editableText(field.value)}
        onInput={field.onChange}
        onBlur={field.onBlur}
      />
    </FieldFrame>
  );
}

/** What the field held at first. For one in a section, `initial` is what the definition gives to new ones. */
const firstValueOf = ({ fieldKey, initial, initialValue }: FieldProps): unknown =>
  splitFullName(fieldKey) ? initialValue : initial;

/** Shows what the field held at first, and takes nothing. */
function ReadOnly(field: FieldProps) {
  return (
    <div class={frameClasses(field)}>
      <h6>
        {field.label}
        <span class="colon">{valueText(firstValueOf(field))}</span>
      </h6>
    </div>
  );
}

/** Elements that a definition may choose for its text. */
const TEXT_ELEMENTS = new Set(
  'p span div h1 h2 h3 h4 h5 h6 strong em b i small pre blockquote code'.split(' '),
);

function DisplayOnly(field: FieldProps) {
  const text = [field.text, firstValueOf(field)].find((each) => typeof each === 'string' && each !== '');
  if (!text) return null;
  const tag = String(field.tag ?? '').toLowerCase();
  return (
    <div class={frameClasses(field)}>{createElement(TEXT_ELEMENTS.has(tag) ? tag : 'p', null, text)}</div>
  );
}

registerWidget('textbox', TextBox);
registerWidget('textarea', TextArea);
registerWidget('readonly', ReadOnly);
registerWidget('displayonly', DisplayOnly);
