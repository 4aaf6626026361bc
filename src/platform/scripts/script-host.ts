import { loadEngine } from './engine.ts';
import { type Overseer, Realm } from './realm.ts';
import { nameFailure, RealmError } from './script-error.ts';

export { allowLive, changeable, live } from './live.ts';
export { ScriptError } from './script-error.ts';

/** Milliseconds that an expression or a function body may take. */
const TIME_LIMIT = 1000;

/** Milliseconds that the text of a module may take to run, once. */
const MODULE_TIME_LIMIT = 5000;

/** Rows that cross at once. */
const BATCH_SIZE = 1000;

/**
 * Loads the script host. Once this is done, every script runs synchronously. The realm of expressions is open by then,
 * since that takes longer than most of them, and the first record with a calculated field would wait for it.
 */
export async function loadScriptHost(): Promise<void> {
  await loadEngine();
  getSharedRealm();
}

/** All expressions and function bodies share one realm; a new one follows when it ran out of memory. */
let sharedRealm: Realm | null = null;

function getSharedRealm(): Realm {
  if (!sharedRealm?.isUsable) {
    sharedRealm?.close();
    sharedRealm = new Realm(null);
  }
  return sharedRealm;
}

/** The texts that ran out of time. None of them runs again while the page lives: each run would stop the page anew. */
const switchedOff = new Set<string>();

/** Milliseconds that texts went on beyond their time, in all their runs. */
const overtimes = new Map<string, number>();

function refuseSwitchedOff(text: string): void {
  if (switchedOff.has(text)) {
    throw new RealmError({ message: 'It is switched off, because it ran longer than it may' });
  }
}

/** Switches a text off once it has gone beyond its time for as long as it may run. */
function overseerOf(text: string): Overseer {
  return {
    addOvertime(milliseconds) {
      const overtime = (overtimes.get(text) ?? 0) + milliseconds;
      overtimes.set(text, overtime);
      if (overtime > TIME_LIMIT) switchedOff.add(text);
      return switchedOff.has(text);
    },
  };
}

/** The failure of a script for its caller. One that ran out of time is switched off. */
function takeFailure(text: string, name: string, error: unknown): Error {
  if (error instanceof RealmError && error.failure.isOutOfTime) switchedOff.add(text);
  return nameFailure(name, error);
}

interface ScriptOptions {
  /** Says in errors which script it is; else the beginning of its text does. */
  name?: string;
  /**
   * "expression" gives the value of the text, "body" what the text returns. By default the text decides: one
   * expression, which may have "return" in front of it in any case, or else a body.
   */
  form?: 'expression' | 'body';
}

/** An expression or a function body with named inputs, and nothing else in scope. */
export class Script {
  private realm: Realm | null = null;
  /** The number under which the realm knows the compiled function. */
  private compiled = 0;
  private readonly overseer: Overseer;

  constructor(
    private readonly text: string,
    private readonly inputs: readonly string[],
    readonly name: string,
    private readonly form: ScriptOptions['form'],
  ) {
    this.overseer = overseerOf(text);
  }

  /**
   * Runs the script with the values of its inputs, in their order. Plain data and dates are copied in and out;
   * functions among the inputs can be called by the script; other objects are live (see `allowLive`).
   * Fails with a `ScriptError`.
   */
  run(...values: unknown[]): any {
    try {
      return this.compile().call(TIME_LIMIT, this.compiled, values, this.overseer);
    } catch (error) {
      throw takeFailure(this.text, this.name, error);
    }
  }

