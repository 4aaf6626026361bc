import type {
  QuickJSContext,
  QuickJSHandle,
  QuickJSRuntime,
  QuickJSWASMModule,
} from 'quickjs-emscripten-core';
import { answerTexts, broken, getEngine } from './engine.ts';
import guestSource from './guest.js?raw';
import { waysOfCrossing } from './live.ts';
import { type Failure, nameFailure, RealmError } from './script-error.ts';

/** Bytes of stack, some 500 calls deep. The page's own stack must hold the engine's frames for it too. */
const STACK_LIMIT = 96 * 1024;

/** In the place of an index of methods: a plain object that takes a script's changes. */
const CHANGEABLE = -2;

/** How deep scripts may run inside methods that other scripts call. */
const NESTING_LIMIT = 16;

interface HostEntry {
  target: object;
  /** Null for a function of the host, which is called as it is. */
  methods: readonly string[] | null;
  /** Whether a script's changes go back into it. */
  isChangeable: boolean;
}

type Special = { '@': string; v?: any; m?: any };

/** The time at which the running script is stopped, as `performance.now()` tells it. */
let deadline = Number.POSITIVE_INFINITY;
let nesting = 0;
/** How many scripts were stopped because their time was over. */
let stopped = 0;

/** Answers for a script. A single step on a huge value can't be stopped, so its run may take longer than it should. */
export interface Overseer {
  /** Hears of milliseconds beyond the limit, and tells whether the script is switched off for that. */
  addOvertime(milliseconds: number): boolean;
}

/**
 * One closed world of the engine with built-in objects and limits of its own. Its half inside the
 * engine is `guest.js`, which describes how values cross.
 */
export class Realm {
  private readonly engine: QuickJSWASMModule;
  private readonly runtime: QuickJSRuntime;
  private readonly context: QuickJSContext;
  private readonly receive: QuickJSHandle;
  private depth = 0;
  private isWornOut = false;
  private isClosed = false;

  private readonly entries = new Map<number, HostEntry>();
  /** The numbers of an object, one per list of methods that it crossed with. */
  private numbers = new WeakMap<object, Map<number, number>>();
  private lastNumber = 0;
  private readonly methodLists: string[] = [];
  private readonly methodIndices = new WeakMap<readonly string[], number>();

  private readonly borrowed = new Map<number, WeakRef<object>>();
  private readonly borrowedNumbers = new WeakMap<object, number>();
  private unused: number[] = [];
  private readonly unusedWatch = new FinalizationRegistry<number>((number) => {
    if (this.borrowed.get(number)?.deref()) return;
    this.borrowed.delete(number);
    this.unused.push(number);
  });

  private willRunJobs = false;
  private hasSpecials = false;
  private hostError: unknown;

  /** A realm with the name of a module serves that one only; a shared realm lets no script leave anything behind. */
  constructor(
    private readonly moduleName: string | null,
    private readonly overseer?: Overseer,
  ) {
    const engine = getEngine();
    if (!engine) throw new Error('The script host is not loaded: wait for loadScriptHost()');
    this.engine = engine;
    this.runtime = engine.newRuntime({
      maxStackSizeBytes: STACK_LIMIT,
      interruptHandler: () => performance.now() > deadline,
    });
    this.context = this.runtime.newContext();
    const outerDeadline = deadline;
    // A script that needs the realm within its own run doesn't pay for it.
    deadline = Number.POSITIVE_INFINITY;
    try {
      this.receive = this.openGuest();
    } finally {
      deadline = outerDeadline;
    }
  }

  private openGuest(): QuickJSHandle {
    const { context } = this;
    const open = context.unwrapResult(context.evalCode(guestSource, 'host', { type: 'global' }));
    const sendToHost = context.newFunction('sendToHost', () => undefined);
    answerTexts(this.engine, context, (message) => this.answer(message));
    const shared = this.isShared ? context.true : context.false;
    const receive = context.unwrapResult(context.callFunction(open, context.undefined, sendToHost, shared));
    sendToHost.dispose();
    open.dispose();
    return receive;
  }

  private get isShared(): boolean {
    return this.moduleName === null;
  }

  /** False once the realm ran out of memory, was closed, or belongs to an engine that was replaced. */
  get isUsable(): boolean {
    return !this.isWornOut && !this.isClosed && this.engine === getEngine();
  }

