import type { ComponentChildren } from 'preact';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import './option-box.css';
import { afterTap } from '../../platform/widgets/after-tap.ts';
import { whenLeft } from './choosing.ts';
import { announceEntry, controlAttributes } from './frame.tsx';
import type { ListEntry } from './list-loader.ts';
import type { FieldProps } from './types.ts';

/** Rows that are drawn at first, and added each time the end comes near: a list may have thousands. */
const ROWS = 20;

interface OptionBoxProps {
  field: FieldProps;
  listId: string;
  /** What the text box shows. */
  text: string;
  placeholder: string;
  /** Whether the text box only opens the list. */
  isReadOnly?: boolean;
  options: readonly ListEntry[];
  /** Stands in the list where there is nothing to choose. */
  status?: string;
  /** The values that are chosen; their rows say so. */
  chosen?: readonly string[];
  isMultiple?: boolean;
  staysOpen?: boolean;
  /** Whether any text is an answer, and not only what the list offers. */
  isFreeText?: boolean;
  /** What is chosen already, before the text. */
  children?: ComponentChildren;
  onText(text: string): void;
  onChoose(option: ListEntry): void;
  /** The focus has gone elsewhere. */
  onLeave(): void;
}

/** A text box with a list under it, which opens within the form, for fingers, keys and screen readers alike. */
export function OptionBox(props: OptionBoxProps) {
  const { field, listId, options, status, chosen = [], isMultiple = false } = props;
  const [isOpen, setOpen] = useState(false);
  const [active, setActive] = useState(-1);
  const [rows, setRows] = useState(ROWS);
  const input = useRef<HTMLInputElement>(null);
  const box = useRef<HTMLDivElement>(null);
  const isEntered = useRef(false);
  const list = useRef<HTMLUListElement>(null);
  const isShown = isOpen && (options.length > 0 || Boolean(status));
  const optionId = (index: number) => `${listId}-${index}`;

  useLayoutEffect(() => {
    list.current?.querySelector('[data-active]')?.scrollIntoView({ block: 'nearest' });
  }, [active]);

  // The list comes into sight, also when it grows.
  useLayoutEffect(() => {
    if (isShown) box.current?.scrollIntoView({ block: 'nearest' });
  }, [isShown, options.length]);

  const close = () => {
    setOpen(false);
    setActive(-1);
    setRows(ROWS);
  };

  const open = () => {
    if (!isOpen) setOpen(true);
  };

  const isInUse = () => box.current?.contains(document.activeElement) === true;

  // A tap takes the focus before it sets the cursor: if the list came or went in between, the cursor would land beside the field.
  const enter = () => {
    isEntered.current = true;
    afterTap(() => isInUse() && setOpen(true));
  };

  /** Typing begins a new search; it doesn't go on from what was chosen. */
  const press = () => {
    open();
    if (isEntered.current && !props.isFreeText) input.current?.select();
    isEntered.current = false;
  };

  const choose = (option: ListEntry, isByKey: boolean) => {
    props.onChoose(option);
    announceEntry(input.current);
    if (props.staysOpen) return;
    close();
    // One answer is enough: the keyboard makes room for the rest of the form.
    if (!isMultiple && !isByKey) input.current?.blur();
  };

  const move = (step: number) => {
    open();
    if (options.length === 0) return;
    const next =
      active < 0 && step < 0 ? options.length - 1 : (active + step + options.length) % options.length;
    if (next >= rows) setRows(next + ROWS);
    setActive(next);
  };

  const takeKey = (event: KeyboardEvent) => {
    if (event.isComposing) return;
    if (event.key === 'ArrowDown') move(1);
    else if (event.key === 'ArrowUp') move(-1);
    else if (event.key === 'Enter' && isShown && options[active]) choose(options[active], true);
    else if (event.key === 'Escape' && isShown) close();
    else return;
    event.preventDefault();
    event.stopPropagation();
  };

  const type = (text: string) => {
    open();
    setActive(text && !props.isFreeText ? 0 : -1);
    setRows(ROWS);
    list.current?.scrollTo(0, 0);
    props.onText(text);
  };

  const takeScroll = ({ currentTarget }: Event) => {
    const { scrollTop, clientHeight, scrollHeight } = currentTarget as HTMLElement;
    if (rows < options.length && scrollTop + 3 * clientHeight > scrollHeight) setRows(rows + ROWS);
  };

  const leave = () => {
    afterTap(() => isInUse() || close());
    props.onLeave();
  };

  return (
    <div ref={box} class="theme-material" onFocusOut={whenLeft(leave)}>
      <div class="chosen">
        {props.children}
        <input
          {...controlAttributes(field)}
          // The browser's own suggestions would cover ours.
          autocomplete="off"
          ref={input}
          type="text"
          role="combobox"
          aria-autocomplete="list"
          aria-expanded={isShown}
          aria-controls={listId}
          aria-activedescendant={isShown && active >= 0 ? optionId(active) : undefined}
          placeholder={field.placeholder || props.placeholder}
          readOnly={props.isReadOnly}
          value={props.text}
          onInput={({ currentTarget }) => type(currentTarget.value)}
          onFocus={enter}
          onClick={press}
          onKeyDown={takeKey}
        />
      </div>
      <ul
        ref={list}
        id={listId}
        // biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: the lists of the page are such elements
        role="listbox"
        // A list that scrolls would be a stop of its own for the keyboard.
        tabIndex={-1}
        aria-label={field.label}
        aria-multiselectable={isMultiple || undefined}
        hidden={!isShown}
        onScroll={takeScroll}
        // The focus, and with it the phone's keyboard, stays where it is.
        onMouseDown={(event) => event.preventDefault()}
      >
        {isShown &&
          options.slice(0, rows).map((option, index) => (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the text box takes the keys
            <li
              key={index}
              id={optionId(index)}
              class="statorFormItem"
              // biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: the lists of the page are such elements
              role="option"
              tabIndex={-1}
              aria-selected={chosen.includes(option.value)}
              aria-setsize={options.length}
              aria-posinset={index + 1}
              data-active={index === active || undefined}
              onClick={() => choose(option, false)}
            >
              {option.text}
            </li>
          ))}
        {isShown && options.length === 0 && (
          <li
            class="is-status"
            // biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: the lists of the page are such elements
            role="option"
            tabIndex={-1}
            aria-disabled="true"
            aria-selected="false"
          >
            {status}
          </li>
        )}
      </ul>
    </div>
  );
}
