import type {
  ErrorCallback,
  IConnection,
  RequestParameters,
  SuccessCallback,
} from '../../foundation/connection/types.ts';
import { Connections } from '../../foundation/registries/connections.ts';

/** The id under which a form's connection is registered: forms ask the device first, where it has data of its own. */
export function formConnectionId(id: string): string {
  return id === 'LOCAL' && !Connections[id] ? 'MX' : id;
}

export function formConnection(id: string): IConnection | undefined {
  return Connections[formConnectionId(id)];
}

/** Reads a file that belongs to a form. What the device hasn't kept it asks of the data service by itself. */
export function getFormFile(
  connectionId: string,
  params: RequestParameters,
  success: SuccessCallback,
  error: ErrorCallback,
): void {
  formConnection(connectionId)?.getFile(params, success, error);
}
