/** The icon font. Configuration files name its icons, as "fa-home" or "home". */
import 'font-awesome/css/font-awesome.css';
import { warn } from '../foundation/util/log.ts';
import { Retry } from '../platform/line/retry.ts';

const FONT = 'FontAwesome';

function rulesOf(sheet: CSSStyleSheet): CSSRule[] {
  try {
    return [...sheet.cssRules];
  } catch {
    // Those of other hosts can't be read.
    return [];
  }
}

/** A browser asks for a font once, and for one that has failed only when its rule is new. */
function renewRule(): void {
  for (const sheet of document.styleSheets) {
    const rules = rulesOf(sheet);
    const index = rules.findIndex((rule) => rule instanceof CSSFontFaceRule && rule.cssText.includes(FONT));
    if (index < 0) continue;
    sheet.deleteRule(index);
    sheet.insertRule(rules[index].cssText, index);
  }
}

const retry = new Retry(() => {
  renewRule();
  load();
});

function load(): void {
  document.fonts.load(`1em ${FONT}`).catch((failure) => {
    warn(failure);
    retry.failed();
  });
}

// Now rather than with the first icon: that may be the one of an alert that the network is gone.
load();
