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

/** Reads a file that belongs to a form. What the device hasn't kept is read from the data service. */
export function getFormFile(
  connectionId: string,
  params: RequestParameters,
  success: SuccessCallback,
  error: ErrorCallback,
): void {
  const connection = formConnection(connectionId);
  const remote = connectionId === 'LOCAL' && Connections.MX !== connection ? Connections.MX : undefined;
  const askRemote: ErrorCallback = (failure) =>
    remote ? remote.getFile({ ...params }, success, error) : error(failure);
  connection?.getFile({ ...params }, success, askRemote);
}
