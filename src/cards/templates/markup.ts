import DOMPurify from 'dompurify';

/** Links of all kinds, into other apps too, but none that would run a text as a program or open one as a page. */
const SAFE_LINK = /^(?!\s*(?:javascript|vbscript|data|blob)\s*:)/i;

/** An element of any other kind would be found under its name in place of a member of the page's document. */
const FIELDS = ['BUTTON', 'FIELDSET', 'INPUT', 'OUTPUT', 'SELECT', 'TEXTAREA'];

/**
 * The rules of a template's style sheet for the element that it stands in, and for nothing else of the page. They are read
 * first: a text could close the block around it.
 */
function withinParent(text: string): string {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(text);
  const rules = Array.from(sheet.cssRules);
  const isNamed = (rule: CSSRule) => rule instanceof CSSKeyframesRule || rule instanceof CSSFontFaceRule;
  const write = (some: CSSRule[]) => some.map(({ cssText }) => cssText).join('\n');
  // Names of animations and fonts hold for the whole page. In a layer they give way to the app's own.
  return `@layer {\n${write(rules.filter(isNamed))}\n}\n@scope {\n${write(rules.filter((rule) => !isNamed(rule)))}\n}`;
}

DOMPurify.addHook('uponSanitizeAttribute', (element, attribute) => {
  if (attribute.attrName === 'name' && !FIELDS.includes(element.nodeName)) attribute.keepAttr = false;
});
DOMPurify.addHook('afterSanitizeElements', (node) => {
  if (node instanceof HTMLStyleElement || node instanceof SVGStyleElement)
    node.textContent = withinParent(node.textContent ?? '');
});

/**
 * Turns markup from a template into elements. Scripts and handlers in it are left out: what a card does, its commands
 * do. Forms are sent nowhere.
 */
export function toElements(markup: string): DocumentFragment {
  return DOMPurify.sanitize(markup, {
    RETURN_DOM_FRAGMENT: true,
    // A style sheet at the beginning would be left out.
    FORCE_BODY: true,
    ALLOWED_URI_REGEXP: SAFE_LINK,
    ADD_ATTR: ['target'],
    // A popover would lie over the whole app.
    FORBID_ATTR: ['action', 'formaction', 'popover', 'popovertarget', 'popovertargetaction'],
    // Commands find their elements by id, whatever it is.
    SANITIZE_DOM: false,
  }) as DocumentFragment;
}
