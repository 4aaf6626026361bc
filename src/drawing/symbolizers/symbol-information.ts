import { type IConnection, isRefusal, listOf } from '../../foundation/connection/types.ts';

/** The shapes of an SVG symbol that can be changed, by id, with the names of their changeable attributes. */
export type SymbolShapes = Map<string, string[]>;

type Callback = (shapes: SymbolShapes | null) => void;

/** The data service's answer: one of each as an object, several as a list. */
interface InformationAnswer {
  svgOverrides?: { shape?: AnsweredShape | AnsweredShape[] };
}

interface AnsweredShape {
  id: string;
  override?: { name: string } | { name: string }[];
}

function shapesIn(answer: InformationAnswer | null | undefined): SymbolShapes | null {
  const shapes = listOf(answer?.svgOverrides?.shape);
  if (shapes.length === 0) return null;
  return new Map(shapes.map(({ id, override }) => [id, listOf(override).map(({ name }) => name)]));
}

/** Knows which shapes of SVG symbols take other colours. Each symbol is asked for once, however many records show it. */
export class SymbolInformation {
  /** By the symbol's address in lower case; null for one without such shapes. */
  private readonly known = new Map<string, SymbolShapes | null>();
  private readonly waiting = new Map<string, Callback[]>();

  constructor(private readonly page: string) {}

  /**
   * Calls back at once when the symbol is known. Without an answer it calls back with nothing: the symbol is drawn in its
   * own colours. Only what the service has answered is remembered, so a lost line doesn't take the colours away for good.
   */
  get(symbol: string, connection: IConnection | undefined, callback: Callback): void {
    if (this.known.has(symbol) || !connection) {
      callback(this.known.get(symbol) ?? null);
      return;
    }
    const others = this.waiting.get(symbol);
    if (others) {
      others.push(callback);
      return;
    }
    const callbacks = [callback];
    this.waiting.set(symbol, callbacks);
    const finish = (shapes: SymbolShapes | null, isFinal: boolean) => {
      if (isFinal) this.known.set(symbol, shapes);
      this.waiting.delete(symbol);
      for (const waiting of callbacks.reverse()) waiting(shapes);
    };
    connection.getJson(
      `${this.page}url=${encodeURIComponent(symbol)}`,
      (answer: InformationAnswer) => finish(shapesIn(answer), typeof answer === 'object'),
      (failure: unknown) => finish(null, isRefusal(failure)),
    );
  }
}
