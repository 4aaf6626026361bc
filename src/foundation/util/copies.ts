/** For each prototype, the operations that a plain copy of its objects needs; see `operationsOf`. */
const operationsByPrototype = new WeakMap<object, object>();

/**
 * The operations of a class as an ordinary object, to stand behind plain copies of its instances: a copy goes on
 * answering them, but is no longer an instance of the class.
 */
function operationsOf(prototype: object): object {
  let operations = operationsByPrototype.get(prototype);
  if (operations) return operations;
  operations = {};
  for (let level = prototype; level && level !== Object.prototype; level = Object.getPrototypeOf(level)) {
    for (const name of Reflect.ownKeys(level)) {
      if (Object.hasOwn(operations, name)) continue;
      Object.defineProperty(operations, name, Object.getOwnPropertyDescriptor(level, name)!);
    }
  }
  operationsByPrototype.set(prototype, operations);
  operationsByPrototype.set(operations, operations);
  return operations;
}

/** An empty object to copy members into; nothing for what belongs to the page, such as elements, and is shared. */
function emptyCopyOf(value: any): any {
  if (Array.isArray(value)) return new Array(value.length);
  const prototype = Object.getPrototypeOf(value);
  if (prototype === Object.prototype) return {};
  // Tables keyed by outside text inherit nothing, or nothing but an empty object.
  if (prototype === null || Object.getPrototypeOf(prototype) === null) return Object.create(prototype);
  if (Object.prototype.toString.call(value) !== '[object Object]') return undefined;
  return Object.create(operationsOf(prototype));
}

type Members = Record<string, any> | null | undefined;

/**
 * A deep copy. An object's own `clone` or `getClone` operation is preferred; other objects become plain ones that
 * still answer their operations. `exclude` marks members with true that are copied from `original` instead.
 */
export function clone<Value>(value: Value, exclude?: Members, original?: Members): Value {
  return copyOf(value, exclude, original, new Map());
}

/** `open` holds the objects that are being copied, so that one which holds itself comes out the same way. */
function copyOf(value: any, exclude: Members, original: Members, open: Map<object, object>): any {
  if (typeof value !== 'object' || value === null) return value;
  if (typeof value.clone === 'function') return value.clone();
  if (typeof value.getClone === 'function') return value.getClone();
  if (value instanceof Date) return Object.assign(new Date(value), value);
  if (open.has(value)) return open.get(value);
  if (value instanceof Map || value instanceof Set) return copyOfCollection(value, open);
  if (ArrayBuffer.isView(value)) return structuredClone(value);

  const copy = emptyCopyOf(value);
  if (!copy) return value;
  open.set(value, copy);
  for (const name in value) {
    if (name === '__proto__') continue;
    copy[name] =
      exclude?.[name] === true
        ? copyOf(original?.[name], undefined, undefined, open)
        : copyOf(value[name], exclude?.[name], original?.[name], open);
  }
  open.delete(value);
  return copy;
}

function copyOfCollection(value: Map<any, any> | Set<any>, open: Map<object, object>): any {
  const copy: any = value instanceof Map ? new Map() : new Set();
  open.set(value, copy);
  const copyMember = (member: any) => copyOf(member, undefined, undefined, open);
  if (value instanceof Map) for (const [key, member] of value) copy.set(key, copyMember(member));
  else for (const member of value) copy.add(copyMember(member));
  open.delete(value);
  return copy;
}

/** Copies parameters onto an object: no functions, no private names, and none that every object carries. */
export function _populateFromJson(target: any, json: Members): void {
  for (const name in json) {
    if (name.startsWith('_') || name in Object.prototype) continue;
    if (typeof json[name] === 'function' || typeof target[name] === 'function') continue;
    target[name] = json[name];
  }
}

/** Deep equality. Functions are all equal; a number never equals a text. */
export function objectsAreEqual(one: any, other: any): boolean {
  if (one == null || other == null) return one == null && other == null;
  if (typeof one === 'function' || typeof other === 'function') return typeof one === typeof other;
  if (typeof one !== 'object' || typeof other !== 'object') return one === other;
  if (one instanceof Date && other instanceof Date) return one.getTime() === other.getTime();
  return (
    Object.keys(one).every((name) => objectsAreEqual(one[name], other[name])) &&
    Object.keys(other).every((name) => Object.hasOwn(one, name))
  );
}
