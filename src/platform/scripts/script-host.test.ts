/*
 * Runs scripts through the host and checks what reaches the page: results, changes to page
 * objects, and errors. One page class is registered with allowed methods and the other is not,
 * which separates a live object that scripts can call from one they can merely hand on or read as
 * text. The host must be loaded before a script is compiled or evaluated, so the group bodies,
 * which run while tests are collected, build page objects alone. Several failure tests run a
 * harmless script after the broken one, since stopping a script must leave the host usable.
 */
import { beforeAll, describe, expect, test, vi } from 'vitest';
import {
  allowLive,
  changeable,
  compileScript,
  evaluate,
  live,
  loadModule,
  loadScriptHost,
  runScript,
  ScriptError,
} from './script-host.ts';

/**
 * Methods sit on the prototype and data in a private field, so a test can tell a call of the real
 * object from a property written onto it.
 */
class Parcel {
  constructor(
    private readonly fields: Record<string, unknown>,
    readonly neighbours: Parcel[] = [],
  ) {}
  /**
   * Reads and writes in one method: an undefined value means a read, so null can be stored but
   * undefined can't. The stored value is returned either way.
   */
  val(name: string, value?: unknown) {
    if (value !== undefined) this.fields[name] = value;
    return this.fields[name];
  }
  /**
   * Wraps the neighbours in a plain object and a list, so that live objects have to be found
   * inside ordinary data.
   */
  links() {
    return { next: this.neighbours };
  }
  fail() {
    throw new Error('no such parcel');
  }
  /**
   * Left out of the allowed names below; a script that calls it must fail as if the method did not
   * exist.
   */
  secret() {
    return 'secret';
  }
}
// Registers the names for the whole class, so each instance can be passed as it is. The function
// live does the same for a single object.
allowLive(Parcel, ['val', 'links', 'fail']);

/**
 * Has no allowed methods, so a script can get nothing from it but its text and the object itself.
 */
class Shape {
  toString() {
    return 'POINT(1 2)';
  }
}

// Scripts can't be compiled in the body of a describe, because that runs before this hook.
beforeAll(loadScriptHost);

/**
 * Returns the script's error for closer checks. Any other error is thrown on, so that a fault of
 * the page or the host can't pass for a script failure.
 */
function failureOf(work: () => unknown): ScriptError {
  try {
    work();
  } catch (error) {
    if (error instanceof ScriptError) return error;
    throw error;
  }
  // Stands outside the try, or the catch above would handle it too.
  throw new Error('It did not fail');
}

describe('expressions and bodies', () => {
  // Each text runs with a = 2. In the loop with the undeclared counter, a grows by 0 + 1 + 2 + 3 +
  // 4, which gives 12.
  test.each([
    ['an expression', 'a + 1', 3],
    ['an expression with its end marked', 'a + 1; ', 3],
    ['a return in capitals', 'Return a * 2', 4],
    ['a return with an empty statement before it', ';return a', 2],
    ['a body', 'var b = a; if (b > 1) { return "more"; } return "less"', 'more'],
    ['a body with a counter that is not declared', 'for (i = 0; i < 5; i++) a += i; return a', 12],
    ['an object', '{ double: a * 2 }', { double: 4 }],
    ['a comment at the end', 'a // as it is', 2],
    ['a call of a function with a body', '(function () { return a }())', 2],
  ])('%s', (_form, text, result) => {
    expect(evaluate(text, { a: 2 })).toEqual(result);
  });

  test('values arrive as they are, in both directions', () => {
    // Holds values that plain JSON loses or alters: undefined, NaN, infinity, a bigint and a date.
    // The member '@' looks like the marker of the host's messages and must still arrive as
    // ordinary data.
    const value = {
      date: new Date(2020, 0, 31),
      none: null,
      missing: undefined,
      numbers: [1.5, Number.NaN, Number.NEGATIVE_INFINITY],
      big: 12n,
      text: 'Čapek \u0000 \ud800 "',
      '@': { '@': 'host', v: 1 },
      nested: [{ list: [] }],
    };
    // The strict form is needed because toEqual would accept a result in which the member with the
    // value undefined is absent.
    expect(evaluate('value', { value })).toStrictEqual(value);
    expect(evaluate('value.date.getFullYear() + typeof value.missing', { value })).toBe('2020undefined');
  });

  // The first two rows differ only in the second argument: with true, the match of "par" against
  // "Parcel" no longer holds.
  test.each([
    ['"Parcel".startsWith("par")', true],
    ['"Parcel".startsWith("par", true)', false],
    ['"Parcel".endsWith("CEL")', true],
    ['"Parcel".endsWith("")', true],
    ['"Parcel".startsWith(undefined)', false],
  ])('%s is %s: texts are tested without regard to case', (text, result) => {
    expect(evaluate(text)).toBe(result);
  });

  test('an item can be the script\'s "this"', () => {
    // The comparison holds only if "this" arrives as the bare text; an ordinary call in sloppy
    // mode would wrap it in a String object.
    expect(compileScript('this === "lot"', ['this']).run('lot')).toBe(true);
  });
});

