/** One object of the page that a script may use through the named methods only. */
class LiveObject {
  constructor(
    readonly target: object,
    readonly methods: readonly string[],
  ) {}
}

class ChangeableObject {
  constructor(readonly target: object) {}
}

const liveTypes = new Map<object, readonly string[]>();

/**
 * Lets scripts use the objects of a class, and of the classes below it, through the named methods. Such
 * objects then cross by themselves wherever they stand: as an input, within plain data, or as the result of
 * an allowed method. A script calls the methods on the real object, at once.
 */
export function allowLive(type: abstract new (...values: any[]) => object, methods: readonly string[]): void {
  liveTypes.set(type.prototype, methods);
}

/** Hands one object to a script with a list of methods of its own: `live(record, ['val', 'getKey'])`. */
export function live(target: object, methods: readonly string[]): unknown {
  return new LiveObject(target, methods);
}

/**
 * Hands a plain object to a script and takes the script's changes back into it: when the call ends, and
 * whenever the script hands the object to a callback.
 */
export function changeable(target: object): unknown {
  return new ChangeableObject(target);
}

const NO_METHODS: readonly string[] = [];

/**
 * Tells how an object crosses. Plain data is copied; any other object is live: without allowed methods a
 * script can only hold it, hand it back and read its text form.
 */
export function waysOfCrossing(value: object): {
  target: object;
  way: 'copy' | 'live' | 'changeable';
  methods: readonly string[];
} {
  if (value instanceof LiveObject) return { target: value.target, way: 'live', methods: value.methods };
  if (value instanceof ChangeableObject)
    return { target: value.target, way: 'changeable', methods: NO_METHODS };
  let prototype = Object.getPrototypeOf(value);
  // The second test also knows plain objects that come from another page, such as a frame.
  if (prototype === null || prototype === Object.prototype || Object.getPrototypeOf(prototype) === null) {
    return { target: value, way: 'copy', methods: NO_METHODS };
  }
  for (; prototype; prototype = Object.getPrototypeOf(prototype)) {
    const methods = liveTypes.get(prototype);
    if (methods) return { target: value, way: 'live', methods };
  }
  return { target: value, way: 'live', methods: NO_METHODS };
}
