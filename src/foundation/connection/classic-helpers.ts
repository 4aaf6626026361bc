/**
 * What only foreign configurations call: addresses built from parameter tables, posts through a hidden form, and cookies.
 */
import { getGuid } from '../util/basics.ts';

type ParameterTable = Record<string, any>;

/** "Array" for a list, which is any object with a length; another name for everything else. */
export function _getType(value: any): string {
  if (typeof value === 'object' && value !== null && value.length !== undefined) return 'Array';
  return Object.prototype.toString.call(value).slice(8, -1);
}

/** The items joined by ","; lists within the list stand on lines of their own. */
export function _joinArr(list: ArrayLike<any>): string {
  let text = '';
  for (let i = 0; i < list.length; i++) {
    const isList = _getType(list[i]) === 'Array';
    if (i > 0) text += isList ? '\n' : ',';
    text += isList ? _joinArr(list[i]) : String(list[i]);
  }
  return text;
}

function addQuery(
  address: string,
  table: ParameterTable | null | undefined,
  encode: (text: string) => string,
) {
  const textOf = (value: any) => {
    if (value == null) return '';
    return _getType(value) === 'Array' ? _joinArr(value) : String(value);
  };
  const pairs = Object.entries(table ?? {}).map(([name, value]) => `${name}=${encode(textOf(value))}`);
  if (pairs.length === 0) return address;
  return `${address}${address.includes('?') ? '&' : '?'}${pairs.join('&')}`;
}

/** Adds the table to the address; characters beyond ASCII are written as single character codes, not as UTF-8. */
export function _constructUrlFromHashtable(serviceUrl: string, table?: ParameterTable | null): string {
  return addQuery(serviceUrl, table, escape);
}

export function _constructUrlFromHashtableUseEncoding(
  serviceUrl: string,
  table?: ParameterTable | null,
): string {
  return addQuery(serviceUrl, table, encodeURIComponent);
}

/** The named members of an object, without those that are missing or empty. */
export function _constructParamsDict(source: ParameterTable, names: string[]): ParameterTable {
  const given = names.filter(
    (name) => Object.hasOwn(source, name) && source[name] != null && source[name] !== '',
  );
  return Object.fromEntries(given.map((name) => [name, source[name]]));
}

/** Posts the table through a hidden form into a hidden frame, and calls back when the answer has loaded there. */
export function DoPostDirect(
  serviceName: string,
  table: ParameterTable | null | undefined,
  callback?: () => void,
): void {
  const id = getGuid();
  const holder = document.createElement('div');
  holder.id = `tmpDivID${id}`;
  holder.style.cssText = 'display: none; visibility: hidden';
  const frame = document.createElement('iframe');
  frame.id = `tmpIfrmeID${id}`;
  frame.name = frame.id;
  frame.width = '0';
  frame.height = '0';
  holder.append(frame);

  const form = document.createElement('form');
  form.id = `tmpFormID${id}`;
  form.action = serviceName;
  form.method = 'post';
  form.target = frame.name;
  form.hidden = true;
  for (const [name, value] of Object.entries(table ?? {})) {
    const field = document.createElement('textarea');
    field.name = name;
    field.value = String(value);
    field.style.cssText = 'width: 1px; height: 1px';
    form.append(field);
  }
  document.body.append(holder, form);
  // The empty page that a new frame begins with has loaded by now, so that the next load is the answer's.
  frame.addEventListener('load', () => {
    if (!frame.isConnected || !form.isConnected) return;
    holder.remove();
    form.remove();
    callback?.();
  });
  HTMLFormElement.prototype.submit.call(form);
}

/** The cookie's value as it stands, or null. */
export function getCookie(name: string): string | null {
  const start = `${name}=`;
  const entries = document.cookie.split(';').map((entry) => entry.replace(/^ +/, ''));
  return entries.find((entry) => entry.startsWith(start))?.slice(start.length) ?? null;
}

/** Without a number of days the cookie ends with the browser's session. */
export function setCookie(name: string, value: string, days?: number): void {
  const expires = days ? `; expires=${new Date(Date.now() + days * 86_400_000).toUTCString()}` : '';
  // biome-ignore lint/suspicious/noDocumentCookie: the cookie store of the page works in secure pages only.
  document.cookie = `${name}=${value}${expires}; path=/`;
}

/** A plain error value; the message stands under both names that callers read. */
export class Exception {
  message: unknown;
  description: unknown;

  constructor(cause?: unknown) {
    this.message = cause;
    this.description = cause;
  }
}
