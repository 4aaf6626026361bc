type Members = Record<string, any>;

/** An object that a field holds as itself or as a JSON text; null for anything else. */
export function asObject(value: unknown): Members | null {
  let read = value;
  if (typeof value === 'string') {
    try {
      read = JSON.parse(value);
    } catch {
      return null;
    }
  }
  return typeof read === 'object' && read !== null ? read : null;
}

/** A copy of the object in which the member at the path is another; what is missing on the way is made. */
export function withMember(object: unknown, [name, ...rest]: string[], value: unknown): Members {
  const members = asObject(object) ?? {};
  const own = Object.hasOwn(members, name) ? members[name] : undefined;
  return { ...members, [name]: rest.length > 0 ? withMember(own, rest, value) : value };
}
