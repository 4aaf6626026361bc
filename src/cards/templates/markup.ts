import DOMPurify from 'dompurify';

/** Links of all kinds, into other apps too, but none that would run a text as a program or open one as a page. */
const SAFE_LINK = /^(?!\s*(?:javascript|vbscript|data|blob)\s*:)/i;

/**
 * Turns markup from a template into elements. Scripts and handlers in it are left out: what a card does, its commands
 * do.
 */
export function toElements(markup: string): DocumentFragment {
  return DOMPurify.sanitize(markup, {
    RETURN_DOM_FRAGMENT: true,
    ALLOWED_URI_REGEXP: SAFE_LINK,
    ADD_ATTR: ['target'],
    // Commands find their elements by id, whatever it is.
    SANITIZE_DOM: false,
  }) as DocumentFragment;
}
