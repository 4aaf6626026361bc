import type { TestWorld } from '../dev/service/test-world.ts';

/** Gives the sample user a configuration that keeps no tables on the device: the data service answers everything. */
export async function keepDataOnService(world: TestWorld): Promise<void> {
  const file = 'Vantu/AppConfig.json';
  const config = await world.ask('GetFile.aspx', { file: `Wrenford.Public.${file}`, outputFormat: 'json' });
  const data = JSON.stringify({ ...config, localCacheTables: [] });
  await world.ask('PutFile.aspx', { file: `Wrenford.ida.${file}`, data });
}
