import { allowedAttributes } from './attributes.ts';
import type { FieldProps } from './types.ts';

/** Several messages in one text, each in brackets with a blank around it. */
const ONE_OF_SEVERAL = /( \[ )([\s\S]*?)( \] (?= \[ |$))/g;
const IN_BRACKETS = /^(\[)([\s\S]*)(\])$/;

/** The text as it is, wrapped so that what shows are sentences without their brackets. */
export function MessageText({ text }: { text: string }) {
  const parts = [...text.matchAll(ONE_OF_SEVERAL)];
  const single = IN_BRACKETS.exec(text);
  if (parts.length === 0 && single) parts.push(single as unknown as RegExpExecArray);
  if (parts.length === 0) return <span>{text}</span>;
  return (
    <span>
      {parts.map(([, opening, message, closing], index) => (
        <span key={index} class="message-part">
          <span class="message-mark">{opening}</span>
          {message}
          <span class="message-mark">{closing}</span>
        </span>
      ))}
    </span>
  );
}

/** The second control of a field for date and time, which has messages of its own. */
export const timeIdOf = (id: string) => `${id}-time`;
export const errorIdOf = (id: string) => `${id}-error`;
export const warningIdOf = (id: string) => `${id}-warning`;

/** Whether something is wrong that the user may already be told. */
export const showsError = ({ touched, error }: Pick<FieldProps, 'touched' | 'error'>) =>
  Boolean(touched && error);

/**
 * What the last validation has to say of a field. A field that draws them anywhere else than in its frame draws this: the
 * form finds wrong fields by it.
 */
export function Messages({ field, areBlocks = false }: { field: FieldProps; areBlocks?: boolean }) {
  const { id, touched, error, warning, template } = field;
  if (!touched) return null;
  const attributes = template?.field;
  const Tag = areBlocks ? 'div' : 'small';
  const place = areBlocks ? 'large-2 columns ' : '';
  return (
    <>
      {warning && (
        <Tag {...allowedAttributes(attributes?.warning)} class={`${place}warning`} id={warningIdOf(id)}>
          <MessageText text={warning} />
        </Tag>
      )}
      {error && (
        <Tag {...allowedAttributes(attributes?.error)} class={`${place}error`} id={errorIdOf(id)}>
          <MessageText text={error} />
        </Tag>
      )}
    </>
  );
}
