/*
 * Times how rows get their symbolizers, with the same 10,000 rows in memory for every bench. The
 * first group sets a style compiled from SLD text against a handwritten function that works out
 * the same colours and sizes. The second goes through a resource reference, once with a style
 * without ramps and once with both, and compares that with symbolizers built straight from the
 * handwritten result. Rows and references are made outside the timed functions, so they add
 * nothing to the times.
 */
import { bench, describe } from 'vitest';
import { BasicSymbolizer } from '../src/drawing/symbolizers/basic-symbolizer.ts';
import '../src/drawing/symbolizers/names.ts';
import { Connections } from '../src/foundation/registries/connections.ts';
import { ResourceReference } from '../src/resources/resource-reference.ts';
import { CompiledStyle } from '../src/styles/compiler/compiled-style.ts';

const CLASSES = ['main', 'collector', 'street', 'country', 'path', 'service', 'private', 'unknown'];
/**
 * 37 and 5000 share no factor, so the 10,000 rows take each area from 0 to 4999 exactly twice.
 */
const rows = Array.from({ length: 10_000 }, (_, index) => ({
  CLASS: CLASSES[index % CLASSES.length],
  AREA: (index * 37) % 5000,
}));

function sld(ramps: string): string {
  return `<StyledLayerDescriptor><NamedLayer><FeatureTypeStyle>
    <DefaultSymbology>
      <CssParameter name="Color">#d97706</CssParameter>
      <CssParameter name="BorderColor">#5d4037</CssParameter>
      <CssParameter name="Size">2</CssParameter>
    </DefaultSymbology>${ramps}
  </FeatureTypeStyle></NamedLayer></StyledLayerDescriptor>`;
}

/**
 * The size is the index of the class, which styleByHand finds again with indexOf: "street" gets 2.
 */
const classes = CLASSES.map((name, size) => `<RampEntry dataValue="${name}" styleValue="${size}"/>`);
const RAMPS = `<Ramp dataItem="CLASS" styleItem="Size" method="distinct">${classes.join('')}</Ramp>
  <Ramp dataItem="AREA" styleItem="Color" method="smooth_linear">
    <RampEntry dataValue="0" styleValue="#ffffff"/><RampEntry dataValue="5000" styleValue="#1769aa"/></Ramp>`;

/** The same style written by hand. A style should take at most three times as long. */
function styleByHand({ CLASS, AREA }: (typeof rows)[number]): object {
  // An area of 2500 is half way: 23, 105 and 170 become 139, 180 and 213, which gives #8bb4d5.
  const share = AREA / 5000;
  const channels = [0x17, 0x69, 0xaa].map((to) => Math.round(255 + (to - 255) * share));
  const colour = channels.map((channel) => channel.toString(16).padStart(2, '0')).join('');
  return {
    FILL_COLOR: `#${colour}`,
    STROKE_COLOR: '#5d4037',
    SIZE: String(CLASSES.indexOf(CLASS)),
    SVG_OVERRIDES: {},
  };
}

describe('a style with two ramps for 10,000 rows', () => {
  bench('compiled once, then applied', () => {
    // Compiling belongs to each timed run, so its cost is spread over the 10,000 rows.
    const style = new CompiledStyle(sld(RAMPS));
    for (const row of rows) style.allocateSymbolizer(row);
  });

  bench('written by hand', () => {
    for (const row of rows) styleByHand(row);
  });
});

describe('symbolizers for 10,000 records', () => {
  Connections.BENCH = {} as any;
  const referenceWith = (ramps: string) => {
    const reference = new ResourceReference('Base/Streets', 'BENCH');
    reference._ldr = new CompiledStyle(sld(ramps));
    return reference;
  };
  const shared = referenceWith('');
  const own = referenceWith(RAMPS);
  const deliver = () => {};

  bench('one for all, where the style reads no fields', () => {
    for (const row of rows) shared.allocateSymbolizer(row, null, deliver);
  });

  bench('one for each, as the style says', () => {
    for (const row of rows) own.allocateSymbolizer(row, null, deliver);
  });

  bench('one for each, written by hand', () => {
    for (const row of rows) new BasicSymbolizer(styleByHand(row));
  });
});
