import { expect, vi } from 'vitest';
import definition from '../dev/sample/files/App/Vantu/LayerDefinitions/Trails.xml?raw';
import { openWorld, type TestWorld } from '../dev/service/test-world.ts';
import '../src/edits/names.ts';
import type { PositionFix } from '../src/position/fix.ts';
import { GeoLocationManager } from '../src/position/location-manager.ts';
import { openSession, openVersion } from './session.ts';

/** Trails are recorded into the development data service, in a world of the test's own. */
export const TRAILS = 'Wrenford.ida/Trails';
export const REMOTE = { resourceName: '$(ACCOUNT_NAME).$(LOGIN_NAME)/Trails', connectionId: 'MX' };

export let world: TestWorld;

/** Opens the world, with a session as the connection "MX". */
export async function openTrails(): Promise<void> {
  world = await openWorld();
  await world.ask('LayerCreate.aspx', { definition, folder: 'Wrenford.ida', layer: 'Trails' });
  await openSession(world);
  await openVersion();
}

/** The device is so many metres north of where it was at first. */
export function goTo(metres: number, seconds: number, more: Partial<PositionFix> = {}): void {
  const coords = { latitude: 34 + metres / 111_195, longitude: -118, accuracy: 5, heading: 0 };
  GeoLocationManager.runSimulation({ coords, timestamp: 1_700_000_000_000 + seconds * 1000, ...more });
}

interface StoredFragment {
  name: string;
  id: string;
  seconds: number[];
}

/** The stored fragments, with the times of their points in seconds. */
export async function fragments(name: string): Promise<StoredFragment[]> {
  const query = { dataSource: TRAILS, keyName: '_TRAIL_NAME', keyValue: name, fields: '*' };
  const { Response } = await world.ask('getByKey.aspx', { ...query, orderBy: '_CREATEDDATE' });
  return [Response.Results?.Data?.Row ?? []].flat().map((row: any) => ({
    name: row._TRAIL_NAME,
    id: row._TRAIL_ID,
    seconds: JSON.parse(row._TRAIL).trail.map((fix: PositionFix) => fix.timestamp / 1000 - 1_700_000_000),
  }));
}

/** The stored fragments, as soon as there are that many. */
export const stored = (name: string, count: number) =>
  vi.waitFor(async () => {
    const found = await fragments(name);
    expect(found.length).toBeGreaterThanOrEqual(count);
    return found;
  });
