/*
 * Runs three set-up steps of the start against one small data service: the reading of the
 * configuration, the transactions and the sync engine. Each test gets a new registry and
 * connection, while Connections, the store and LocalCache are shared by the modules, so what is
 * put there has to be taken away or set again. The steps answer through callbacks, which the tests
 * turn into promises or count with mocks.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { TransactionClient } from '../../edits/transaction-client.ts';
import { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import { getXmlDom } from '../../foundation/util/xml.ts';
import { IMapLayer } from '../../map/object/map-layer.ts';
import { LocalCache, type SyncResult } from '../../offline/replication/local-cache.ts';
import { setConfig } from '../../state/branches/config.ts';
import { setupQelStore } from '../store-tree.ts';
import { getConfig } from './configuration.ts';
import { setupTransactions } from './connections.ts';
import { setupSyncEngine } from './device-data.ts';

/** Files of a data service that has nothing else. */
let files: Record<string, unknown>;
let registry: ObjectRegistry;
let connection: any;

beforeEach(() => {
  // The connection looks into this variable at the time of each call, so a test can put another
  // object here between two reads.
  files = {};
  connection = {
    account: 'Acct',
    login: 'ida',
    getBaseUrl: () => '',
    // The content is handed over as it stands, text or object, and a name that is not among the
    // files ends in the error callback.
    getFile: ({ FILE }: any, success: any, error: any) => (FILE in files ? success(files[FILE]) : error()),
    getJson: vi.fn((_address: string, success: any) => success({ Response: { versionId: '5' } })),
  };
  Connections.MX = connection;
  registry = new ObjectRegistry();
  registry.addObject('connectionID', 'MX');
  registry.addObject('localConnectionId', 'LOCAL');
  registry.addObject('appDB', 'FieldPorter_7');
  registry.addObject('KNOWNFOLDERLOCATIONS', { USER: 'Acct.ida' });
  setupQelStore();
});
afterEach(() => {
  // Connections outlives the test. LOCAL is set by just one of them, and deleting a key that is
  // not there does no harm.
  delete Connections.MX;
  delete Connections.LOCAL;
  vi.restoreAllMocks();
});

test('the app configuration is the first readable file that the map composition names, else the usual one', async () => {
  // The promise settles with whichever callback comes first, so the answer tells which way the
  // read ended.
  const read = () =>
    new Promise((resolve) =>
      getConfig(
        registry,
        () => resolve('read'),
        () => resolve('none'),
      ),
    );
  expect(await read()).toBe('none');
  // The registry has no appSettings yet, so the second file is not named anywhere and the
  // account's file wins. One is JSON text and the other an object, and both have to be understood.
  files = { 'Acct.PUBLIC.Vantu.Config': '{"from": "account"}', 'Acct.ida.Second': { from: 'settings' } };
  expect(await read()).toBe('read');
  expect(StoreManager.get('QEL.OVV.VantuConfig')).toEqual({
    from: 'account',
    login: 'ida',
    ConnectionId: 'MX',
  });

  // With USER as "Acct.ida" the entries become "Acct.ida.First", which is not among the files, and
  // "Acct.ida.Second", which is. The spaces around the second have to be trimmed for it to be
  // found.
  const settings = `<AppSettings><AppConfigs><AppConfig>$(USER).First</AppConfig>
    <AppConfig> $(USER).Second </AppConfig></AppConfigs></AppSettings>`;
  registry.addObject('appSettings', getXmlDom(settings).documentElement);
  // That this connection is there turns ConnectionId from MX to LOCAL. It has no getFile, so the
  // files still come from the other one.
  Connections.LOCAL = {} as any;
  expect(await read()).toBe('read');
  expect(StoreManager.get('QEL.OVV.VantuConfig')).toMatchObject({ from: 'settings', ConnectionId: 'LOCAL' });
});

test('edits go into a new version, and layers that show what was edited are drawn again, once each', () => {
  const client = new TransactionClient(connection);
  connection.getTransactionClient = () => client;
  const layerOf = (...names: string[]) => {
    const layer = new IMapLayer();
    layer._resourceReferences = names.map((name) => ({ getResourceName: () => name }) as any);
    layer.draw = vi.fn();
    return layer;
  };
  // The first layer shows two resources, and the second writes the edited one in other letters.
  // Both must match "ACCT/PARCELS" below, and the streets must not.
  const layers = [layerOf('Acct/Parcels', 'Acct/Owners'), layerOf('acct/parcels'), layerOf('Acct/Streets')];
  registry.addObject('map', { qelLayers: layers } as any);
  const [success, error] = [vi.fn(), vi.fn()];

  setupTransactions(registry, success, error);
  expect([success.mock.calls.length, error.mock.calls.length]).toEqual([0, 1]);
  // Both set-ups get the same client. The callbacks for this event are cleared in between, so that
  // the draw counts at the end belong to the second set-up.
  client.removeCallback('transactionComplete');
  client.setInstantActive(true);
  setupTransactions(registry, success, error);
  expect(success).toHaveBeenCalledOnce();
  // The version is the one that getJson answers with.
  expect([client.getVersionId(), client.params.resolveLocalFileURIs]).toEqual(['5', true]);

  client.discardChanges('ACCT/PARCELS');
  expect(layers.map(({ draw }) => vi.mocked(draw).mock.calls.length)).toEqual([1, 1, 0]);
});

test.each<[string, object, SyncResult]>([
  ['ends at once', {}, { Success: 'No table is synced' }],
  ['fails', { syncParams: { syncCycleTime: 0 } }, { Error: 'no line' }],
])('the first run of the engine that %s is heard', async (_how, config, result) => {
  const { onSyncEnd } = LocalCache.tableChangeEvents;
  // The result is raised while init still runs, so it reaches just a listener that was added
  // before the call. One added afterwards would leave the promise below open.
  const init = vi.spyOn(LocalCache, 'init').mockImplementation(() => onSyncEnd._notify(result));
  const table = { tableName: 'Notes', resource: '$(ACCOUNT_NAME).$(LOGIN_NAME)/Notes' };
  StoreManager.getStore().dispatch(setConfig({ ...config, localCacheTables: [table] }));

  expect(await new Promise((resolve) => setupSyncEngine(registry, resolve))).toEqual(result);
  // The default stands in for undefined alone: the first row expects 60, and the second keeps its
  // 0.
  const { syncCycleTime = 60 } = (config as any).syncParams ?? {};
  expect(init).toHaveBeenCalledWith(
    'MX',
    'FieldPorter_7',
    [{ tableName: 'Notes', resource: 'Acct.ida/Notes' }],
    syncCycleTime,
    expect.any(Function),
    { syncOnStartup: true, syncCycleTime, requestTimeout: 5000 },
  );
  // The listener is there for the first run and must be gone after it, or later runs would call
  // the start-up again.
  expect(onSyncEnd.hasListener()).toBe(false);
  // The placeholders are filled in for init, but the table that the configuration was given keeps
  // its own.
  expect(table.resource).toContain('$(');
});

test('without a first run the start-up does not wait for one', async () => {
  // This init never raises onSyncEnd, so the promise below ends only if the step answers by
  // itself.
  vi.spyOn(LocalCache, 'init').mockImplementation(() => {});
  StoreManager.getStore().dispatch(setConfig({ syncParams: { syncOnStartup: false } }));
  expect(await new Promise((resolve) => setupSyncEngine(registry, resolve))).toHaveProperty('Success');
});