describe('isolation', () => {
  test('nothing of the page is in reach', () => {
    // typeof doesn't throw for unknown names, so each of the five parts yields the text
    // 'undefined' when the name is out of reach.
    const reach = `typeof window + typeof document + typeof fetch + typeof self + typeof Qel`;
    const nothing = 'undefined'.repeat(5);
    expect(evaluate(reach)).toBe(nothing);
    // The constructor of a function is Function, which compiles code in the global scope of its
    // own realm. If the script held the page's real method, this would see the page's window.
    const way = `parcel.val.constructor.constructor(${JSON.stringify(`return ${reach}`)})()`;
    expect(evaluate(way, { parcel: new Parcel({}) })).toBe(nothing);
    const callbackWay = way.replace('parcel.val', 'callback');
    expect(evaluate(callbackWay, { callback: () => window })).toBe(nothing);
    expect(loadModule(`module.exports = { reach: ${reach} }`, 'm').exports.reach).toBe(nothing);
  });

  test('a script leaves nothing behind for the next one', () => {
    evaluate('left = 5; return left');
    expect(evaluate('typeof left')).toBe('undefined');
    // Spoils built-in objects rather than variables, so clearing leftover globals would not be
    // enough for the next script.
    evaluate('Array.prototype.map = null; Object.prototype.left = 1; Math.max = null; JSON = null; return 1');
    expect(evaluate('[[1].map(String), ({}).left, Math.max(1, 2), typeof JSON]')).toEqual([
      ['1'],
      undefined,
      2,
      'object',
    ]);
    // A property defined this way can't be deleted, and a frozen global takes no new variables.
    // The next script must still find no "kept" and be able to create its undeclared i.
    evaluate('Object.defineProperty(globalThis, "kept", { value: 1 }); Object.freeze(globalThis); return 1');
    expect(evaluate('for (i = 0; i < 2; i++); return [i, typeof kept]')).toEqual([2, 'undefined']);
  });

  test('scripts that run within each other keep their own variables, and a callback those of its script', () => {
    // Uses the same undeclared i as the outer script. With a shared variable, the first inner call
    // would leave i at 9 and end the outer loop early.
    const inner = () => evaluate('for (i = 0; i < 9; i++); return i');
    const outer =
      'var sum = 0; for (i = 0; i < 3; i++) sum += inner(); each(function () { i++ }); return [sum, i]';
    // Three inner calls give 3 * 9 = 27. The outer loop ends with i at 3, and the callback raises
    // that same i to 4.
    expect(evaluate(outer, { inner, each: (next: () => void) => next() })).toEqual([27, 4]);
  });

  test("a script's objects may have members that all objects have", () => {
    // Plain assignments to inherited names: if the built-in prototypes were frozen, sloppy code
    // would drop them silently and the text would come out wrong.
    const text = `function Lot() {} Lot.prototype.toString = function () { return 'lot' };
      var error = new Error('none'); error.name = 'Missing'; return new Lot() + ', ' + error`;
    expect(evaluate(text)).toBe('lot, Missing: none');
  });

  test('a module can not change a live object by making up a message', () => {
    const parcel = new Parcel({});
    // JSON.stringify calls toJSON on the objects it meets. The first call answers with a made-up
    // change message and later ones with the object itself, so the rest of the output stays
    // regular.
    const forge = `var count = 0;
      exports.go = function (parcel) {
        Object.prototype.toJSON = function () {
          return count++ ? this : { '@': 'changed', v: 1, m: { val: 'forged' } };
        };
      };`;
    loadModule(forge, 'forger').exports.go(parcel);
    // val belongs to the prototype, so an own property of that name would show that the made-up
    // change was carried out.
    expect(Object.hasOwn(parcel, 'val')).toBe(false);
  });

  test('what a live object gives back holds no function to call', () => {
    // open is allowed, but the function inside its answer is not; it reads as undefined while the
    // number beside it arrives.
    const object = { open: () => ({ alert: () => 1, plain: 2 }) };
    expect(
      evaluate('typeof object.open().alert + object.open().plain', { object: live(object, ['open']) }),
    ).toBe('undefined2');
  });
});

