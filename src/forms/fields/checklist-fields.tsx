/*
 * Draws the inputs of an inspection list, one set of radio buttons and two text inputs, as cards
 * with a common head, a description that folds away and the field's messages. `Card` only displays
 * the folding; its state lives in `useFolding`, which each input calls, so that an input can fold
 * its own card. Leaving an input folds the card and reports the blur, while choosing an answer
 * that has a status folds it at once. The components are registered as widgets when the module is
 * loaded.
 */
import type { ComponentChildren } from 'preact';
import { useState } from 'preact/hooks';
import './checklist.css';
import { afterTap } from '../../platform/widgets/after-tap.ts';
import { choiceAttributes } from './choice-fields.tsx';
import { type ButtonMembers, buttonsOf, choose, isChosen, useRadioGroups, whenLeft } from './choosing.ts';
import { Messages } from './messages.tsx';
import { registerWidget } from './registry.ts';
import { type FieldProps, IS_COLLAPSED_CLASS, IS_REQUIRED } from './types.ts';
import { editableText } from './value-text.ts';

/**
 * The status of the chosen answer outranks the field's own state. "Alert" gives `state-alert`, and
 * a status other than warning or alert, such as "Done", gives `state-success`. Without a status
 * the colour depends on `touched` and `warning`.
 */
function stateClassOf({ touched, warning }: FieldProps, status?: string): string {
  if (status) {
    const state = status.toLowerCase();
    return `state-${['warning', 'alert'].includes(state) ? state : 'success'}`;
  }
  if (!touched) return '';
  return warning ? 'state-alert' : 'state-success';
}

/**
 * Drops undefined, false and empty names, so callers can pass conditions directly. The field's
 * `hidden` goes through here as well and is used as a class name when it is set.
 */
const classes = (...names: (string | false | undefined)[]) => names.filter(Boolean).join(' ');

interface CardProps {
  field: FieldProps;
  isCollapsed: boolean;
  setCollapsed(isCollapsed: boolean): void;
  /** What the chosen answer says of the item. */
  status?: string;
  /** Tells the kinds of input apart. */
  kind: string;
  children: ComponentChildren;
}

/** One item of an inspection list: its head in the colour of the answer, a description that folds away, and the input. */
function Card({ field, isCollapsed, setCollapsed, status, kind, children }: CardProps) {
  const { id, label, description, hidden, isrequired } = field;
  // Clicks on the mark bubble up to the section that carries this handler, which is why the mark
  // itself handles nothing but keys.
  const toggle = () => setCollapsed(!isCollapsed);
  const takeKey = (event: KeyboardEvent) => {
    // An `<i>` with the role of a button gets no clicks from the keyboard by itself, so Enter and
    // Space are handled here. Other keys, Tab among them, keep their usual effect.
    if (event.key !== 'Enter' && event.key !== ' ') return;
    // Without this, Space would scroll the page as well as toggle the card.
    event.preventDefault();
    toggle();
  };
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the mark in it is the button; this is room for a finger */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the mark takes the keys */}
      <section class={classes('card-section bg-light', stateClassOf(field, status), hidden)} onClick={toggle}>
        <h5>
          {description && (
            // biome-ignore lint/a11y/useSemanticElements: style sheets know the mark as it is
            <i
              class="right card-toggle fa fa-caret-down fa-lg"
              // biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: style sheets know the mark as it is
              role="button"
              tabIndex={0}
              aria-label="Description"
              aria-expanded={!isCollapsed}
              aria-controls={`${id}-description`}
              onKeyDown={takeKey}
            />
          )}
          <span id={`${id}-label`} class={isrequired ? IS_REQUIRED : undefined}>
            {label}
          </span>
        </h5>
      </section>
      <section
        class={classes('card-section', (isCollapsed || !description) && IS_COLLAPSED_CLASS, hidden)}
        id={`${id}-description`}
      >
        <ul class="field-grid small-block-grid-1">
          <li class="field-item">
            <h6 class="field-name">Description</h6>
            <h6 class="field-value">{description}</h6>
          </li>
        </ul>
      </section>
      <section class={classes('card-section', kind, hidden)}>{children}</section>
      <Messages field={field} />
    </>
  );
}

