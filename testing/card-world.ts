import { openWorld, type TestWorld } from '../dev/service/test-world.ts';
import { SurfaceTransformerV2 } from '../src/cards/transformer/record-transformer.ts';
import { responseCache } from '../src/foundation/connection/response-cache.ts';
import type { ObjectRegistry } from '../src/foundation/registries/application-objects.ts';
import { Resources } from '../src/foundation/registries/resources.ts';
import { FieldTypes } from '../src/records/answers/field-types.ts';
import { Record } from '../src/records/record.ts';
import {
  buildApplicationContext,
  publishApplication,
  setupApplicationPaths,
} from '../src/state/application-context.ts';
import { openSession } from './session.ts';

export const PARCELS = 'Wrenford.Public.Property/Parcels';

const LOCATIONS = ['USER', 'PRODUCTION'].map(
  (folder) => `$(${folder})/Transformers/$(LAYER_NAME)_$(SURFACE_NAME).xml`,
);

export interface CardWorld extends TestWorld {
  registry: ObjectRegistry;
  /** A parcel as a tap finds it: no more than its key, its bucket and its number. */
  tappedParcel(apn: string): Promise<Record>;
  /** Puts a file on the service, in place of the one that is there. */
  putFile(path: string, text: string): Promise<void>;
}

/** For tests: the sample county with a session, and the app set up to draw its records as cards. */
export async function openCardWorld(): Promise<CardWorld> {
  for (const name of Object.keys(Resources)) delete Resources[name];
  responseCache.clearAll();
  const world = await openWorld();
  const connection = await openSession(world);
  const registry = publishApplication(buildApplicationContext(connection), '');
  setupApplicationPaths(registry);
  SurfaceTransformerV2.init(registry, LOCATIONS, [], (globalThis as any).Qel.CommandContext);

  return Object.assign(world, {
    registry,
    async tappedParcel(apn: string) {
      const query = { datasource: PARCELS, fields: '_QEL_ID,_CFTID', query: `APN = '${apn}'` };
      const answer = await world.ask('GetQuery.aspx', query);
      const record = new Record('_QEL_ID', PARCELS);
      const { _QEL_ID, _CFTID } = answer.Response.Results.Data.Row;
      record.val('_QEL_ID', _QEL_ID, FieldTypes.String);
      record.val('_CFTID', _CFTID, FieldTypes.String);
      record.val('APN', apn, FieldTypes.String);
      return record;
    },
    async putFile(path: string, text: string) {
      await world.ask('PutFile.aspx', { file: path, data: text });
    },
  });
}
