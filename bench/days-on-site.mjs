/**
 * Random days of a person on site, who uses the app through its screen while the line breaks, the service refuses what it gets and the
 * phone ends the app: `node bench/days-on-site.mjs`. In the end each text, photo and shape has to be on the service once, as the person
 * was told, and nothing that was deleted, left or undone. What nobody has touched is as it was.
 *
 * In the folder beside it, `deeds.mjs` lists what the person can do and what can go wrong, `day.mjs` draws from it, and `book.mjs` knows in
 * the evening what has to be there. `papers.mjs` are the forms and shapes that are open before the person, `person.mjs` hands and eyes.
 *
 *   --days 10
 *   --seed 1        of the first day
 *   --steps 25      things that the person does in a day
 *   --often …       ten times as often comes whatever has one of these words in its name, such as "colleague|undoes"
 *   --address …     of a running server, in place of the built product
 *   --former …      folder of an earlier build in the mode "preview": the phone has it until midday, and gets the new one then
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { openForMeasuring } from '../tools/built-page.mjs';
import { Day } from './days-on-site/day.mjs';

const { values } = parseArgs({
  options: {
    days: { type: 'string', default: '10' },
    seed: { type: 'string', default: '1' },
    steps: { type: 'string', default: '25' },
    often: { type: 'string' },
    address: { type: 'string' },
    former: { type: 'string' },
  },
});
const { address, close } = await openForMeasuring(values.address);
const failed = [];
for (let seed = Number(values.seed); seed < Number(values.seed) + Number(values.days); seed++) {
  const folder = mkdtempSync(join(tmpdir(), `day-${seed}-`));
  const day = new Day(address, seed, folder, values);
  console.log(`\nDay ${seed}`);
  const faults = await day.run(Number(values.steps));
  const [there, gone] = day.book.counts;
  console.log(`  ${there} records have to be there, ${gone} must not.`);
  for (const fault of faults) console.log(`  FAULT ${fault}`);
  if (faults.length > 0) {
    failed.push(seed);
    const more = ['often', 'former']
      .map((name) => (values[name] ? ` --${name} '${values[name]}'` : ''))
      .join('');
    console.log(
      `  Once more: node bench/days-on-site.mjs --days 1 --seed ${seed} --steps ${values.steps}${more}`,
    );
  } else rmSync(folder, { recursive: true, force: true });
}
console.log(
  failed.length > 0 ? `\nDays with faults: ${failed.join(', ')}` : '\nAll is as the person was told.',
);
await close();
process.exit(failed.length > 0 ? 1 : 0);