  /** Ends the realm and frees its memory; what is still held of it answers with an error from then on. */
  close(): void {
    this.isWornOut = true;
    if (this.isClosed || this.depth > 0) return;
    this.isClosed = true;
    this.entries.clear();
    if (this.engine !== getEngine()) return;
    this.guard(() => {
      this.receive.dispose();
      this.context.dispose();
      this.runtime.dispose();
    });
  }

  /** Has the other half do one operation, and gives its result. Fails with a `RealmError`. */
  request(timeLimit: number, operation: string, ...values: unknown[]): any {
    return this.call(timeLimit, 0, [operation, ...values]);
  }

  /** Calls a compiled function, known by its number. Fails with a `RealmError`. */
  call(timeLimit: number, number: number, values: unknown[], overseer = this.overseer): any {
    if (this.isClosed || this.engine !== getEngine()) {
      throw new RealmError({ message: 'The script was ended and can no longer be used' });
    }
    if (nesting >= NESTING_LIMIT) {
      throw new RealmError({ message: 'Scripts call each other in a circle or too deep' });
    }
    const outerDeadline = deadline;
    deadline = performance.now() + timeLimit;
    nesting++;
    this.depth++;
    try {
      if (this.unused.length) this.releaseUnused();
      const reply = this.exchange(number, this.pack(values));
      if (reply[0] === '+') return this.unpackText(reply.slice(1))[0];
      if (reply[0] !== '!') return this.unpackText(reply);
      const failure: Failure = this.unpackText(reply.slice(1));
      if (failure.message === 'out of memory') this.isWornOut = true;
      throw new RealmError({ ...failure, cause: failure.isOfHost ? this.hostError : undefined });
    } finally {
      // Assignments first: they succeed even when the page has no stack left for a call.
      this.depth--;
      nesting--;
      const end = deadline;
      deadline = outerDeadline;
      const timeLeft = end - performance.now();
      this.judge(timeLeft, overseer);
      if (this.depth === 0) this.settle(timeLeft, overseer);
    }
  }

  private judge(timeLeft: number, overseer: Overseer | undefined): void {
    if (timeLeft >= 0) return;
    const isOff = overseer?.addOvertime(-timeLeft);
    // A module's functions would go on.
    if (isOff && !this.isShared) this.isWornOut = true;
  }

  private releaseUnused(): void {
    const numbers = this.unused.filter((number) => !this.borrowed.get(number)?.deref());
    this.unused = [];
    this.exchange(0, this.pack(['release', ...numbers]));
  }

  /** Ends a call that no other call of this realm surrounds. */
  private settle(timeLeft: number, overseer: Overseer | undefined): void {
    if (this.engine !== getEngine()) return;
    this.hostError = undefined;
    if (this.isShared) {
      this.entries.clear();
      this.numbers = new WeakMap();
    }
    if (this.isWornOut) this.close();
    else if (!this.willRunJobs && this.runtime.hasPendingJob()) {
      this.willRunJobs = true;
      queueMicrotask(() => this.runJobs(timeLeft, overseer));
    }
  }

  /**
   * Runs what waits in the realm: settled promises, and the release of objects that it no longer uses. It has what is left of
   * the time of the call before it; when that is over, the realm ends, with all that still waits.
   */
  private runJobs(timeLeft: number, overseer: Overseer | undefined): void {
    this.willRunJobs = false;
    if (this.isClosed || this.engine !== getEngine()) return;
    const outerDeadline = deadline;
    deadline = performance.now() + timeLeft;
    this.depth++;
    let isOver = false;
    try {
      this.guard(() => {
        // One that fails ends the round.
        while (!isOver && this.runtime.hasPendingJob()) {
          this.runtime.executePendingJobs().dispose();
          isOver = performance.now() > deadline;
        }
      });
    } finally {
      this.depth--;
      deadline = outerDeadline;
    }
    if (isOver) {
      overseer?.addOvertime(Number.POSITIVE_INFINITY);
      this.close();
    }
  }

  private exchange(number: number, message: string): string {
    return this.guard(() => {
      const { context } = this;
      const target = context.newNumber(number);
      const argument = context.newString(message);
      const isFresh = this.isShared && this.depth === 1 ? context.true : context.false;
      const reply = context.callFunction(this.receive, context.undefined, target, argument, isFresh);
      argument.dispose();
      target.dispose();
      if (!reply.error) return reply.value.consume(context.getString);
      // Only what no script can catch ends here: the time limit, and memory too short even for an error.
      const error = reply.error.consume(context.dump);
      // A stopped script could not tidy up, so the next one gets a new shared realm. A module ends with it: its next
      // call would stop the page again.
      this.isWornOut = true;
      if (error?.message === 'interrupted') {
        stopped++;
        throw new RealmError({ message: 'It ran longer than it may', isOutOfTime: true });
      }
      throw new RealmError({ message: error?.message ?? 'out of memory' });
    });
  }