describe('live objects', () => {
  // Shared by the tests of this group: the first one changes APN on this object for good, so later
  // tests should not count on '12'.
  const east = new Parcel({ APN: '12', SHAPE: new Shape() });
  const west = new Parcel({ APN: '7' }, [east]);

  test('allowed methods work on the real object', () => {
    // The writing call returns the new value and the second call reads it again, hence 'newnew'.
    expect(evaluate("record.val('APN', 'new') + record.val('APN')", { record: east })).toBe('newnew');
    expect(east.val('APN')).toBe('new');
    expect(failureOf(() => evaluate('record.secret()', { record: east })).reason).toContain('not a function');
  });

  test('objects reached through others are live too, and come out as themselves', () => {
    // The same parcel arrives by two arguments, and within the script both must be one object, or
    // comparing them would give false.
    const result = evaluate('({ found: record.links().next[0], same: record === list[0] })', {
      record: west,
      list: [west],
    });
    // Checks identity, since an equal copy would pass toEqual.
    expect(result.found).toBe(east);
    expect(result.same).toBe(true);
  });

  test('an object without allowed methods can be handed on and read as text', () => {
    expect(evaluate("record.val('SHAPE')", { record: east })).toBe(east.val('SHAPE'));
    expect(evaluate("'in ' + record.val('SHAPE')", { record: east })).toBe('in POINT(1 2)');
  });

  test('a method may run further scripts', () => {
    const sum = {
      // Each level starts a script that calls back into this method, so page and script frames
      // alternate. It can refer to open, defined below, because it runs only later. For 6 the sum
      // is 6 + 5 + 4 + 3 + 2 + 1 + 0 = 21.
      upTo: (n: number): number => (n === 0 ? 0 : evaluate('n + sum.upTo(n - 1)', { n, sum: open })),
    };
    const open = live(sum, ['upTo']);
    expect(sum.upTo(6)).toBe(21);
    expect(failureOf(() => sum.upTo(1000)).reason).toContain('too deep');
    // Repeats the first call, because the levels counted for the failed run must be given back.
    expect(sum.upTo(6)).toBe(21);
  });
});

describe('rows', () => {
  // Row 7 has no area, so exactly one row fails in the middle of the batch.
  const rows = Array.from({ length: 2500 }, (_, i) => ({ FIRST: `Jana ${i}`, AREA: i === 7 ? null : i }));

  test('a batch gives what single runs give', () => {
    const script = compileScript(
      "record.val('FIRST').toUpperCase() + record.val('AREA').toFixed(factor) + record.val('NONE')",
      ['record', 'factor'],
    );
    // Row 3 gives 'JANA 3' + '3.0' + 'undefined'. For row 7, toFixed fails on null; its result is
    // null and the rows after it are still worked out.
    const plain = rows.map((row) =>
      row.AREA === null ? null : `${row.FIRST.toUpperCase()}${row.AREA.toFixed(1)}undefined`,
    );
    expect(script.runRows(rows, 1)).toEqual(plain);
    expect(script.runRows([])).toEqual([]);
  });
});

