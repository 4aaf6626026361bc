import type { SldBodyStyle, SldStyle } from '../style.ts';

/** A style that holds while its condition does, such as `NIGHT OR WINTER`. */
export interface ConditionalStyle {
  condition: string;
  style: SldStyle | SldBodyStyle;
}

/**
 * Whether a condition holds: names with AND and OR between them, read from left to right without precedence. The names
 * that are true count in upper case, so a name that is written otherwise in the condition never holds.
 */
export function conditionHolds(condition: string, trueConditions: string[]): boolean {
  const trueNames = trueConditions.map((name) => name.toUpperCase());
  let holds: boolean | undefined;
  let operator: string | undefined;
  for (const token of condition.split(' ')) {
    const upperCase = token.toUpperCase();
    if (upperCase === 'AND' || upperCase === 'OR') {
      if (holds === undefined) return false;
      // Of two operators in a row, the first stands for a name that isn't there.
      if (operator) holds = false;
      operator = upperCase;
      continue;
    }
    const isTrue = trueNames.includes(token);
    if (operator === 'AND') holds = holds === true && isTrue;
    else if (operator === 'OR') holds = holds === true || isTrue;
    else holds = isTrue;
    operator = undefined;
  }
  return holds === true && !operator;
}
