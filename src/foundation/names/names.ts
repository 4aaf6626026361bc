/**
 * The published name tree. Configuration files create objects by dotted names such as
 * `Qel.Layer.Resource`, so these names are part of the vocabulary that files on the data service rely on.
 *
 * Modules import each other as usual; they publish here what must also be found by name.
 */

import type { Configured, NameTree, PublishedNames } from './known-names.ts';

type Namespace = Record<string, any>;

/** The page (or the worker) itself: the published globals and `Qel` hang on it. */
const globalRoot = globalThis as unknown as Namespace;

const publishedGlobals = new Set<string>(['Qel']);

const NAMESPACES = [
  'Qel',
  'Qel.Core',
  'Qel.Core.QueryModel',
  'Qel.Core.WktTools',
  'Qel.Core.Collections',
  'Qel.Core.Geometry',
  'Qel.Core.Transaction',
  'Qel.UI',
  'Qel.Core.Layers',
  'Qel.Core.Layers.MapLayers',
  'Qel.Layers',
  'Qel.Layer',
  'Qel.Drawing',
  'Qel.Core.Drawing',
  'Qel.Env',
  'Qel.Conn',
  'Qel.Util',
  'Qel.Abstraction',
  'Qel.Legacy',
  'Qel.Identify',
  'Qel.Map',
  'Qel.Cookbook',
  'Qel.Cookbook.Commands',
  'Qel.Toolkit',
  'Qel.Toolkit.UI',
  'Qel.Toolkit.Query',
];

function isObjectLike(value: unknown): value is Namespace {
  return (typeof value === 'object' && value !== null) || typeof value === 'function';
}

/** Gives the namespace of that dotted name, and makes each missing step of it. What exists is kept. */
export function namespace(dottedName: string, root = globalRoot): Namespace {
  let current = root;
  for (const step of dottedName.split('.')) {
    if (!Object.hasOwn(current, step) || current[step] == null) current[step] = {};
    current = current[step];
    if (!isObjectLike(current)) break;
  }
  return current;
}

for (const name of NAMESPACES) namespace(name);

/** The root of all published names. It has the members that `known-names.ts` tells; others are found by `resolveName`. */
export const Qel: NameTree<'Qel'> = globalRoot.Qel;

/**
 * Makes an empty object for every missing step of a dotted name, below the given root or among the published
 * globals. What the page itself brought along can't be reached or changed by it.
 */
export function createNamespace(dottedName: string, root?: Namespace): void {
  const steps = dottedName.split('.');
  if (steps.includes('__proto__')) return;
  if (!root && !publishedGlobals.has(steps[0])) {
    if (steps[0] in globalRoot) return;
    publishedGlobals.add(steps[0]);
  }
  namespace(dottedName, root);
}

/** Publishes a value under a dotted name that begins with `Qel.`; a later definition replaces an earlier one. */
export function publish(dottedName: string, value: unknown): void {
  const end = dottedName.lastIndexOf('.');
  if (!dottedName.startsWith('Qel.')) throw new Error(`publish: "${dottedName}" does not begin with "Qel."`);
  namespace(dottedName.slice(0, end))[dottedName.slice(end + 1)] = value;
}

/** Publishes several members of one namespace: `publishAll('Qel.Util', { clone, getGuid })`. */
export function publishAll(namespaceName: string, members: Record<string, unknown>): void {
  for (const [name, value] of Object.entries(members)) publish(`${namespaceName}.${name}`, value);
}

/** Puts a value on the page's global object, where configuration-driven code may find it by name. */
export function publishGlobal(name: string, value: unknown): void {
  publishedGlobals.add(name);
  globalRoot[name] = value;
}

/**
 * Follows a dotted name over own members only, so that no text can reach what every object inherits
 * (`constructor` and its like). Gives undefined when a step is missing.
 */
export function followPath(root: unknown, dottedPath: string): any {
  let current: any = root;
  for (const step of dottedPath.split('.')) {
    if (!isObjectLike(current) || !Object.hasOwn(current, step)) return undefined;
    current = current[step];
  }
  return current;
}

/**
 * The one way from a configured name to a value: own members below `Qel` and the published globals.
 * No file can reach `Function`, `Worker` or anything else of the page through it.
 */
export function resolveName<Name extends keyof PublishedNames>(dottedName: Name): PublishedNames[Name];
export function resolveName<Name extends string>(dottedName: Name & Configured<Name>): any;
export function resolveName(dottedName: string): any {
  const first = dottedName.split('.', 1)[0];
  return publishedGlobals.has(first) ? followPath(globalRoot, dottedName) : undefined;
}

/** The class, or any other function, published under a dotted name; null when there is none. */
export function getClassFromString(classString: string | readonly string[]): any {
  const name = typeof classString === 'string' ? classString : (classString ?? []).join('.');
  const found = name ? resolveName(name) : null;
  return typeof found === 'function' ? found : null;
}
