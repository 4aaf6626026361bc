import { NOT_IN_XML } from '../../foundation/util/xml.ts';

/** Where a link that writes a mail or a message names receivers. */
const RECEIVER = /^\s*(?:mailto|sms|smsto):(?:[^?]*|.*[?&;](?:to|b?cc)=[^&]*)$/is;

/** Characters of a value in which its receiver is looked for. A search through a whole photo would take minutes. */
const LONGEST_RECEIVER = 500;

const FIRST_MAIL_ADDRESS = /[^\s,;:<>()"@]+@[^\s,;:<>()"@?&#%=/]+/;

/**
 * Encodes a value that anybody may have entered for its place in an address that begins with `before`. Where that names a receiver,
 * the value is one, or a part of one, and brings neither further ones nor a text.
 */
export function encodeInAddress(value: string, before: string): string {
  if (!RECEIVER.test(before)) return encodeURIComponent(value.replace(NOT_IN_XML, ''));
  const text = value.trim().slice(0, LONGEST_RECEIVER).replace(NOT_IN_XML, '');
  const [receiver] = FIRST_MAIL_ADDRESS.exec(text) ?? text.split(/[,;?&]/, 1);
  return encodeURIComponent(receiver).replace('%40', '@');
}

/** The begun link that writes a mail or a message, where a piece of markup ends within one. */
export function linkIn(markup: string): string | undefined {
  return /[\s:]href\s*=\s*["']?(\s*(?:mailto|sms|smsto):[^"'>]*)$/i.exec(markup)?.[1];
}