/** Folding moves what stands below, so a tap that leaves the card gets there first. */
function useFolding(field: FieldProps) {
  // A card starts unfolded, and mounting it anew unfolds it again.
  const [isCollapsed, setCollapsed] = useState(false);
  const leave = () => {
    // Only the folding is put off until after the tap; `onBlur` runs immediately, so the form
    // learns of the blur without delay.
    afterTap(() => setCollapsed(true));
    field.onBlur();
  };
  return { isCollapsed, setCollapsed, leave };
}

function ChecklistRadioButtons(field: FieldProps) {
  const { id, name, value } = field;
  // `leave` is taken out because `Card` has no such prop. What remains is exactly the pair
  // `isCollapsed` and `setCollapsed` that it expects.
  const { leave, ...folding } = useFolding(field);
  const buttons = buttonsOf(field);
  const attributes = choiceAttributes(field);
  const { frame, groupOf } = useRadioGroups<HTMLUListElement>(field, buttons, name.includes('['));

  const answer = ({ ButtonValue, Status }: ButtonMembers) => {
    // A button without a value passes null on, never undefined.
    choose(field, ButtonValue ?? null);
    // An answer with a status colours the head, and the card folds right away. After one without a
    // status it stays as it is until the focus leaves the list.
    if (Status) folding.setCollapsed(true);
  };

  return (
    <Card
      field={field}
      {...folding}
      status={buttons.find((button) => isChosen(button, value))?.Status}
      kind="js-radios"
    >
      <ul
        ref={frame}
        class={`small-block-grid-${buttons.length}`}
        // biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: the lists of the page are such elements
        role="radiogroup"
        aria-labelledby={`${id}-label`}
        aria-describedby={attributes['aria-describedby']}
        aria-invalid={attributes['aria-invalid']}
        aria-required={attributes['aria-required']}
        onFocusOut={whenLeft(leave)}
      >
        {buttons.map((button, index) => {
          // Built from the position, counting from 1, so two buttons with the same value still get
          // different ids and keys. The label's `for` depends on this same id.
          const radioId = `radio-${name}-${index + 1}`;
          return (
            <li key={radioId} role="presentation">
              <label for={radioId}>{button.ButtonLabel}</label>
              <input
                type="radio"
                id={radioId}
                name={groupOf(button)}
                value={button.ButtonValue}
                checked={isChosen(button, value)}
                onChange={() => answer(button)}
              />
            </li>
          );
        })}
      </ul>
    </Card>
  );
}

/** A card with a box to type in, which gets everything that all such boxes have. */
const textCard = (
  kind: string,
  caption: 'textarealabel' | 'textboxlabel',
  makeBox: (common: object) => ComponentChildren,
) =>
  function TextCard(field: FieldProps) {
    const { leave, ...folding } = useFolding(field);
    // Taken once for both uses: the box shows this text, and the card is marked `is-unanswered`
    // while it is empty.
    const value = editableText(field.value);
    // In the object for the box, `choiceAttributes` comes first, so the labels, value and handlers
    // after it win over members of the same name. For an id "A" the box is named by "A-label
    // A-text", the head of the card followed by its caption.
    return (
      <Card field={field} {...folding} kind={classes(kind, !value && 'is-unanswered')}>
        <ul class="small-block-grid-1">
          <li>
            <label for={field.id} id={`${field.id}-text`}>
              {field[caption]}
            </label>
            {makeBox({
              ...choiceAttributes(field),
              'aria-labelledby': `${field.id}-label ${field.id}-text`,
              value,
              onInput: field.onChange,
              onBlur: leave,
            })}
          </li>
        </ul>
      </Card>
    );
  };

/**
 * The factory has to be called here, outside of rendering. Called during a render it would give a
 * new component type each time, and the box would be mounted anew and lose its focus. `common` is
 * spread last, so its members win over `rows` and `cols`.
 */
const ChecklistTextArea = textCard('js-text-area', 'textarealabel', (common) => (
  <textarea rows={3} cols={75} {...common} />
));

const ChecklistTextBox = textCard('js-text-input', 'textboxlabel', (common) => (
  <input type="text" enterkeyhint="next" {...common} />
));

// Registering is a side effect of the import, so these types are known only once some module has
// imported this one.
registerWidget('checklistradiobuttons', ChecklistRadioButtons);
registerWidget('checklisttextarea', ChecklistTextArea);
registerWidget('checklisttextbox', ChecklistTextBox);
