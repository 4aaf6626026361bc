import { zipSync } from 'fflate';
import { beforeAll, expect, test, vi } from 'vitest';
import { openWorld, type TestWorld } from '../../dev/service/test-world.ts';
import { compileTemplate } from '../cards/templates/engine.ts';
import { ImageSymbolizer } from '../drawing/symbolizers/image-symbolizer.ts';
import { editQueue } from '../edits/persistence.ts';
import { Regex } from '../forms/validation/validators.ts';
import { evaluate } from '../platform/scripts/script-host.ts';
import { drawImage } from '../streaming/renderer/draw-image.ts';
import { cachedImgPath } from '../streaming/renderer/image-outline.ts';
import { startApp } from './entry.ts';
// Loaded before the start: in a test it comes in a thousand files.
import './rooms.ts';
import { settings } from './settings.ts';

/** What a colleague's record, symbol or file can ask for, and what nobody can wait for. */
let world: TestWorld;
const DRAWINGS = 'Wrenford.ida.Drawings/Drawings';

/** Milliseconds for which the page stood still, at the longest. A single step may take a second, and this machine is busy. */
const LONGEST_STOP = 3000;

function watchStops(): () => number {
  let longest = 0;
  let last = performance.now();
  const look = () => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
  };
  const timer = setInterval(look);
  return () => {
    clearInterval(timer);
    look();
    return longest;
  };
}

/** A symbol of 2 KB whose groups use each other: a billion shapes. */
const groups = Array.from(
  { length: 9 },
  (_, i) => `<g id="g${i + 1}">${`<use href="#g${i}"/>`.repeat(10)}</g>`,
);
const SYMBOL = `<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><g id="g0"><path d="M0 0h9v9z"/></g>${groups.join('')}</svg>`;

/** Half a megabyte that unfolds to 500, and says that it is next to nothing. */
function bomb(): Uint8Array<ArrayBuffer> {
  const data = zipSync({ 'a.xml': new Uint8Array(5e8) }, { level: 9 }) as Uint8Array<ArrayBuffer>;
  const view = new DataView(data.buffer);
  view.setUint32(view.getUint32(data.length - 6, true) + 24, 100, true);
  return data;
}

async function draw(number: number, symbology: string, GEOMETRY = 'POINT(-98.1212 38.42015)'): Promise<void> {
  const values = {
    GEOMETRY,
    _SYMBOLOGY: symbology,
    _SESSIONID: '7',
    _RECSEQ: String(number),
  };
  await world.control({ change: { resource: DRAWINGS, action: 'Insert', values } });
}

async function start(): Promise<void> {
  document.body.innerHTML = '<div id="root"><div class="splash">Splash</div></div>';
  delete document.documentElement.dataset.ready;
  await startApp();
  expect(document.documentElement.dataset.ready).toBe('true');
}

beforeAll(async () => {
  world = await openWorld();
  const [address] = world.address('').split('?');
  const cacheDomainName = `${address}UserData/`;
  Object.assign(settings, { serviceAddress: address, dataCentreAddress: address, cacheDomainName });
  // The first one makes the user's own layers.
  await start();
});

test('the app comes up so far that waiting edits go out, whatever others have put on its map and among its files', async () => {
  await world.ask('PutFile.aspx', { file: 'PUBLIC_FOLDER/Symbols/endless.svg', data: SYMBOL });
  await draw(1, 'ImageSymbolizer=IMAGE:PUBLIC_FOLDER/Symbols/endless.svg;HEIGHT:32');
  const circle = 'ImageSymbolizer=IMAGE:PUBLIC_FOLDER/Symbols/Shapes_Solid/circle1.svg';
  await draw(2, `${circle};HEIGHT:32&HILITE=intensity:1000000000;fill:#FF0000`);
  await draw(3, `${circle};HEIGHT:16000&HILITE=fill:#FF0000`);
  const corners = Array.from({ length: 20_000 }, (_, i) => {
    const [x, y] = [Math.cos(i * 2.4), Math.sin(i * 2.4)].map((part) => part / 500);
    return `${-98.1212 + x} ${38.42015 + y}`;
  });
  await draw(
    4,
    'BasicSymbolizer=STROKE_COLOR:#FF0000FF;SIZE:2;STROKE_DASHARRAY:1,1',
    `LINESTRING(${corners})`,
  );
  const archive = bomb();
  const { fetch } = window;
  vi.stubGlobal('fetch', async (input: string, init?: RequestInit) =>
    String(input).endsWith('User.zip')
      ? new Response(archive, { headers: { 'Content-Type': 'application/zip' } })
      : fetch(input, init),
  );
  const xml = '<Request><Insert resource="Wrenford.ida/Notes"><Row TITLE="Waits"/></Insert></Request>';
  editQueue.add({ connectionId: 'MX', xml, temporaryResourceName: '' });

  const logged = vi.spyOn(console, 'error');
  const longestStop = watchStops();
  await start();
  await vi.waitFor(async () => {
    const query = { datasource: 'Wrenford.ida/Notes', query: "TITLE = 'Waits'" };
    expect((await world.ask('GetQuery.aspx', query)).Response.Results.totalRecords).toBe('1');
  });
  // Both glows are painted, and the others have been asked for and refused.
  await vi.waitFor(() => expect(cachedImgPath.size).toBe(2));
  await vi.waitFor(() => {
    const refusals = logged.mock.calls.join();
    for (const reason of ['takes too long to draw', 'larger than it says'])
      expect(refusals).toContain(reason);
  });
  expect(longestStop()).toBeLessThan(LONGEST_STOP);
});

test.each<[string, () => unknown]>([
  [
    'a template with blocks in blocks',
    () => {
      const text = `${'{{#times 1000}}'.repeat(3)}x${'{{/times}}'.repeat(3)}`;
      document.createElement('div').innerHTML = compileTemplate(text)({});
    },
  ],
  [
    'a pattern of a form',
    () => new Regex({ regex: '^(a|a)*$' }).validate({ NAME: `${'a'.repeat(40)}!` }, 'NAME', () => {}),
  ],
  ['promises of a script', () => evaluate('(async () => { while (true) await 0 })() && 1')],
  [
    'many promises of a script',
    () => evaluate('for (let i = 0; i < 99; i++) Promise.resolve().then(() => { while (true); }); return 1'),
  ],
  [
    'a sorted list of long texts',
    () =>
      evaluate(
        "const a = ['a', 'b'].map((end) => 'x'.repeat(1e6) + end); return Array.from({ length: 1e5 }, (_, i) => a[(i * 7) % 2]).sort().length",
      ),
  ],
  [
    'the glow of a symbol as large as a town',
    () => {
      const context = Object.assign(document.createElement('canvas'), {
        width: 2000,
        height: 4000,
      }).getContext('2d')!;
      const symbolizer = new ImageSymbolizer({ IMAGE: 'town.jpg' });
      symbolizer.overrides.HILITE = { fill: 'red', intensity: '50', blur: '100000' };
      const size = { width: 1e6, height: 1e6 };
      drawImage(context, 2, symbolizer, new Image(), size, { x: 1000, y: 2000 }, true);
      context.getImageData(0, 0, 1, 1);
    },
  ],
])('%s stops nobody', async (_what, use) => {
  const longestStop = watchStops();
  try {
    use();
  } catch {
    // It ran longer than it may.
  }
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(longestStop()).toBeLessThan(LONGEST_STOP);
});
