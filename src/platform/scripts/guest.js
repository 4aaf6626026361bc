/*
 * The half of the script host that lives inside the isolated engine. It is read as text and evaluated once
 * in every realm, before any script. It keeps what it needs of the language in its own variables, so that a
 * script that changes a built-in object can't disturb it.
 *
 * Values cross as JSON. What JSON can't hold is written as an object with the member "@", and a text that
 * holds such an object begins with a blank. The other half is `realm.ts`.
 *
 * The engine interprets this code, so whatever runs for every call or row is written to do little.
 */
(function openRealm(sendToHost, isShared) {
  const { parse, stringify } = JSON;
  const { apply, construct, ownKeys } = Reflect;
  const { getPrototypeOf, defineProperty, getOwnPropertyDescriptor, freeze, isExtensible, create, keys } =
    Object;
  const { isArray } = Array;
  const { isFinite } = Number;
  const globals = globalThis;
  const MakeFunction = Function;
  const RealDate = Date;
  // biome-ignore lint/security/noGlobalEval: this code is inside the isolated engine, and running scripts is its purpose
  const runGlobally = eval;
  const objectPrototype = Object.prototype;

  /** Objects of the host by the number that it gave them: weakly held, but in a shared realm. */
  const hostObjects = new Map();
  const hostNumbers = new WeakMap();
  const liveClasses = [];
  /** Own objects and functions that the host holds. */
  const lent = new Map();
  const lentNumbers = new WeakMap();
  let lastLent = 0;
  /** Plain objects whose changes go back to the host; those of the current message go back with its reply. */
  const changeable = new WeakSet();
  let changeableNow = [];
  const errorsOfHost = new WeakSet();

  const unused = new FinalizationRegistry((number) => {
    if (hostObjects.get(number)?.deref()) return;
    hostObjects.delete(number);
    sendToHost(`${number}:~`);
  });

  function findHostObject(number) {
    const held = hostObjects.get(number);
    return isShared ? held : held?.deref();
  }

  function keepHostObject(object, number) {
    hostNumbers.set(object, number);
    if (isShared) hostObjects.set(number, object);
    else {
      hostObjects.set(number, new WeakRef(object));
      unused.register(object, number);
    }
    return object;
  }

  function askHost(number, method, values) {
    const [value] = values;
    // Nearly every call reads one field by its name.
    const isPlainRead = values.length === 1 && typeof value === 'string';
    const reply = sendToHost(
      `${number}:${method}:${isPlainRead ? `[${stringify(value)}]` : packText(values)}`,
    );
    if (reply[0] !== '!') return unpackText(reply);
    const error = new Error(parse(reply.slice(1)));
    errorsOfHost.add(error);
    throw error;
  }

  function findLiveClass(index, methods) {
    let prototype = liveClasses[index];
    if (!prototype) {
      prototype = create(null);
      for (const name of ['toString', ...methods]) {
        const value = function (...values) {
          return askHost(hostNumbers.get(this), name, values);
        };
        defineProperty(prototype, name, { value });
      }
      liveClasses[index] = freeze(prototype);
    }
    return prototype;
  }

  function lend(value) {
    let number = lentNumbers.get(value);
    if (!number) {
      number = ++lastLent;
      lentNumbers.set(value, number);
    }
    lent.set(number, value);
    return number;
  }

  /** Tells a text that may make global variables, as an assignment to a name that is not declared does. */
  const MAY_LEAVE_GLOBALS =
    /(^|[^=!<>])=(?![=>])|\+\+|--|\b(for|eval|Function|constructor|globalThis|this)\b/;
  /** The compiled functions of such texts. */
  const untidy = new WeakSet();
  let globalCount = 0;

  function takeGlobals() {
    const taken = create(null);
    for (const name in globals) {
      taken[name] = globals[name];
      delete globals[name];
    }
    return taken;
  }

  /**
   * Runs a script that may make global variables. It finds none of another script, also not of the one that waits for
   * it, and leaves none. A realm in which it left something for good is given up.
   */
  function runTidily(run, values) {
    const outer = takeGlobals();
    try {
      return run(...values);
    } finally {
      takeGlobals();
      if (ownKeys(globals).length !== globalCount || !isExtensible(globals)) sendToHost('0:~');
      for (const name in outer) globals[name] = outer[name];
    }
  }

  let hasSpecials = false;

  function special(kind, v, m) {
    hasSpecials = true;
    return { '@': kind, v, m };
  }

  function packText(value) {
    const type = typeof value;
    if (type === 'string' || type === 'boolean' || value === null) return stringify(value);
    hasSpecials = false;
    const packed = pack(value, 0);
    return hasSpecials ? ` ${stringify(packed)}` : stringify(packed);
  }

  function pack(value, depth) {
    switch (typeof value) {
      case 'string':
      case 'boolean':
        return value;
      case 'number':
        return isFinite(value) ? value : special('number', `${value}`);
      case 'undefined':
      case 'symbol':
        return special('undefined');
      case 'bigint':
        return special('bigint', `${value}`);
      case 'function':
        return hostNumbers.has(value)
          ? special('host', hostNumbers.get(value))
          : special('guest', lend(value), true);
    }
    if (value === null) return value;
    if (depth > 100) throw new TypeError('The value is nested too deep or holds itself');
    if (isArray(value)) return packList(value, depth);
    const number = hostNumbers.get(value);
    if (number !== undefined) {
      return changeable.has(value)
        ? special('changed', number, packMembers(value, depth))
        : special('host', number);
    }
    if (value instanceof RealDate) return special('date', +value);
    const prototype = getPrototypeOf(value);
    const isPlain = (prototype === objectPrototype || prototype === null) && !hasFunction(value);
    return isPlain ? packMembers(value, depth) : special('guest', lend(value), false);
  }

  function packList(values, depth) {
    const packed = [];
    for (let i = 0; i < values.length; i++) {
      const value = values[i];
      packed[i] = typeof value === 'string' ? value : pack(value, depth + 1);
    }
    return packed;
  }

  function hasFunction(object) {
    for (const name of keys(object)) if (typeof object[name] === 'function') return true;
    return false;
  }

  function packMembers(object, depth) {
    const packed = create(null);
    for (const name of keys(object)) if (name !== '__proto__') packed[name] = pack(object[name], depth + 1);
    if (!('@' in packed)) return packed;
    const { '@': own, ...others } = packed;
    return special('object', own, others);
  }

  function unpackText(text) {
    return text[0] === ' ' ? unpack(parse(text)) : parse(text);
  }

  function unpack(value) {
    if (typeof value !== 'object' || value === null) return value;
    if (isArray(value)) {
      for (let i = 0; i < value.length; i++) {
        if (typeof value[i] === 'object') value[i] = unpack(value[i]);
      }
      return value;
    }
    const { '@': kind, v, m } = value;
    switch (kind) {
      case undefined:
        return unpackMembers(value);
      case 'live':
        return findHostObject(v) ?? keepHostObject(create(findLiveClass(m[0], m[1])), v);
      case 'undefined':
        return undefined;
      case 'number':
        return +v;
      case 'bigint':
        return BigInt(v);
      case 'date':
        return new RealDate(v ?? Number.NaN);
      case 'object':
        unpackMembers(m)['@'] = unpack(v);
        return m;
      case 'guest':
        return lent.get(v);
      case 'function':
        return findHostObject(v) ?? keepHostObject((...values) => askHost(v, '', values), v);
      case 'changeable':
        changeable.add(unpackMembers(m));
        changeableNow.push(m);
        return keepHostObject(m, v);
    }
  }

  function unpackMembers(object) {
    for (const name of keys(object)) {
      const value = object[name];
      if (typeof value === 'object' && value !== null) object[name] = unpack(value);
    }
    return object;
  }

  /** Runs a calculation once per row. The columns that it reads are fetched from the host, each once. */
  function calculateRows(calculate, count, fetchColumn, others) {
    const columns = create(null);
    let row = 0;
    const record = freeze({
      val(name) {
        columns[name] ??= fetchColumn(`${name}`);
        return columns[name][row];
      },
    });
    const results = [];
    for (; row < count; row++) {
      try {
        results[row] = others.length ? calculate(record, ...others) : calculate(record);
      } catch {
        results[row] = null;
      }
    }
    return results;
  }

  const operations = {
    call: (target, self, values) => target.apply(self, values),
    construct: (target, values) => construct(target, values),
    get: (target, name) => target[name],
    set(target, name, value) {
      target[name] = value;
    },
    has: (target, name) => name in target,
    delete: (target, name) => delete target[name],
    names: (target) => ownKeys(target).filter((name) => typeof name === 'string'),
    release(...numbers) {
      for (const number of numbers) lent.delete(number);
    },
    compile(names, body) {
      const takesThis = names[0] === 'this';
      // Only strict code sees a text or a number as `this` as it is.
      const calculate = takesThis
        ? new MakeFunction(...names.slice(1), `"use strict"; ${body}`)
        : new MakeFunction(...names, body);
      const compiled = takesThis ? (self, ...values) => calculate.apply(self, values) : calculate;
      if (MAY_LEAVE_GLOBALS.test(body)) untidy.add(compiled);
      return lend(compiled);
    },
    rows(number, ...values) {
      const calculate = lent.get(number);
      return untidy.has(calculate)
        ? runTidily(calculateRows, [calculate, ...values])
        : calculateRows(calculate, ...values);
    },
    module(text, scope) {
      const module = { exports: {} };
      for (const [name, value] of [
        ...Object.entries(scope),
        ['module', module],
        ['exports', module.exports],
      ]) {
        defineProperty(globals, name, { value, writable: true, configurable: true, enumerable: true });
      }
      runGlobally(text);
      // Both go out as objects that the host holds, never as copies.
      return [module.exports, globals].map((value) => {
        const isObject = (typeof value === 'object' && value !== null) || typeof value === 'function';
        return isObject ? { number: lend(value), isFunction: typeof value === 'function' } : { value };
      });
    },
  };

  function describeFailure(error) {
    if (error instanceof Error) {
      return {
        name: error.name,
        message: error.message,
        stack: error.stack,
        isOfHost: errorsOfHost.has(error),
      };
    }
    return { message: typeof error === 'object' ? '' : String(error), thrown: error };
  }

  // The rule for texts that the whole system relies on: without regard to case unless told otherwise.
  function matchPiece(takePiece) {
    return function (piece, caseSensitive) {
      const text = String(this);
      if (typeof piece !== 'string' || piece.length > text.length) return false;
      const found = takePiece(text, piece.length);
      return caseSensitive ? found === piece : found.toLowerCase() === piece.toLowerCase();
    };
  }
  const textTests = {
    startsWith: matchPiece((text, length) => text.slice(0, length)),
    endsWith: matchPiece((text, length) => text.slice(text.length - length)),
  };
  for (const name of keys(textTests)) {
    defineProperty(String.prototype, name, { value: textTests[name], writable: true, configurable: true });
  }

  /**
   * Nothing can stop the engine within a search for one text in another, and a long one in a longer one takes minutes.
   * This many characters against each other, at worst, are a second's work.
   */
  const LARGEST_SEARCH = 1e9;

  /** How an object searches in place of a text, as regular expressions do; the engine can stop those. */
  const ownWays = { split: Symbol.split, replace: Symbol.replace, replaceAll: Symbol.replace };

  for (const name of ['indexOf', 'lastIndexOf', 'includes', 'split', 'replace', 'replaceAll']) {
    const search = String.prototype[name];
    const ownWay = ownWays[name];
    const value = function (piece, other) {
      if (this == null || piece == null || (ownWay && piece[ownWay])) {
        return apply(search, this, [piece, other]);
      }
      const text = `${this}`;
      const wanted = `${piece}`;
      if (text.length * wanted.length > LARGEST_SEARCH) {
        throw new RangeError(`${name}: the texts are too long for a search`);
      }
      return apply(search, text, [wanted, other]);
    };
    defineProperty(String.prototype, name, { value, writable: true, configurable: true });
  }

  /**
   * The same holds for functions that go through a list by themselves. A list may claim any length: `{ length: 9e15 }`, or
   * `a[4e9] = 1`. This many places, and this many that are sorted, are a second's work.
   */
  const LONGEST_LIST = 1e7;
  const LONGEST_SORTED = 1e6;

  /**
   * The engine looks at the clock every ten thousand steps, however long they take. So whatever goes through a long text or list
   * makes as many as that is worth.
   */
  function stepThrough(length) {
    for (let place = 0; place < length; place += 1000);
  }

  /** What may give another length each time that it is asked. */
  const proxies = new WeakSet();
  const RealProxy = Proxy;
  const { revocable } = Proxy;
  globals.Proxy = new RealProxy(RealProxy, {
    construct(_target, [target, handler]) {
      const proxy = new RealProxy(target, handler);
      proxies.add(proxy);
      return proxy;
    },
  });
  RealProxy.revocable = (target, handler) => {
    const made = revocable(target, handler);
    proxies.add(made.proxy);
    return made;
  };

  /** The list, with a length that stays as it was measured. */
  function measured(list, name, longest) {
    if (list == null) return list;
    const { length } = list;
    if (length > longest) throw new RangeError(`${name}: the list is too long`);
    stepThrough(length);
    if (typeof list !== 'object' && typeof list !== 'function') return list;
    const own = getOwnPropertyDescriptor(list, 'length');
    if (own && 'value' in own && !proxies.has(list)) return list;
    return create(list, { length: { value: +length || 0, writable: true } });
  }

  /** Those that take no longer for a long list, or are written anew below. */
  const UNMEASURED = [
    'constructor',
    'at',
    'concat',
    'entries',
    'flat',
    'flatMap',
    'keys',
    'pop',
    'push',
    'toString',
  ];

  function measureLists(prototype, measure) {
    for (const name of ownKeys(prototype)) {
      const { value: run, ...rest } = getOwnPropertyDescriptor(prototype, name);
      if (typeof name !== 'string' || typeof run !== 'function' || UNMEASURED.includes(name)) continue;
      const longest = /sort/i.test(name) ? LONGEST_SORTED : LONGEST_LIST;
      const value = function (...values) {
        return apply(run, measure(this, name, longest), values);
      };
      defineProperty(prototype, name, { ...rest, value });
    }
  }

  /** Adds the members of a list, also of lists within it. The engine can stop this. */
  function addMembers(all, list, depth) {
    const { length } = list;
    for (let i = 0; i < length; i++) {
      if (!(i in list)) continue;
      const member = list[i];
      if (depth > 0 && isArray(member)) addMembers(all, member, depth - 1);
      else all[all.length] = member;
    }
    return all;
  }

  const listPrototype = Array.prototype;
  const { concat, map, some } = listPrototype;
  const ownLists = {
    concat(...others) {
      for (const list of [this, ...others]) {
        if (typeof list === 'object' && list !== null && (isArray(list) || list[Symbol.isConcatSpreadable])) {
          if (measured(list, 'concat', LONGEST_LIST) !== list)
            throw new TypeError('concat: this is no plain list');
        }
      }
      return apply(concat, this, others);
    },
    flat(depth = 1) {
      return addMembers([], this, depth);
    },
    flatMap(change, self) {
      return addMembers([], apply(map, measured(this, 'flatMap', LONGEST_LIST), [change, self]), 1);
    },
  };
  measureLists(listPrototype, measured);

  /** How the engine compares by itself, which it can't be stopped in. */
  function compareTexts(a, b) {
    const first = `${a}`;
    const second = `${b}`;
    stepThrough(first.length);
    if (first === second) return 0;
    return first < second ? -1 : 1;
  }

  const mayBeLong = (member) =>
    typeof member === 'string' ? member.length > 100 : typeof member === 'object' && member !== null;

  for (const name of ['sort', 'toSorted']) {
    const sort = listPrototype[name];
    ownLists[name] = function (compare) {
      const list = measured(this, name, LONGEST_SORTED);
      const isSlow = compare === undefined && list != null && apply(some, list, [mayBeLong]);
      return apply(sort, this, [isSlow ? compareTexts : compare]);
    };
  }

  for (const name of ['indexOf', 'lastIndexOf', 'includes']) {
    const search = listPrototype[name];
    ownLists[name] = function (...values) {
      const [wanted] = values;
      if (typeof wanted === 'string' && this?.length * wanted.length > LARGEST_SEARCH) {
        throw new RangeError(`${name}: the texts are too long for a search`);
      }
      return apply(search, this, values);
    };
  }

  for (const name of keys(ownLists)) {
    defineProperty(listPrototype, name, { value: ownLists[name], writable: true, configurable: true });
  }

  const typedPrototype = getPrototypeOf(Uint8Array.prototype);
  const { get: typedLength } = getOwnPropertyDescriptor(typedPrototype, 'length');
  measureLists(typedPrototype, (list, name, longest) => {
    if (apply(typedLength, list, []) > longest) throw new RangeError(`${name}: the list is too long`);
    return list;
  });

  const { raw } = String;
  String.raw = (pieces, ...values) => raw({ raw: measured(pieces.raw, 'raw', LONGEST_LIST) }, ...values);

  // Lists that hold each other several times are written as often. With a function in between this can be stopped.
  const keep = (_name, member) => member;
  JSON.stringify = (value, replace, space) => stringify(value, replace ?? keep, space);

  const { drop } = Iterator.prototype;
  Iterator.prototype.drop = function (count) {
    const places = +count;
    if (places > LONGEST_LIST) throw new RangeError('drop: the list is too long');
    return apply(drop, this, [places]);
  };

  /** Marks that follow each other are sorted one by one. */
  const LONG_MARKS = /\p{M}{10000}/u;
  const { normalize } = String.prototype;
  String.prototype.normalize = function (form) {
    if (this != null && LONG_MARKS.test(this)) throw new RangeError('normalize: the text is too long');
    return apply(normalize, this, [form]);
  };

  /** These take as long for a long text as for a short one. */
  const QUICK = ['at', 'charAt', 'charCodeAt', 'codePointAt', 'concat', 'constructor', 'toString', 'valueOf'];
  for (const name of ownKeys(String.prototype)) {
    const { value: run, ...rest } = getOwnPropertyDescriptor(String.prototype, name);
    if (typeof name !== 'string' || typeof run !== 'function' || QUICK.includes(name)) continue;
    const value = function (one, other) {
      // biome-ignore lint/suspicious/noRedundantUseStrict: this is no module, and each text would be made an object first
      'use strict';
      if (this?.length > 1000) stepThrough(this.length);
      const result = run.call(this, one, other);
      if (result?.length > 1000) stepThrough(result.length);
      return result;
    };
    defineProperty(String.prototype, name, { ...rest, value });
  }

  const RealSet = Set;
  globals.Set = new RealProxy(RealSet, {
    construct(target, [members], made) {
      const set = construct(target, [], made);
      if (members != null) for (const member of members) set.add(member);
      return set;
    },
  });
  RealSet.prototype.constructor = globals.Set;

  function freezeAll(value, seen) {
    if ((typeof value !== 'object' && typeof value !== 'function') || value === null || seen.has(value))
      return;
    seen.add(value);
    freezeAll(getPrototypeOf(value), seen);
    for (const name of ownKeys(value)) {
      const { value: member, get, set } = getOwnPropertyDescriptor(value, name);
      freezeAll(member, seen);
      freezeAll(get, seen);
      freezeAll(set, seen);
    }
    if (value !== globals) freeze(value);
  }

  /** Frozen members alone would keep scripts from giving their own objects a member of that name. */
  function allowOverriding(prototype) {
    for (const name of ownKeys(prototype)) {
      const { value, writable } = getOwnPropertyDescriptor(prototype, name);
      if (!writable) continue;
      defineProperty(prototype, name, {
        get: () => value,
        set(own) {
          if (this === prototype) return;
          defineProperty(this, name, { value: own, writable: true, enumerable: true, configurable: true });
        },
      });
    }
  }

  if (isShared) {
    for (const { prototype } of [
      Object,
      Error,
      EvalError,
      RangeError,
      ReferenceError,
      SyntaxError,
      TypeError,
    ]) {
      allowOverriding(prototype);
    }
    const seen = new Set();
    const unnamed = [function* () {}, async () => {}, async function* () {}, [].values(), ''.matchAll(/a/g)];
    for (const root of [globals, ...unnamed]) freezeAll(root, seen);
    for (const name of ownKeys(globals)) {
      const { value } = getOwnPropertyDescriptor(globals, name);
      defineProperty(globals, name, { value, writable: false, configurable: false });
    }
    globalCount = ownKeys(globals).length;
  }

  /**
   * Calls a lent function with a list of values, or, with number 0, does the operation that the list begins
   * with. The reply is the result; after "+" the result and the changed objects; after "!" a failure.
   */
  return function receive(number, text, isFresh) {
    if (isFresh) hostObjects.clear();
    const outerChangeable = changeableNow;
    changeableNow = [];
    try {
      const values = unpackText(text);
      const run = number ? lent.get(number) : operations[values.shift()];
      const result = untidy.has(run) ? runTidily(run, values) : run(...values);
      return changeableNow.length ? `+${packText([result, changeableNow])}` : packText(result);
    } catch (error) {
      return `!${packText(describeFailure(error))}`;
    } finally {
      changeableNow = outerChangeable;
    }
  };
});
