import { QelEvent } from '../../foundation/events/event.ts';
import { error } from '../../foundation/util/log.ts';
import type { StyleRules } from '../style-rules.ts';
import { SLDCompiler } from './sld-compiler.ts';

type PlainRow = { [field: string]: any };

interface SLDProcessorParameters {
  /** Path of the style document. */
  sld: string;
  connectionId?: string;
  _qel_?: { user: unknown };
}

/** Serves where there is no style: each row is its own, as a copy, so that it can still be written down. */
const DEFAULT_STYLE: StyleRules = {
  Type: 'POINT',
  Fields: ['_QEL_ID'],
  allocateSymbolizer: ({ FEATURE_STYLE, ...row }: PlainRow) => row,
};

/** Stores the style of each row that passes in the row's `FEATURE_STYLE`. */
export class SLDProcessor {
  readonly onloaded = new QelEvent<void>();
  sldCompiler: SLDCompiler;
  readonly type = 'Qel.Core.Kelvra.RecordProcessors.SLDProcessor';
  /** Null until the style has arrived. */
  compiledStyle: StyleRules | null = null;

  constructor(params?: Partial<SLDProcessorParameters> | null) {
    this.sldCompiler = new SLDCompiler({ _qel_: { user: null }, ...params });
    if (!params?.sld || typeof params.sld !== 'string') {
      error("SLDProcessor: missing required parameter 'sld'.");
      this.compiledStyle = DEFAULT_STYLE;
      return;
    }
    this.sldCompiler.compile(params.sld, (style) => {
      this.compiledStyle = style ?? DEFAULT_STYLE;
      this.onloaded._notify();
    });
  }

  /** Runs the work once the style is there: at once, or in the order in which it came. */
  private withStyle(work: (style: StyleRules) => void): void {
    if (this.compiledStyle) {
      work(this.compiledStyle);
      return;
    }
    const run = this.onloaded.addCallback(() => {
      this.onloaded.removeCallback(run);
      work(this.compiledStyle!);
    });
  }

  getRequiredFields(callback: (fieldNames: string[]) => void): void {
    this.withStyle((style) => callback(style.Fields));
  }

  process(record: PlainRow | null, next: (record: PlainRow | null) => void): void {
    this.withStyle((style) => {
      if (record) record.FEATURE_STYLE = style.allocateSymbolizer(record);
      next(record);
    });
  }

  signal(_totalRecords: number, done: () => void): void {
    done();
  }
}
