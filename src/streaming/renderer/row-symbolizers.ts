import { BasicSymbolizer } from '../../drawing/symbolizers/basic-symbolizer.ts';
import type { ServerRow } from '../../foundation/connection/types.ts';
import type { StyleRules } from '../../styles/style-rules.ts';
import type { Symbolizer } from '../../styles/symbolizers/symbolizer.ts';

/** What decides how the rows of a layer are drawn. */
export interface SymbolizerSource {
  /** The rules of the style, once they are there. */
  _ldr?: StyleRules | null;
  allocateSymbolizer(row: ServerRow, overrides: unknown, callback: (symbolizer?: any) => void): void;
}

interface KnownSymbolizer {
  rules: StyleRules;
  overrides: unknown;
  symbolizer: Symbolizer;
}

/** Rows are replaced when they change, so what a style makes of one holds as long as the style does. */
const knownSymbolizers = new WeakMap<ServerRow, KnownSymbolizer>();

/**
 * One symbolizer for all rows that a style draws alike, by its text, so that they become one path. Drawings keep their own: they
 * lie over each other, and in one path a box within a circle would be a hole.
 */
const likeSymbolizers = new WeakMap<StyleRules, Map<string, Symbolizer>>();

function sharedOf(rules: StyleRules, symbolizer: Symbolizer): Symbolizer {
  if (rules.Type === 'CAD' || (symbolizer.constructor as unknown) !== BasicSymbolizer) return symbolizer;
  let known = likeSymbolizers.get(rules);
  if (!known) {
    known = new Map();
    likeSymbolizers.set(rules, known);
  }
  const text = symbolizer.serialize();
  const like = known.get(text);
  if (!like) known.set(text, symbolizer);
  return like ?? symbolizer;
}

/** Sizes that are measured on the ground are kept in the symbolizer, and hold for one drawing only. */
const isMeasured = (symbolizer: Symbolizer) => symbolizer.renderingProperty.LABEL_HEIGHT != null;

/**
 * Calls back with the symbolizer of a row, as a rule within the call. A style that reads no fields has one for all rows,
 * and others are asked once for each row.
 *
 * @param overrides the same object as long as it says the same
 */
export class RowSymbolizers {
  private shared: KnownSymbolizer | null = null;

  constructor(
    private readonly source: SymbolizerSource,
    private readonly overrides: unknown = null,
  ) {}

  get(row: ServerRow, fields: ServerRow, callback: (symbolizer?: Symbolizer) => void): void {
    const { source, overrides } = this;
    const rules = source._ldr;
    const known = this.shared ?? knownSymbolizers.get(row);
    if (rules && known?.rules === rules && known.overrides === overrides && (this.shared || fields === row)) {
      callback(known.symbolizer);
      return;
    }
    source.allocateSymbolizer(fields, overrides, (allocated?: Symbolizer) => {
      const { _ldr: used } = source;
      const symbolizer = used && allocated ? sharedOf(used, allocated) : allocated;
      if (used && symbolizer) {
        const entry = { rules: used, overrides, symbolizer };
        if (used.Fields.length === 0) this.shared = entry;
        else if (fields === row && !isMeasured(symbolizer)) knownSymbolizers.set(row, entry);
      }
      callback(symbolizer);
    });
  }
}
