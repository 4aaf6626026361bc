import type { ComponentChildren } from 'preact';
import { allowedAttributes } from './attributes.ts';
import { errorIdOf, Messages, showsError, warningIdOf } from './messages.tsx';
import type { FieldProps } from './types.ts';

/** The classes of a field's outer element: its width, whether it is hidden, and whether something is wrong. */
export function frameClasses(field: FieldProps, ...others: (string | false | undefined)[]): string {
  const { mediumcolumns, hidden, blockGrid } = field;
  return [`small-${mediumcolumns}`, 'columns', hidden, blockGrid, ...others].filter(Boolean).join(' ');
}

const helpIdOf = (id: string) => `${id}-help`;

export function HelpText({ field: { id, helptext } }: { field: FieldProps }) {
  if (!helptext) return null;
  return (
    <p id="nameHelpText" class="help-text">
      <span id={helpIdOf(id)}>{helptext}</span>
    </p>
  );
}

/**
 * For a value that comes without an entry into a control, such as a photo: tells the panel around the form that there is
 * something to lose.
 */
export function announceEntry(element: Element | null | undefined): void {
  element?.dispatchEvent(new Event('change', { bubbles: true }));
}

interface FrameProps {
  field: FieldProps;
  /** The caption, where it isn't the field's label. */
  label?: string;
  /** The control, which the label encloses. */
  children?: ComponentChildren;
  /** What follows the label, such as a button. */
  after?: ComponentChildren;
}

/** The standard frame: label with its control, help, and what the last validation says. */
export function FieldFrame({ field, label = field.label, children, after }: FrameProps) {
  return (
    <div class={frameClasses(field, showsError(field) && 'error')}>
      <label for={field.id} class={field.isrequired}>
        {label}
        {children}
      </label>
      {after}
      <HelpText field={field} />
      <Messages field={field} />
    </div>
  );
}

/**
 * The attributes of a field's control: what the definition says of it, its id and name, and what a screen reader tells of
 * it. Whoever draws a control adds its value and what happens with it.
 */
export function controlAttributes(field: FieldProps) {
  const { id, name, helptext, touched, warning, template, isrequired } = field;
  const isWrong = showsError(field);
  const told = [
    helptext && helpIdOf(id),
    touched && warning && !isWrong && warningIdOf(id),
    isWrong && errorIdOf(id),
  ].filter(Boolean);
  return {
    ...allowedAttributes(template?.field?.element),
    ...allowedAttributes(field),
    id,
    name,
    'aria-describedby': told.join(' ') || undefined,
    'aria-invalid': isWrong || undefined,
    'aria-required': Boolean(isrequired) || undefined,
  };
}
