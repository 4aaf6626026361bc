import type { ErrorCallback, IRemoteConnection, SuccessCallback } from '../../foundation/connection/types.ts';
import { ApplicationObjectNames, registryOf } from '../../foundation/registries/application-objects.ts';
import { remoteConnectionWithId } from '../../foundation/registries/connections.ts';
import { getBounds } from '../../map/facade/view.ts';

const PORT = 3001;
const LEAST_LENGTH = 4;
const SIDES = ['xMin', 'xMax', 'yMin', 'yMax'] as const;

interface ServiceOptions {
  /** The service's host; the device itself without one. */
  host?: string;
  /** Sends the request, and gives its account, login and session. */
  resourceName?: IRemoteConnection;
  onSuccess?: SuccessCallback;
  onError?: ErrorCallback;
}

/** Asks an address-suggestion service that runs beside the data service, and hands on its answers as they are. */
export class ProximityAutocomplete {
  onSuccess: SuccessCallback | undefined;
  onError: ErrorCallback | undefined;
  private readonly host: string;
  private readonly connection: IRemoteConnection;

  /** With `bbox`, addresses in the map's view are asked for. */
  constructor(
    private readonly mapName: string,
    private readonly bbox?: boolean,
    {
      host = 'localhost',
      resourceName = remoteConnectionWithId('MX'),
      onSuccess,
      onError,
    }: ServiceOptions = {},
  ) {
    this.host = host;
    this.connection = resourceName;
    this.onSuccess = onSuccess;
    this.onError = onError;
  }

  getSource(text: string): void {
    if (text.length < LEAST_LENGTH && !text.endsWith(' ')) return;
    const { account, login, _candy } = this.connection;
    const query = [`addr=${encodeURIComponent(text)}`];
    const map = registryOf(this.mapName)?.getObjectByName(ApplicationObjectNames.MAP);
    if (this.bbox === true && map) {
      const view = getBounds(map);
      for (const side of SIDES) if (view[side]) query.push(`${side.toLowerCase()}=${view[side]}`);
    }
    query.push(`MX_CANDY=${encodeURIComponent(_candy ?? '')}`);
    const folder = encodeURIComponent(`${account}.${login}`);
    this.connection.getJson(
      `http://${this.host}:${PORT}/addressAutocomplete/${folder}/ADDR_AUTOCOMPLETE?${query.join('&')}`,
      {},
      (answer) => this.onSuccess?.(answer),
      (failure) => this.onError?.(failure),
    );
  }
}
