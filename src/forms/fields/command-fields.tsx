import { useMemo, useRef } from 'preact/hooks';
import { createCommand, type RunnableCommand } from '../../commands/base/create-command.ts';
import { isPlainObject, noteExpressions } from '../../commands/base/parameters.ts';
import { listOf } from '../../foundation/connection/types.ts';
import { Qel } from '../../foundation/names/names.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { debug, error } from '../../foundation/util/log.ts';
import { evaluate } from '../../platform/scripts/script-host.ts';
import { isRefusedName, textIn } from '../definition/element-members.ts';
import { choose } from './choosing.ts';
import { announceEntry, controlAttributes, FieldFrame } from './frame.tsx';
import { MediaView } from './media-view.tsx';
import { registerWidget } from './registry.ts';
import type { FieldProps } from './types.ts';
import { editableText } from './value-text.ts';

interface ParameterMembers {
  Name?: string;
  Value?: string;
  Script?: string;
}

type Parameters = Record<string, unknown>;

const parametersOf = (field: FieldProps): ParameterMembers[] =>
  listOf<ParameterMembers>(field.command?.Parameter)
    .filter(({ Name }) => Name && !isRefusedName(Name))
    .map(({ Name, Value, Script }) => ({ Name, Value: textIn(Value), Script: textIn(Script) }));

const isPlain = (value: unknown) =>
  typeof value === 'object'
    ? value === null || value instanceof Date || Array.isArray(value) || isPlainObject(value)
    : typeof value !== 'function';

/** What a script may read of its field: all that is plain, and the record. */
function selfOf(field: FieldProps) {
  const { record } = field;
  const plain = Object.fromEntries(Object.entries(field).filter(([, value]) => isPlain(value)));
  return { props: { ...plain, record }, record, state: {} };
}

/** The parameters as they are at this moment. One whose script fails is left out. */
function evaluated(field: FieldProps): Parameters {
  const result: Parameters = {};
  for (const { Name = '', Value, Script } of parametersOf(field)) {
    if (Value) result[Name] = Value;
    else if (Script) {
      try {
        result[Name] = evaluate(Script, { _self: selfOf(field) });
      } catch (failure) {
        error(failure);
      }
    }
  }
  return result;
}

/** The parameters as they are written. */
const written = (field: FieldProps): Parameters =>
  Object.fromEntries(parametersOf(field).map(({ Name, Value }) => [Name, Value]));

/** Some commands fetch what a tap will need as soon as their button is on show. */
type PreparedClass = { prepare?(resource: null, parameters: Parameters): void };

interface CommandButton {
  command: RunnableCommand | null;
  label: string;
  id: string;
}

/** The photo or recording that the user was asked for last, as long as there is no answer. */
let awaited: { key: string; button: Element | null } | undefined;

/**
 * For whoever keeps a form while the user is away in the camera: the key, or the full name, of the field below the element that waits
 * for a picture.
 */
export const fieldThatWaits = (surface: Element): string | undefined =>
  awaited && surface.contains(awaited.button) ? awaited.key : undefined;

/** The command of a field, which is made once and lives as long as the field is shown. */
function useCommand(
  field: FieldProps,
  { readParameters, defaultId, take }: ButtonKind & { take(value: unknown): void },
): CommandButton {
  const taking = useRef(take);
  taking.current = take;
  return useMemo((): CommandButton => {
    const { Class, Label, Id } = field.command ?? {};
    const label = Label || 'Button';
    const parameters = readParameters(field);
    const computed = parametersOf(field).filter(({ Value }) => !Value);
    noteExpressions(
      parameters,
      computed.map(({ Name = '', Script = '' }) => [Name, Script]),
    );
    const command = Class ? createCommand(Class, parameters, Qel.CommandContext, label) : null;
    if (!command) {
      debug(`The command "${Class ?? ''}" of the field "${field.name}" can't be found.`);
      return { command, label: 'Cannot find command', id: '' };
    }
    callSafely(() => (command.constructor as PreparedClass).prepare?.(null, parameters));
    // A scan that was cancelled has no value, and leaves the field as it is.
    command.commandExecuted?.addCallback((outcome: unknown) => {
      const value = isPlainObject(outcome) ? outcome.value : undefined;
      if (value !== undefined) taking.current(value);
    });
    command.cancelled?.addCallback(() => {
      awaited = undefined;
    });
    return { command, label, id: Id || defaultId };
  }, []);
}

