import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { listOf } from '../../foundation/connection/types.ts';
import { textIn } from '../definition/element-members.ts';
import type { FieldProps } from './types.ts';

/** Stores a choice. It is a whole answer, so what was said of the last one goes at once. */
export function choose(field: FieldProps, value: unknown): void {
  field.onChange(value);
  if (field.touched && (field.error || field.warning)) field.onBlur();
}

/** For a field of several controls: it is left when the focus goes to none of them. */
export function whenLeft(leave: () => void) {
  return ({ currentTarget, relatedTarget }: FocusEvent): void => {
    if (!(currentTarget as Element).contains(relatedTarget as Node | null)) leave();
  };
}

export interface ButtonMembers {
  ButtonLabel?: string;
  ButtonValue?: string;
  ButtonGroup?: string;
  Status?: string;
}

export const buttonsOf = ({ buttons }: FieldProps): ButtonMembers[] =>
  listOf<object>(buttons?.Button).map((button) =>
    Object.fromEntries(Object.entries(button).map(([name, member]) => [name, textIn(member)])),
  );

/** Whether the form holds what the button stands for. One without a value stands for null. */
export function isChosen({ ButtonValue }: ButtonMembers, value: unknown): boolean {
  return ButtonValue === undefined ? value === null : value != null && String(value) === ButtonValue;
}

/**
 * The groups in which a field's radio buttons exclude each other, as the definition names them. Where another field has a
 * group of the same name, the page would take back the choice there: then the name of the field is added.
 */
export function useRadioGroups<Frame extends Element>(
  { name }: FieldProps,
  buttons: readonly ButtonMembers[],
  isInSection = false,
) {
  const frame = useRef<Frame>(null);
  const [isShared, setShared] = useState(isInSection);
  useLayoutEffect(() => {
    const own = frame.current;
    const taken = [...(own?.closest('form')?.querySelectorAll<HTMLInputElement>('[type="radio"]') ?? [])]
      .filter((radio) => !own?.contains(radio))
      .map((radio) => radio.name);
    if (buttons.some(({ ButtonGroup = name }) => taken.includes(ButtonGroup))) setShared(true);
  }, []);
  const groupOf = ({ ButtonGroup = name }: ButtonMembers) =>
    isShared ? `${ButtonGroup}-${name}` : ButtonGroup;
  return { frame, groupOf };
}
