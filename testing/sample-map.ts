/*
 * Gives map tests a connection that needs no network, a small map in the page, and helpers to take
 * addresses and XML apart. The test fills `answers` with functions by address, and `asked` keeps
 * what was requested. `connect` registers such a connection as "MX" for code that looks it up
 * there, and `removeMap` undoes what `sampleMap` has put into the page.
 */
import { Connections } from '../src/foundation/registries/connections.ts';
import { Resources } from '../src/foundation/registries/resources.ts';
import { getMap, type MapParameters } from '../src/map/facade/view.ts';
import type { QelMap } from '../src/map/object/types.ts';
import { initEventManager } from '../src/map/pointer/event-manager.ts';
import { loadMapControl } from '../src/platform/map-control/map-control.ts';
import type { ControlMap } from '../src/platform/map-control/types.ts';

/** For tests: a connection to a service whose images, listings and grids are made up by the test. */
export class SampleConnection {
  account = 'Acct';
  login = 'ida';
  _loadArray: (() => void)[] = [];
  asked: string[] = [];
  /** Answers by the name of the page; a page without one fails. */
  answers: { [page: string]: (address: string, params: any) => any } = {};

  constructor(private ready = true) {}

  isReady(): boolean {
    return this.ready;
  }

  start(): void {
    this.ready = true;
    // Emptying the list first means that a callback which adds itself again waits for the next
    // start.
    for (const waiting of this._loadArray.splice(0)) waiting();
  }

  getTransactionClient(): null {
    return null;
  }

  getBaseUrl(): string {
    return 'https://data.test/';
  }

  getDomainUrl(_resourceName?: string, n?: string): string {
    return `https://t${n ?? ''}.data.test/`;
  }

  ownsAddress(address: string): boolean {
    return new URL(address, 'https://data.test').host.endsWith('data.test');
  }

  finalizeUrl(address: string): string {
    // Joins with `&`, so the address must already have a query.
    return `${address}&MX_CANDY=key`;
  }

  getJson(address: string, ...others: any[]): void {
    // The parameters may be left out. Shifting them off leaves the two callbacks in the same
    // places either way.
    const params = typeof others[0] === 'function' ? {} : others.shift();
    const [success, failure] = others;
    this.asked.push(params.SEARCH_PATTERN ?? address);
    const answer = this.answers[address.split('?')[0]]?.(address, params);
    setTimeout(() => (answer ? success?.(answer) : failure?.(new Error('offline'))));
  }
}

export function connect(connection: SampleConnection): SampleConnection {
  // Emptied in place, since other modules hold the same object; resources of an earlier connection
  // would otherwise stay.
  for (const key of Object.keys(Resources)) delete Resources[key];
  Connections.MX = connection as any;
  return connection;
}

/** A map of 300 by 200 pixels. */
export async function sampleMap(parameters: MapParameters = {}): Promise<QelMap> {
  await loadMapControl();
  const element = document.createElement('div');
  element.id = 'sampleMap';
  element.style.cssText = 'position: absolute; left: 0; top: 0; width: 300px; height: 200px';
  document.body.append(element);
  const map = getMap(element, {
    center: { x: -98.12, y: 38.42 },
    zoomLevel: 17,
    hideOverlays: true,
    ...parameters,
  });
  initEventManager(map);
  return map;
}

export function removeMap(map: ControlMap | undefined): void {
  // Accepts undefined, so a test can clean up even if its map never opened.
  map?.dispose();
  map?.getRootElement().remove();
}

/** The parameters of an address, in order. */
export function parametersOf(address: string): [name: string, value: string][] {
  return [...new URL(address).searchParams];
}

export function elementOf(xml: string): Element {
  return new DOMParser().parseFromString(xml, 'text/xml').documentElement;
}