interface ButtonKind {
  readParameters(field: FieldProps): Parameters;
  /** The tail of the button's id where the definition has none. */
  defaultId: string;
}

const WITH_SCRIPTS: ButtonKind = { readParameters: evaluated, defaultId: 'defaultCommandId' };
const AS_WRITTEN: ButtonKind = { readParameters: written, defaultId: '' };

interface ButtonProps {
  field: FieldProps;
  kind: ButtonKind;
  /** Stands before the tail of the id. */
  prefix: string;
  /** The arguments with which a tap runs the command. */
  argumentsOf(field: FieldProps): unknown[];
  /** What the field stores of a reported value; nothing leaves it as it is. */
  read?(value: unknown): unknown;
  /** The command brings a photo or a recording. */
  isMedia?: boolean;
}

function RunButton({ field, kind, prefix, argumentsOf, read = (value) => value, isMedia }: ButtonProps) {
  const element = useRef<HTMLButtonElement>(null);
  const latest = useRef(field);
  latest.current = field;
  const take = (reported: unknown) => {
    awaited = undefined;
    const value = read(reported);
    if (value === undefined) return;
    choose(latest.current, value);
    announceEntry(element.current);
  };
  const { command, label, id } = useCommand(field, { ...kind, take });
  const icon = (command?.constructor as { icon?: string } | undefined)?.icon;
  return (
    <div class="small-3 columns">
      <button
        ref={element}
        type="button"
        id={`${prefix}${id}`}
        class="postfix button"
        disabled={!command}
        aria-describedby={controlAttributes(field)['aria-describedby']}
        onClick={(event) => {
          event.preventDefault();
          if (isMedia) awaited = { key: latest.current.fieldKey, button: element.current };
          command?.exec(...argumentsOf(latest.current));
        }}
      >
        {icon && <i class={`fa fa-${icon}`} aria-hidden="true" />}
        {label}
      </button>
    </div>
  );
}

function CommandField(field: FieldProps) {
  const button = (
    <RunButton field={field} kind={WITH_SCRIPTS} prefix="button_" argumentsOf={(now) => [evaluated(now)]} />
  );
  return <FieldFrame field={field} after={button} />;
}

function TextBoxWithButton(field: FieldProps) {
  const parts = (
    <>
      <div class="small-9 columns">
        <input
          enterkeyhint="next"
          {...controlAttributes(field)}
          type="text"
          value={editableText(field.value)}
          onInput={field.onChange}
          onBlur={field.onBlur}
        />
      </div>
      <RunButton
        field={field}
        kind={WITH_SCRIPTS}
        prefix="textBoxButton_"
        argumentsOf={(now) => [null, null, evaluated(now)]}
      />
    </>
  );
  return <FieldFrame field={field} after={parts} />;
}

const mediaTextOf = ({ value }: FieldProps) => (typeof value === 'string' ? value.trim() : '');

/** The recorder reports an empty text when nothing was recorded. */
const locationOf = (value: unknown) => (typeof value === 'string' && value.trim()) || undefined;

function MediaWithButton(field: FieldProps) {
  const parts = (
    <>
      <div class="small-9 columns">
        <MediaView field={field} text={mediaTextOf(field)} />
      </div>
      <RunButton
        field={field}
        kind={AS_WRITTEN}
        prefix="textBoxButton_"
        argumentsOf={() => []}
        read={locationOf}
        isMedia
      />
    </>
  );
  return <FieldFrame field={field} after={parts} />;
}

function Media(field: FieldProps) {
  const view = (
    <div class="small-9 columns">
      <MediaView field={field} text={mediaTextOf(field)} />
    </div>
  );
  return <FieldFrame field={field} after={view} />;
}

registerWidget('button', CommandField);
registerWidget('textboxwithbutton', TextBoxWithButton);
registerWidget('mediawithbutton', MediaWithButton);
registerWidget('media', Media);