describe('failures', () => {
  test('an error says which script failed and why', () => {
    const record = new Parcel({});
    const failure = failureOf(() => evaluate('record.fail()', { record }, { name: 'Owner label' }));
    expect(failure.message).toBe('Script "Owner label" failed: no such parcel');
    expect(failure.cause).toBeInstanceOf(Error);
    // Without a given name, the script's text serves as its name. The kind of error precedes the
    // message unless it is a plain Error, as in the case above.
    expect(failureOf(() => compileScript('1 +', [])).message).toMatch(/^Script "1 \+" failed: SyntaxError: /);
    // When no error object is thrown, the thrown value itself becomes the cause, so a caller can
    // still read its members.
    const thrown = failureOf(() => evaluate('throw { Response: { Error: { message: "taken" } } }'));
    expect(thrown.cause).toEqual({ Response: { Error: { message: 'taken' } } });
    expect(evaluate('try { record.fail() } catch (e) { return e.message }', { record })).toBe(
      'no such parcel',
    );
  });

  // The first script catches everything, yet must not be able to catch being stopped. The last
  // accepts any reason, as its growing text may meet one limit or another first.
  test.each([
    ['runs for ever', 'try { while (true); } catch (e) { return 1 }', /longer/],
    ['calls itself without end', '(function f() { return f() + 1 })()', /stack/],
    ['makes a huge text', 'var a = "xxxxxxxx"; while (true) a += a', /./],
  ])('a script that %s is stopped, and the host goes on', (_fault, text, reason) => {
    // Compiled before the fault and run after it, to show that existing scripts survive.
    const script = compileScript('a + 1', ['a']);
    expect(failureOf(() => evaluate(text)).reason).toMatch(reason);
    expect(script.run(1)).toBe(2);
  });

  test('a script that fills the memory is stopped, and the host goes on', () => {
    const script = compileScript('a + 1', ['a']);
    // However slow the machine is, the script isn't stopped for its time.
    const clock = vi.spyOn(performance, 'now').mockReturnValue(0);
    // The appended length makes each text a new one, so the list really takes up memory.
    const text = 'var a = []; while (true) a.push("x".repeat(99999) + a.length)';
    expect(failureOf(() => evaluate(text)).reason).toMatch(/memory/);
    clock.mockRestore();
    expect(script.run(1)).toBe(2);
  });

  test('a script that ran out of time is switched off, and a module too', () => {
    // The argument decides whether it ends: true loops for ever, false stops at once. A failure
    // with false therefore can't come from the time of that run.
    const endless = compileScript('while (a);', ['a']);
    expect(failureOf(() => endless.run(true)).reason).toMatch(/longer/);
    expect(failureOf(() => endless.run(false)).reason).toMatch(/switched off/);
    // The ban follows the text of the script, so compiling it afresh doesn't lift it.
    expect(failureOf(() => evaluate('while (a);', { a: false })).reason).toMatch(/switched off/);
    const { exports } = loadModule('exports.run = function (a) { while (a); }', 'endless');
    expect(() => exports.run(true)).toThrow(/longer/);
    expect(() => exports.run(false)).toThrow(/ended/);
  });

  test('so is one that goes beyond its time again and again in steps that nothing can stop', () => {
    const slow = compileScript('6 * 7', []);
    let now = performance.now();
    // Each reading of the clock is 1400 ms later than the last, so even this tiny script seems to
    // overrun.
    const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += 1400));
    const runs = Array.from({ length: 5 }, () => {
      try {
        return slow.run();
      } catch (failure) {
        return (failure as ScriptError).reason;
      }
    });
    clock.mockRestore();
    // An overrun noticed after the end still gives its result. Three such runs are let through,
    // and the fourth and fifth are refused.
    expect(runs).toEqual([42, 42, 42, ...Array(2).fill(expect.stringMatching(/switched off/))]);
  });

  test('promises have what is left of the time, and their script is switched off when it is over', async () => {
    // A promise is truthy, so the script answers 1 although its loop has not ended and goes on in
    // promise jobs.
    const endless = compileScript('(async () => { while (a) await 0 })() && 1', ['a']);
    expect(endless.run(true)).toBe(1);
    // Waiting for a timer lets the pending promise jobs run and use up their time before the next
    // check.
    await new Promise((resolve) => setTimeout(resolve));
    expect(failureOf(() => endless.run(false)).reason).toMatch(/switched off/);
    expect(evaluate('1 + 1')).toBe(2);
  });

  test.each(['indexOf', 'includes', 'split', 'replace', 'replaceAll'])(
    '%s refuses texts of absurd size, which nothing could stop',
    (name) => {
      // A simple search would try 2e5 starting points and compare 2e5 letters at each before
      // meeting the 'b', some 4e10 steps within a single built-in call.
      const text = `'a'.repeat(4e5).${name}('a'.repeat(2e5) + 'b')`;
      expect(failureOf(() => evaluate(text)).reason).toMatch(/too long/);
      // The 1 is a start position, a limit or a replacement, depending on the method; the page's
      // own method supplies the right answer.
      expect(evaluate(`'a-b-c'.${name}('-', 1)`)).toEqual(('a-b-c' as any)[name]('-', 1));
      expect(evaluate(`'a1b2'.replace(/[0-9]/g, '')`)).toBe('ab');
    },
  );

  // The lengths are claimed without elements to match. The getter says 1 at first and 9e15
  // afterwards, so checking the length once and reading it again would not hold.
  test.each([
    '[].includes.call({ length: 9e15 }, 1)',
    'var n = 0; return [].includes.call({ get length() { return n++ ? 9e15 : 1 } }, 1)',
    'return [].filter.call(new Proxy([], { get: function (a, name) { return name === "length" ? 9e15 : a[name] } }), Boolean)',
    'var a = []; a[4e9] = 1; return a.filter(Boolean)',
    'var a = []; a[4e9] = 1; return [a].flat()',
    'var a = []; a[4e9] = 1; return [].concat(a, a)',
    'var a = []; a[4e9] = 1; return new Set(a).size',
    'return new Float64Array(9e6).sort()',
    'return String.raw({ raw: { length: 9e15 } })',
    'return [].keys.call({ length: 9e15 }).drop(9e14).next().value',
    'return "\\u0301\\u0316".repeat(4e5).normalize("NFD").length',
  ])('a list of absurd length freezes nothing: %s', (text) => {
    const start = performance.now();
    // Either a result or a script error will do; what counts is that control comes back in time.
    try {
      evaluate(text);
    } catch (error) {
      expect(error).toBeInstanceOf(ScriptError);
    }
    expect(performance.now() - start).toBeLessThan(3000);
  });

  test('lists do what they do elsewhere', () => {
    // Includes cases that a replacement of the built-in methods easily gets wrong: gaps count
    // towards the length, so the last item is 4, and shift must shorten the arguments object from
    // 3 to 2.
    const text = `[
      [3, 1, 2].sort().concat(4, [5, [6]]).flat(), [1, [2, [3]]].flat(Infinity), ['a b'].flatMap(function (a) { return a.split(' ') }),
      [].map.call('ab', function (a) { return a + a }), [].slice.call({ length: 2, 0: 'x' }),
      (function () { [].shift.call(arguments); return arguments.length })(1, 2, 3),
      [...new Set([1, 1, 2])], new Set(new Map([[1, 2]]).keys()).size, new Set().constructor === Set, new Set() instanceof Set, [].slice.call(new Uint8Array([1, 2]), 1),
      Array.from(new Uint8Array([3, 1, 2]).sort()), String.raw({ raw: 'ab' }, 1), [, 1].concat([, 2]).length
    ]`;
    // biome-ignore lint/security/noGlobalEval: the page's own engine says what is right
    expect(evaluate(text)).toEqual(eval(text));
  });

  test('a script that runs endless ones and hides their errors is stopped too', () => {
    // Every inner script is stopped and its error swallowed by the outer loop, so the outer script
    // has to be held to a time of its own.
    const record = live({ val: () => evaluate('while (true);') }, ['val']);
    expect(
      failureOf(() => evaluate('while (true) try { record.val() } catch (e) {}', { record })).reason,
    ).toMatch(/longer/);
  });

  test('an answer that is too large for the scripts does not end their modules', () => {
    // Loaded before the oversized answer, so that its survival can be tested.
    const { exports } = loadModule('exports.one = function () { return 1 }', 'small');
    const report = live({ text: () => 'x'.repeat(60_000_000) }, ['text']);
    expect(failureOf(() => evaluate('report.text()', { report })).reason).toMatch(/memory/);
    expect(exports.one()).toBe(1);
  });

  test('a page that runs out of stack within a script leaves a working host', async () => {
    // Needs calls in both directions: the callback turns [1, 2] into [2, 3], whose text '2,3' is
    // the field asked for.
    const script = compileScript('parcel.val(String([1, 2].map(function (n) { return n + 1 })))', ['parcel']);
    const parcel = new Parcel({ '2,3': 'found' });
    vi.spyOn(console, 'error').mockReturnValue(undefined);
    // Tries the script at every depth of the stack, from the deepest up.
    const dive = (): void => {
      // Recurses until the stack overflows; catching that at each level lets the run below be
      // tried with a little more stack each time.
      try {
        dive();
      } catch {}
      try {
        script.run(parcel);
      } catch {}
    };
    dive();
    // Loads again before the last check, which uses the script compiled before the dive.
    await loadScriptHost();
    expect(script.run(parcel)).toBe('found');
  });
});

