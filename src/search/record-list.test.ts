/*
 * Runs one owner search twice against the test service and checks that both ways of showing it
 * agree on the order. The first search reports its results through locateCompleted. The second
 * asks for CARD_LIST and reaches the test through listChanged of the list registered as
 * listObject.
 */
import { expect, test, vi } from 'vitest';
import { openWorld } from '../../dev/service/test-world.ts';
import { openSession } from '../../testing/session.ts';
import { townView } from '../../testing/town-view.ts';
import { publishGlobal } from '../foundation/names/names.ts';
import { ApplicationObjects } from '../foundation/registries/application-objects.ts';
import { OwnerLocate } from './commands/owner-locate.ts';
import { VantuList } from './record-list.ts';
import type { LocateOutcome } from './types.ts';

test('a list of properties begins with the nearest', async () => {
  await openSession(await openWorld());
  publishGlobal('connectionID', 'MX');
  ApplicationObjects.addMap('m');
  const registry = ApplicationObjects.m;
  const list = new VantuList({}, () => {});
  registry.addObject('connectionID', 'MX');
  registry.addObject('listObject', list as never);
  registry.addObject('locateUI', { addCallback: () => {}, removeCallback: () => {} } as never);
  const search = (DisplayMode: string, hear: (outcome: LocateOutcome) => void = () => {}) => {
    const params = { OwnerIn: 'a', ResourceName: 'Wrenford.Public.Property/Parcels', DisplayMode };
    const locate = new OwnerLocate(params, { applicationObjects: registry, map: townView } as never);
    locate.addCallback('locateCompleted', hear);
    locate.exec();
  };
  const found = vi.fn<(outcome: LocateOutcome) => void>();
  search('', found);
  await vi.waitFor(() => expect(found).toHaveBeenCalled());
  const listed = vi.fn();
  list.listChanged.addCallback(listed);
  // No callback is given here, so the empty default hears this outcome and the last call of found
  // still belongs to the first search.
  search('CARD_LIST');
  await vi.waitFor(() => expect(listed).toHaveBeenCalled());
  const nearest = found.mock.lastCall![0].results!.map(({ record }) => record!.val('_QEL_ID'));
  const entries = listed.mock.lastCall![0].map(({ row }: any) => row.record._QEL_ID);
  expect(nearest).toHaveLength(5);
  // The list may go on behind the nearest five, so only its beginning is compared.
  expect(entries.slice(0, 5)).toEqual(nearest);
});
