import { NOT_IN_XML } from '../../foundation/util/xml.ts';

/** Links that another app takes: its mail, its telephone, its map. */
const APP_LINK = /^\s*(?:mailto|tel|sms|smsto|geo):/i;

/** Where a mail's link names receivers. */
const MAIL_RECEIVER = /^\s*mailto:(?:[^?]*|.*[?&](?:to|b?cc)=)$/i;

const FIRST_MAIL_ADDRESS = /[^\s,;:<>()"@]+@[^\s,;:<>()"@?&#%=/]+/;

/**
 * Encodes a value that anybody may have entered for its place in an address that begins with `before`. In a link into another
 * app it stands for one receiver, and brings neither further ones nor a text.
 */
export function encodeInAddress(value: string, before: string): string {
  const text = value.replace(NOT_IN_XML, '');
  if (MAIL_RECEIVER.test(before)) {
    return encodeURIComponent(FIRST_MAIL_ADDRESS.exec(text)?.[0] ?? '').replace('%40', '@');
  }
  if (!APP_LINK.test(before) || before.includes('?')) return encodeURIComponent(text);
  const receiver = /^\s*sms/i.test(before) ? text.split(/[,;]/, 1)[0] : text;
  // Telephones and maps know these signs only as they are.
  return encodeURIComponent(receiver).replace(/%2[BC]|%3B/g, decodeURIComponent);
}

/** The same for a value in markup, where `before` ends within such a link. Elsewhere the value stays as it is. */
export function encodeInMarkup(value: string, before: string): string {
  const link = /[\s:]href\s*=\s*["']?([^"'>]*)$/i.exec(before)?.[1] ?? '';
  return APP_LINK.test(link) ? encodeInAddress(value, link) : value;
}
