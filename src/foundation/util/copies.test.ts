/*
 * Checks deep copying, the copying of parameters onto an object and deep comparison. The copying
 * tests look at equal content and at separate identity, because `toEqual` alone would also pass if
 * the original itself came back. The tests share no state, but need a page, since one copied
 * member is `document.body`.
 */
import { expect, test } from 'vitest';
import { getGuid } from './basics.ts';
import { _populateFromJson, clone, objectsAreEqual } from './copies.ts';

test('a copy shares nothing with its original', () => {
  const original = {
    day: new Date(5),
    rows: [{ a: 1 }, { a: null }],
    table: new Map([['k', { b: 2 }]]),
    numbers: new Float64Array([1, 2]),
    run: getGuid,
    element: document.body,
  };
  const copy = clone(original);
  expect(copy).toEqual(original);
  expect(copy.day).not.toBe(original.day);
  expect(copy.rows[0]).not.toBe(original.rows[0]);
  expect(copy.table.get('k')).not.toBe(original.table.get('k'));
  expect(copy.numbers).not.toBe(original.numbers);
  // An element has no plain counterpart: `emptyCopyOf` gives nothing for it, so `copyOf` hands
  // back the element itself.
  expect(copy.element).toBe(document.body);
});

test('the copy of a table that inherits nothing inherits nothing', () => {
  // The prototype here is an object that inherits nothing. Copying into `{}` instead would bring
  // in `constructor`.
  const copy = clone(Object.assign(Object.create(Object.create(null)), { toString: 'a name' }));
  expect([copy.toString, copy.constructor]).toEqual(['a name', undefined]);
});

test("an object's own copy operation is preferred", () => {
  expect(clone([{ clone: () => 'cloned' }, { getClone: () => 'got' }])).toEqual(['cloned', 'got']);
});

test('the copy of an instance answers its operations, also as the copy of a copy', () => {
  class Validator {
    limits = { max: 5 };
    accepts(value: number) {
      return value <= this.limits.max;
    }
  }
  class Percentage extends Validator {
    get unit() {
      return `% of ${this.limits.max}`;
    }
    override accepts(value: number) {
      return value >= 0 && super.accepts(value);
    }
  }
  const original = new Percentage();
  // The second copy meets the operations object as prototype. It is registered as its own
  // operations, so no further one is built.
  const copy = clone(clone(original));
  copy.limits.max = 9;
  // `super.accepts` still works because a method stays bound to the class it was written in, and
  // the getter is carried over as a getter, so it reads the copy's limit of 9.
  expect([copy.accepts(7), copy.accepts(-1), copy.unit]).toEqual([true, false, '% of 9']);
  expect(original.limits.max).toBe(5);
  expect(copy).not.toBeInstanceOf(Validator);
  // Operations sit behind the copy and stay non-enumerable, so the `for...in` of the second copy
  // doesn't turn them into members.
  expect(Object.keys(copy)).toEqual(['limits']);
});

test('a copy takes excluded members from the fallback object', () => {
  // Both side tables are walked in step with the value: `b.c` is marked and becomes 'C', while the
  // unmarked `b.d` stays 3.
  const copy = clone({ a: 1, b: { c: 2, d: 3 } }, { a: true, b: { c: true } }, { a: 'A', b: { c: 'C' } });
  expect(copy).toEqual({ a: 'A', b: { c: 'C', d: 3 } });
});

test('an object that holds itself is copied, and no text can replace a prototype', () => {
  const loop: any = { name: 'loop' };
  loop.self = loop;
  const copy = clone(loop);
  expect(copy.self).toBe(copy);
  expect(copy).not.toBe(loop);
  // `JSON.parse` makes `__proto__` an ordinary own member, which an object literal would not.
  // Assigning it to the copy would set the copy's prototype.
  const hostile = clone(JSON.parse('{"__proto__": {"isAdmin": true}, "a": 1}'));
  expect(hostile.isAdmin).toBeUndefined();
});

test('parameters are copied onto an object, but neither functions nor private or common names', () => {
  const target: any = { load: () => 'mine', title: 'old' };
  // Each skipped member meets another rule: `load` is a function on the target, `run` is one in
  // the parameters, `_secret` is private, and `toString` belongs to every ordinary object.
  _populateFromJson(target, { title: 'new', load: 'x', run: () => 1, _secret: 1, toString: 'y' });
  expect(Object.keys(target)).toEqual(['load', 'title']);
  expect([target.title, target.load()]).toEqual(['new', 'mine']);
  _populateFromJson(target, null);
});

// Null equals undefined as a value, yet a member holding null differs from a missing one, because
// the names are compared too.
test.each([
  [{ a: 1, b: [1, 2] }, { a: 1, b: [1, 2] }, true],
  [{ a: 1 }, { a: 1, b: null }, false],
  [null, undefined, true],
  [1, '1', false],
  [0, null, false],
  [new Date(1), new Date(2), false],
  [() => 1, () => 2, true],
  [() => 1, {}, false],
])('%o and %o are equal: %s', (one, other, equal) => {
  expect(objectsAreEqual(one, other)).toBe(equal);
});