  /** An error that passes through the engine's own frames leaves it in pieces: then it is replaced. */
  private guard<Result>(work: () => Result): Result {
    try {
      return work();
    } catch (error) {
      if (!(error instanceof RealmError)) {
        broken.engine = this.engine;
        throw new RealmError({ message: 'The script host broke off and starts anew', cause: error });
      }
      throw error;
    }
  }

  /** Answers a script's call of a live object's method or of a function of the host. */
  private answer(message: string): string {
    const start = performance.now();
    // One that catches every error runs on until the engine looks at the clock again.
    if (start > deadline) return '!"It ran longer than it may"';
    const stoppedBefore = stopped;
    try {
      const methodStart = message.indexOf(':') + 1;
      const number = Number(message.slice(0, methodStart - 1));
      if (message[methodStart] === '~') {
        if (number === 0) this.isWornOut = true;
        else this.entries.delete(number);
        return '';
      }
      const methodEnd = message.indexOf(':', methodStart);
      const entry = this.entries.get(number);
      if (!entry) throw new Error('The object is no longer there');
      const values = this.unpackText(message.slice(methodEnd + 1));
      return this.pack(this.callEntry(entry, message.slice(methodStart, methodEnd), values), false);
    } catch (error) {
      this.hostError = error;
      return `!${JSON.stringify(textOf(error))}`;
    } finally {
      // The limit is for the script's own time, and for that of endless scripts that it has run.
      if (stopped === stoppedBefore) deadline += performance.now() - start;
    }
  }

  private callEntry({ target, methods }: HostEntry, method: string, values: unknown[]): unknown {
    if (methods === null) return (target as Function)(...values);
    if (method === 'toString') return String(target);
    if (!methods.includes(method)) throw new Error(`The method "${method}" is not open to scripts`);
    return (target as any)[method](...values);
  }

  private special(kind: string, v?: unknown, m?: unknown): Special {
    this.hasSpecials = true;
    return { '@': kind, v, m };
  }

  private pack(value: unknown, mayHoldFunctions = true): string {
    this.hasSpecials = false;
    const text = JSON.stringify(this.packValue(value, mayHoldFunctions, 0));
    return this.hasSpecials ? ` ${text}` : text;
  }

  private packValue(value: unknown, mayHoldFunctions: boolean, depth: number): unknown {
    switch (typeof value) {
      case 'string':
      case 'boolean':
        return value;
      case 'number':
        return Number.isFinite(value) ? value : this.special('number', String(value));
      case 'undefined':
      case 'symbol':
        return this.special('undefined');
      case 'bigint':
        return this.special('bigint', String(value));
      case 'function': {
        const borrowed = this.borrowedNumbers.get(value);
        if (borrowed !== undefined) return this.special('guest', borrowed);
        // Only what the caller hands over may be called: what a live object gives back holds no functions.
        return mayHoldFunctions
          ? this.special('function', this.numberOf(value, null))
          : this.special('undefined');
      }
    }
    if (value === null) return null;
    if (depth > 100) throw new Error('A value for a script is nested too deep or holds itself');
    const object = value as object;
    if (Array.isArray(object))
      return object.map((member) => this.packValue(member, mayHoldFunctions, depth + 1));
    if (object instanceof Date) return this.special('date', object.getTime());
    const borrowed = this.borrowedNumbers.get(object);
    if (borrowed !== undefined) return this.special('guest', borrowed);
    const { target, way, methods } = waysOfCrossing(object);
    if (way === 'copy') return this.packMembers(object, mayHoldFunctions, depth);
    if (way === 'changeable') {
      const members = this.packMembers(target, mayHoldFunctions, depth);
      return this.special('changeable', this.numberOf(target, methods, CHANGEABLE), members);
    }
    const index = this.indexOfMethods(methods);
    return this.special('live', this.numberOf(target, methods, index), [index, methods]);
  }

  private packMembers(object: object, mayHoldFunctions: boolean, depth: number): unknown {
    const copy: Record<string, unknown> = {};
    for (const [name, member] of Object.entries(object)) {
      if (name !== '__proto__') copy[name] = this.packValue(member, mayHoldFunctions, depth + 1);
    }
    if (!('@' in copy)) return copy;
    const { '@': own, ...others } = copy;
    return this.special('object', own, others);
  }

