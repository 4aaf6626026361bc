/*
 * Draws check boxes, selects and radio buttons for form fields, and registers them as widgets when
 * the module is loaded. What is shown comes from the field's props, and a change goes through
 * `choose`, which stores it and, if a touched field carries a message, runs the blur handler at
 * once. The select and the radio buttons first turn the definition's loosely shaped options and
 * buttons into plain lists. A stored value that matches none of these stays in the form until the
 * user picks another.
 */
import { useState } from 'preact/hooks';
import { listOf } from '../../foundation/connection/types.ts';
import { allowedAttributes } from './attributes.ts';
import { buttonsOf, choose, isChosen, useRadioGroups, whenLeft } from './choosing.ts';
import { controlAttributes, FieldFrame, frameClasses, HelpText } from './frame.tsx';
import { Messages, showsError } from './messages.tsx';
import { registerWidget } from './registry.ts';
import type { FieldProps } from './types.ts';
import { valueText } from './value-text.ts';

/** The template's attributes for controls are made for those that take text. */
export const choiceAttributes = (field: FieldProps) => controlAttributes({ ...field, template: undefined });

/**
 * Stores a boolean once clicked, even if the record held a text such as 'TRUE'. The comparison
 * with true gives the input a definite false where the flag is missing.
 */
function CheckBox(field: FieldProps) {
  return (
    <div class={frameClasses(field, showsError(field) && 'error')}>
      <label for={field.id} class={field.isrequired}>
        <input
          {...choiceAttributes(field)}
          type="checkbox"
          checked={field.checked === true}
          onChange={({ currentTarget }) => choose(field, currentTarget.checked)}
          onBlur={field.onBlur}
        />
        <span>{field.label}</span>
      </label>
      <HelpText field={field} />
      <Messages field={field} areBlocks />
    </div>
  );
}

/**
 * Label of the first option, whose value is empty; choosing it stores an empty text.
 */
export const NO_CHOICE = '--- Select An Option --- ';

interface OptionMembers {
  value?: string;
  label?: string;
  text?: string;
}

/**
 * Fills in what an option leaves out. `||` is used so that empty texts fall through too: { label:
 * 'L' } gives 'L' as value and text, while { value: 'A', label: 'Alpha', text: 'First' } gives 'A'
 * and 'First'.
 */
function optionsOf(option: unknown): { value: string; text: string }[] {
  return listOf<string | OptionMembers>(option as string).map((each) => {
    const { value, label, text } = typeof each === 'string' ? { text: each } : (each as OptionMembers);
    return { value: value || text || label || '', text: text || label || value || '' };
  });
}

function SelectMenu(field: FieldProps) {
  // Read on the first render and kept, so a later change of `field.option` has no effect while the
  // select is shown.
  const [options] = useState(() => optionsOf(field.option));
  // Compared as text because option values are texts. Without a match the select is given '',
  // which shows the placeholder instead of a blank box.
  const current = valueText(field.value);
  return (
    <FieldFrame field={field}>
      <select
        {...choiceAttributes(field)}
        value={options.some(({ value }) => value === current) ? current : ''}
        onChange={({ currentTarget }) => choose(field, currentTarget.value)}
        onBlur={field.onBlur}
      >
        <option value="">{NO_CHOICE}</option>
        {options.map(({ value, text }, index) => (
          <option key={index} value={value}>
            {text}
          </option>
        ))}
      </select>
    </FieldFrame>
  );
}

function RadioButtons(field: FieldProps) {
  const { id, name, value, label, blockGrid } = field;
  const attributes = choiceAttributes(field);
  const buttons = buttonsOf(field);
  // `frame` must sit on an element that holds all of this field's radio buttons: those outside it
  // count as another field's when shared group names are looked for.
  const { frame, groupOf } = useRadioGroups<HTMLDivElement>(field, buttons);
  return (
    <div
      ref={frame}
      class={frameClasses({ ...field, blockGrid: '' }, 'input-group', showsError(field) && 'error')}
      role="radiogroup"
      aria-labelledby={`${id}-label`}
      aria-describedby={attributes['aria-describedby']}
      aria-invalid={attributes['aria-invalid']}
      aria-required={attributes['aria-required']}
      onFocusOut={whenLeft(field.onBlur)}
    >
      {/* biome-ignore lint/a11y/noLabelWithoutControl: it names the whole group */}
      <label id={`${id}-label`} class={[field.isrequired, 'input-group-label'].filter(Boolean).join(' ')}>
        {label}
      </label>
      <ul class={blockGrid || 'small-block-grid-1'} role="presentation">
        {buttons.map((button, index) => {
          // Built from the position, not the value, so two buttons with equal values still get
          // different ids. The second button of HEAT is radio-HEAT-2.
          const radioId = `radio-${name}-${index + 1}`;
          return (
            <li key={radioId}>
              <label class="input-group-item" for={radioId}>
                <input
                  {...allowedAttributes(field)}
                  type="radio"
                  id={radioId}
                  name={groupOf(button)}
                  value={button.ButtonValue}
                  checked={isChosen(button, value)}
                  onChange={() => choose(field, button.ButtonValue ?? null)}
                />
                {button.ButtonLabel}
              </label>
            </li>
          );
        })}
      </ul>
      <HelpText field={field} />
      <Messages field={field} />
    </div>
  );
}

// The keys are in lower case, while definitions write the type as in "CheckBox".
registerWidget('checkbox', CheckBox);
registerWidget('selectmenu', SelectMenu);
registerWidget('radiobuttons', RadioButtons);
