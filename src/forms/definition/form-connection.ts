import type {
  ErrorCallback,
  IConnection,
  RequestParameters,
  SuccessCallback,
} from '../../foundation/connection/types.ts';
import { Connections, fileConnection } from '../../foundation/registries/connections.ts';

/** The id under which a form's connection is registered: forms ask the device first, where it has data of its own. */
export function formConnectionId(id: string): string {
  return id === 'LOCAL' && !Connections[id] ? 'MX' : id;
}

export function formConnection(id: string): IConnection | undefined {
  return Connections[formConnectionId(id)];
}

/** Reads a file that belongs to a form. */
export function getFormFile(
  connectionId: string,
  params: RequestParameters,
  success: SuccessCallback,
  error: ErrorCallback,
): void {
  fileConnection(formConnectionId(connectionId))?.getFile(params, success, error);
}