  /** Lists with the same names in the same order have one index. */
  private indexOfMethods(methods: readonly string[]): number {
    let index = this.methodIndices.get(methods);
    if (index === undefined) {
      const key = methods.join();
      index = this.methodLists.indexOf(key);
      if (index < 0) index = this.methodLists.push(key) - 1;
      this.methodIndices.set(methods, index);
    }
    return index;
  }

  private numberOf(target: object, methods: readonly string[] | null, methodsIndex = -1): number {
    let numbers = this.numbers.get(target);
    if (!numbers) {
      numbers = new Map();
      this.numbers.set(target, numbers);
    }
    let number = numbers.get(methodsIndex);
    if (number === undefined) {
      number = ++this.lastNumber;
      numbers.set(methodsIndex, number);
    }
    if (!this.entries.has(number)) {
      this.entries.set(number, { target, methods, isChangeable: methodsIndex === CHANGEABLE });
    }
    return number;
  }

  private unpackText(text: string): any {
    const value = JSON.parse(text);
    return text[0] === ' ' ? this.unpack(value) : value;
  }

  private unpack(value: any): any {
    if (typeof value !== 'object' || value === null) return value;
    if (Array.isArray(value)) {
      for (let i = 0; i < value.length; i++) value[i] = this.unpack(value[i]);
      return value;
    }
    const { '@': kind, v, m } = value as Special;
    switch (kind) {
      case 'undefined':
        return undefined;
      case 'number':
        return Number(v);
      case 'bigint':
        return BigInt(v);
      case 'date':
        return new Date(v ?? Number.NaN);
      case 'object':
        return { ...this.unpackMembers(m), '@': this.unpack(v) };
      case 'host':
        return this.entries.get(v)?.target;
      case 'changed':
        return this.takeChanges(v, this.unpackMembers(m));
      case 'guest':
        return this.borrow(v, m);
      default:
        return this.unpackMembers(value);
    }
  }

  private takeChanges(number: number, members: Record<string, unknown>): object {
    const entry = this.entries.get(number);
    return replaceMembers(entry?.isChangeable ? entry.target : {}, members);
  }

  private unpackMembers(object: any): any {
    for (const name of Object.keys(object)) object[name] = this.unpack(object[name]);
    return object;
  }

  /** Gives what stands for an object or a function of the realm outside of it. */
  borrow(number: number, isFunction: boolean): any {
    const known = this.borrowed.get(number)?.deref();
    if (known) return known;
    const ask = (operation: string, ...values: unknown[]) => {
      try {
        return this.request(BORROWED_TIME_LIMIT, operation, proxy, ...values);
      } catch (error) {
        throw nameFailure(this.moduleName ?? 'function of an expression', error);
      }
    };
    const handler: ProxyHandler<any> = {
      get: (_target, name) => (typeof name === 'string' ? ask('get', name) : undefined),
      set: (_target, name, value) => {
        ask('set', String(name), value);
        return true;
      },
      has: (_target, name) => typeof name === 'string' && ask('has', name),
      deleteProperty: (_target, name) => ask('delete', String(name)),
    };
    if (isFunction) {
      handler.apply = (_target, self, values) =>
        ask('call', this.borrowedNumbers.has(self) ? self : undefined, values);
      handler.construct = (_target, values) => ask('construct', values);
    } else {
      handler.ownKeys = () => ask('names');
      handler.getOwnPropertyDescriptor = (_target, name) =>
        typeof name === 'string' && ask('names').includes(name)
          ? { value: ask('get', name), writable: true, enumerable: true, configurable: true }
          : undefined;
    }
    // A bound function has no members of its own that the proxy would have to show.
    const proxy: object = new Proxy(isFunction ? standIn.bind(null) : {}, handler);
    this.borrowed.set(number, new WeakRef(proxy));
    this.borrowedNumbers.set(proxy, number);
    this.unusedWatch.register(proxy, number);
    return proxy;
  }
}

/** Milliseconds that one call of a module's function may take. */
const BORROWED_TIME_LIMIT = 2000;

function standIn() {}

function textOf(error: unknown): string {
  try {
    return error instanceof Error ? error.message : String(error);
  } catch {
    return 'it threw no error text';
  }
}

function replaceMembers(target: any, members: Record<string, unknown>): object {
  for (const name of Object.keys(target)) if (!Object.hasOwn(members, name)) delete target[name];
  for (const name of Object.keys(members)) if (name !== '__proto__') target[name] = members[name];
  return target;
}
