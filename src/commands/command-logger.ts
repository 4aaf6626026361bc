import type { IConnection, RequestParameters } from '../foundation/connection/types.ts';
import { ApplicationObjectNames, type ObjectRegistry } from '../foundation/registries/application-objects.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { error } from '../foundation/util/log.ts';
import type { CommandNotice } from './command-event.ts';

/** Tells the data service which commands the user runs. A message that does not get through is not sent again. */
export class CommandLogger {
  private readonly connection: IConnection | undefined;
  private readonly always: RequestParameters = {};

  constructor(trackerName: string, applicationObjects: ObjectRegistry) {
    if (!trackerName) {
      error('Must provide command logger a name');
      return;
    }
    const { CONNECTION_ID, KNOWN_FOLDER_LOCATIONS } = ApplicationObjectNames;
    this.connection = Connections[applicationObjects.getObjectByName(CONNECTION_ID)];
    const [accountId, uid] = (this.connection?.userId ?? '').split('_');
    const app = applicationObjects.getObjectByName(KNOWN_FOLDER_LOCATIONS)?.APP;
    this.always = { output: 'JSON', accountId, uid, app };
  }

  /** Takes what the event of the registry announces, or the id of a command alone. */
  sendHit(notice: CommandNotice | string): void {
    const { command, params } = typeof notice === 'string' ? { command: { id: notice } } : notice;
    const hit = { ...this.always, id: command?.id, ...(params !== undefined && { params }) };
    this.connection?.getJson('cmd.aspx', hit);
  }
}
