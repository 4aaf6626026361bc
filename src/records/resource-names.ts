import type { IConnection } from '../foundation/connection/types.ts';

/**
 * Puts the connection's account and login into a resource name, each where it first occurs:
 * `$(ACCOUNT_NAME).$(LOGIN_NAME)/Notes`. While the session hasn't started, the name stays as it is.
 */
export function withSessionNames(
  resourceName: string,
  connection: Partial<IConnection> | null | undefined,
): string {
  return String(resourceName)
    .replace('$(ACCOUNT_NAME)', (alias) => connection?.account ?? alias)
    .replace('$(LOGIN_NAME)', (alias) => connection?.login ?? alias);
}

/** The form in which the data service writes a name: folders joined by ".", then "/" and the layer. */
export function standardResourceName(resourceName: string): string {
  const steps = resourceName.replaceAll('/', '.');
  const end = steps.lastIndexOf('.');
  return end < 0 ? steps : `${steps.slice(0, end)}/${steps.slice(end + 1)}`;
}

/** The layer's own name, without its folder. */
export function layerNameOf(resourceName: string): string {
  return resourceName.slice(resourceName.lastIndexOf('/') + 1);
}
