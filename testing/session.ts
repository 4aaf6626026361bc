import type { TestWorld } from '../dev/service/test-world.ts';
import { Connection } from '../src/foundation/connection/remote-connection.ts';
import { Connections } from '../src/foundation/registries/connections.ts';

/** For tests: the connection "MX", with a session of its own in a world of the data service. */
export async function openSession(world: TestWorld): Promise<Connection> {
  const connection = new Connection(world.address('InitSession.aspx').split('?')[0], null, { ID: 'MX' });
  const key = (await world.ask('admin/getsik.aspx')).Response.Success.message;
  await new Promise<void>((resolve, reject) => connection.init(key, resolve, undefined, reject));
  Connections.MX = connection;
  return connection;
}

/** For tests: the version of the data in which the connection "MX" writes its edits. */
export function openVersion(): Promise<void> {
  const client = Connections.MX.getTransactionClient()!;
  return new Promise((resolve, reject) => client.createVersion('Edits', '', () => resolve(), reject));
}
