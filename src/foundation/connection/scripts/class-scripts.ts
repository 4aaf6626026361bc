/**
 * Scripts of the data service that define classes, or objects with operations, under dotted names. They run in the
 * script host; what they define is published, and works there whenever it is called.
 */
import { loadModule, loadScriptHost } from '../../../platform/scripts/script-host.ts';
import { createNamespace, publish, Qel, resolveName } from '../../names/names.ts';

/** Steps below `Qel` that a script finds there. The published namespaces lie no deeper. */
const NAMESPACE_DEPTH = 4;

function isNamespace(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype;
}

/** The published namespaces without anything in them: the places in which a script may define its classes. */
function emptyNamespaces(root: Record<string, unknown>, depth = NAMESPACE_DEPTH): Record<string, unknown> {
  const namespaces = Object.entries(root).filter(([, member]) => depth > 0 && isNamespace(member));
  return Object.fromEntries(
    namespaces.map(([name, member]) => [name, emptyNamespaces(member as any, depth - 1)]),
  );
}

/** Publishes what is new. A script replaces nothing that is there already, neither ours nor another script's. */
function adopt(dottedName: string, value: any): void {
  if (dottedName.endsWith('.__proto__')) return;
  const known = resolveName(dottedName);
  if (known === undefined) publish(dottedName, value);
  else if (isNamespace(known) && typeof value === 'object' && value !== null) {
    for (const name of Object.keys(value)) adopt(`${dottedName}.${name}`, value[name]);
  }
}

/**
 * Runs the script, after which its classes are found under their dotted names. `className` is the name that the
 * caller will look up; the namespaces above it are there for the script even when they are new. Gives the script's
 * own global object, for callers who need what this very run has defined.
 */
export async function loadClasses(text: string, scriptName: string, className?: string): Promise<any> {
  await loadScriptHost();
  const place = className?.startsWith('Qel.') ? className.slice(0, className.lastIndexOf('.')) : 'Qel';
  createNamespace(place);
  const script = loadModule(text, scriptName, { Qel: emptyNamespaces(Qel) });
  const defined = script.globals.Qel;
  for (const name of Object.keys(defined ?? {})) adopt(`Qel.${name}`, defined[name]);
  return script.globals;
}