describe('modules', () => {
  test('exported functions keep their state and take callbacks', () => {
    // "this" is the exports object, so least, set by init, is there for processRecord, while seen
    // lives in the module's own scope between calls.
    const { exports } = loadModule(
      `var seen = 0;
       exports.isUserDefined = false;
       exports.init = function (params) { this.least = params.least; };
       exports.processRecord = function (record, next) {
         seen++;
         next(record && record.val('AREA') >= this.least ? record : null);
       };
       exports.signal = function (count, done) { done(seen === count); };`,
      'filter',
    );
    const [small, large] = [new Parcel({ AREA: 1 }), new Parcel({ AREA: 9 })];
    const next = vi.fn();
    const done = vi.fn();
    exports.init({ least: 5 });
    for (const record of [small, large, null]) exports.processRecord(record, next);
    exports.signal(3, done);
    // With a least area of 5, the record of 1 becomes null, that of 9 passes, and the null at the
    // end is handed on. That makes three calls, which signal confirms.
    expect(next.mock.calls).toEqual([[null], [large], [null]]);
    expect(next.mock.calls[1][0]).toBe(large);
    expect(done).toHaveBeenCalledWith(true);
    expect(exports.isUserDefined).toBe(false);
    expect(exports.dispose).toBeUndefined();
  });

  test('a plain row takes the changes that a script makes in it', () => {
    // Keeps the row after mark has returned, so that hand can test a change made in a later call.
    const { exports } = loadModule(
      `var kept;
       exports.mark = function (row) { row.MARK = new Date(0); delete row.OLD; kept = row; };
       exports.hand = function (next) { kept.LATER = 1; next(kept); };`,
      'marker',
    );
    const shape = new Shape();
    const row: Record<string, unknown> = { OLD: 1, SHAPE: shape };
    exports.mark(changeable(row));
    expect(row).toEqual({ MARK: new Date(0), SHAPE: shape });
    const next = vi.fn();
    exports.hand(next);
    // The callback must receive the page's own row, not a copy that looks like it.
    expect(next.mock.calls[0][0]).toBe(row);
    expect(row).toHaveProperty('LATER', 1);
  });

  test('a script defines a class under a dotted name', () => {
    const { globals } = loadModule(
      `Qel.Custom = Qel.Custom || {};
       Qel.Custom.Filter = function (least) { this.least = least; };
       Qel.Custom.Filter.prototype.keeps = function (value) { return value >= this.least; };`,
      'classes',
      { Qel: {} },
    );
    // The class exists only in the script, yet the page can construct it and call its prototype's
    // methods through the globals it passed in.
    const filter = new globals.Qel.Custom.Filter(3);
    expect([filter.keeps(2), filter.keeps(3), filter.least]).toEqual([false, true, 3]);
    expect(Object.hasOwn(globals.Qel, 'Custom')).toBe(true);
  });

  test('an answer in script form reaches the function that waits for it, and nothing else', () => {
    const answer = vi.fn();
    // The window here is a plain object from the caller with just this one path, so the script's
    // call can reach the waiting function without the page's real window.
    runScript('window.request7.success({"Response": {"Row": [1, 2]}})', 'answer', {
      window: { request7: { success: answer } },
    });
    expect(answer).toHaveBeenCalledWith({ Response: { Row: [1, 2] } });
  });

  test('promises of a module settle', async () => {
    const { exports } = loadModule('exports.later = async (n) => { await null; return n + 1 }', 'async');
    expect(await exports.later(1)).toBe(2);
  });

  test('many records pass through a module without filling it, and a full module does not hurt others', () => {
    const { exports } = loadModule(
      `var held = [];
       exports.read = function (record) { return record.val('TEXT').length; };
       exports.hold = function () { while (true) held.push(new Uint8Array(99999)); };`,
      'reader',
    );
    // About 150 million characters pass through in all, so texts and records of finished calls
    // have to be released along the way.
    for (let i = 0; i < 3000; i++) exports.read(new Parcel({ TEXT: `${i}`.padEnd(50_000) }));
    const other = loadModule('exports.one = function () { return 1 }', 'other');
    expect(() => exports.hold()).toThrow(/memory/);
    expect(other.exports.one()).toBe(1);
    other.close();
    // A closed module refuses calls with an error that names it, rather than returning undefined.
    expect(() => other.exports.one()).toThrow(/^Script "other" failed: .* ended/);
  });
});
