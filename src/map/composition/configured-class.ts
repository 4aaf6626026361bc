import { resolveName } from '../../foundation/names/names.ts';

/** The published class of that name, when it is the given one or derives from it. */
export function subclassNamed<Base extends new (...args: any[]) => any>(
  className: string | null | undefined,
  base: Base,
): Base | undefined {
  const found = className ? resolveName(className) : undefined;
  return found === base || found?.prototype instanceof base ? found : undefined;
}
