import { createNamespace, followPath, Qel, resolveName } from '../names/names.ts';
import { registeredConnections } from '../registries/connections.ts';

/** A text of digits that no other call gives: the time in milliseconds, a random number and a running counter. */
export function getGuid(): string {
  const count = Qel.Util._guidCount ?? 1;
  Qel.Util._guidCount = count + 1;
  return `${Date.now()}${Math.floor(Math.random() * 2_000_000_000)}${count}`;
}

/**
 * The value at the end of a dotted path; nothing when it breaks off. Without a root, only what is published can be
 * reached; with one, only own members.
 */
export function getPackage(packageName: string, root?: unknown): any {
  if (typeof packageName !== 'string') return undefined;
  return root == null ? resolveName(packageName) : followPath(root, packageName);
}

/** Makes an empty object for every step of the path that is missing. */
export function createPackage(packageName: string, root?: Record<string, any>): void {
  createNamespace(packageName, root);
}

/** The class with that dotted name; nothing when the name leads nowhere or to something that makes no objects. */
export function getClass(className: string): (new (...values: any[]) => any) | undefined {
  const found = getPackage(className);
  return typeof found === 'function' && found.prototype ? found : undefined;
}

/** Whether the object is an instance of the class with that dotted name. */
export function isInstanceOf(instance: unknown, className: string): boolean {
  const NamedClass = getClass(className);
  return NamedClass !== undefined && instance instanceof NamedClass;
}

export function isInstanceOfAny(instance: unknown, classNames: string[] | null | undefined): boolean {
  return classNames?.some((className) => isInstanceOf(instance, className)) ?? false;
}

/** The id under which this very connection is registered; null when it is not. */
export function getConnectionId(connection: unknown): string | null {
  if (!connection) return null;
  return registeredConnections().find(([, registered]) => registered === connection)?.[0] ?? null;
}

/** The temporary folder, such as `Acct_T12`, of the first of the resource names (joined by ",") that has one. */
export function getTemporaryPath(resourceName: unknown): string {
  if (typeof resourceName !== 'string') return '';
  const folders = resourceName.split(',').map((name) => name.split('/', 1)[0]);
  return folders.find((folder) => /_t\d{1,3}/i.test(folder)) ?? '';
}