  /**
   * Runs the script once for each plain row and gives the results in the order of the rows; null where it
   * failed. Its first input reads the row through `val(name)`; the other inputs are the same for all rows.
   */
  runRows(rows: readonly Readonly<Record<string, unknown>>[], ...others: unknown[]): any[] {
    const results: unknown[] = [];
    try {
      const realm = this.compile();
      for (let start = 0; start < rows.length; start += BATCH_SIZE) {
        const batch = rows.slice(start, start + BATCH_SIZE);
        const column = (name: string) =>
          batch.map((row) => (Object.hasOwn(row, name) ? row[name] : undefined));
        const values = ['rows', this.compiled, batch.length, column, others];
        const part = realm.call(TIME_LIMIT, 0, values, this.overseer);
        for (const result of part) results.push(result);
      }
    } catch (error) {
      throw takeFailure(this.text, this.name, error);
    }
    return results;
  }

  /** Sees to it that the script is compiled in the realm in use, which it gives. */
  compile(): Realm {
    refuseSwitchedOff(this.text);
    const realm = getSharedRealm();
    if (this.realm === realm) return realm;
    const compileBody = (body: string): number => realm.request(TIME_LIMIT, 'compile', this.inputs, body);
    this.compiled = this.form === 'body' ? compileBody(this.text) : this.compileExpression(compileBody);
    this.realm = realm;
    return realm;
  }

  private compileExpression(compileBody: (body: string) => number): number {
    const expression = this.text.replace(/^[\s;]*(return\b)?/i, '').replace(/[\s;]+$/, '');
    try {
      return compileBody(`return (${expression}\n)`);
    } catch (error) {
      if (this.form === 'expression') throw error;
      return compileBody(this.text);
    }
  }
}

const scripts = new Map<string, Script>();

/** How many scripts are kept compiled. Beyond that all are let go and compiled anew at their next use. */
const MOST_SCRIPTS = 5000;

/**
 * Compiles an expression or a function body with the given names of inputs; the same text is compiled once.
 * An input named "this" must be the first. Fails with a `ScriptError` when the text can't be read.
 */
export function compileScript(
  text: string,
  inputs: readonly string[],
  { name, form }: ScriptOptions = {},
): Script {
  const key = JSON.stringify([text, inputs, form, name]);
  const known = scripts.get(key);
  if (known) return known;
  const script = new Script(text, inputs, name ?? text.trim().slice(0, 60), form);
  try {
    script.compile();
  } catch (error) {
    throw nameFailure(script.name, error);
  }
  if (scripts.size >= MOST_SCRIPTS) {
    scripts.clear();
    sharedRealm?.close();
  }
  scripts.set(key, script);
  return script;
}

/** Compiles and runs at once: `evaluate("record.val('APN') + suffix", { record, suffix })`. */
export function evaluate(text: string, inputs: Record<string, unknown> = {}, options?: ScriptOptions): any {
  return compileScript(text, Object.keys(inputs), options).run(...Object.values(inputs));
}

interface ScriptModule {
  /**
   * What the module left in `module.exports`. Its functions are called like any other, with values that cross
   * as those of `Script.run` do, and fail with an error that says what went wrong. Its classes are made with
   * `new`.
   */
  exports: any;
  /** The module's global object, where it may have defined classes under dotted names. */
  globals: any;
  /** Frees the module's memory. Nothing of it can be used afterwards. */
  close(): void;
}

/**
 * Runs a text that fills `exports` or `module.exports`, or that defines classes in the given scope. Each module
 * has a world of its own, in which only the members of `scope` are added to the language.
 */
export function loadModule(text: string, name: string, scope: Record<string, unknown> = {}): ScriptModule {
  let realm: Realm | null = null;
  try {
    refuseSwitchedOff(text);
    realm = new Realm(name, overseerOf(text));
    const opened = realm;
    const [exports, globals] = opened
      .request(MODULE_TIME_LIMIT, 'module', text, scope)
      .map((part: any) => ('value' in part ? part.value : opened.borrow(part.number, part.isFunction)));
    return { exports, globals, close: () => opened.close() };
  } catch (error) {
    realm?.close();
    throw takeFailure(text, name, error);
  }
}

/** Runs a text once for what it does with the members of `scope`, such as calling a function among them. */
export function runScript(text: string, name: string, scope: Record<string, unknown> = {}): void {
  loadModule(text, name, scope).close();
}
