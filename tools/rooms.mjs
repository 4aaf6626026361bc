/**
 * Keeps the order of the rooms: a folder under src/ imports only from itself and from folders above it in this
 * list. Imports of types may point anywhere. The development data service imports nothing from src/. `docs/rooms.md` says
 * what each room holds.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative, resolve, sep } from 'node:path';
import { fileURLToPath } from 'node:url';

/**
 * The position is the rank. `geometry` at 2 may import from `platform` at 0, while an import the
 * other way is a fault.
 */
const ROOMS = [
  'platform',
  'foundation',
  'geometry',
  'records',
  'edits',
  'styles',
  'resources',
  'offline',
  'position',
  'state',
  'map',
  'drawing',
  'streaming',
  'toolkit',
  'commands',
  'cards',
  'surfaces',
  'panels',
  'search',
  'forms',
  'workflow',
  'screens',
  'start',
];

const project = fileURLToPath(new URL('..', import.meta.url));
const source = join(project, 'src');
/**
 * Finds relative paths only, so packages are passed over. The first group holds the path of a
 * static `import` or `export … from`, whose list of names may span lines; the second holds that of
 * an `import()` call.
 */
const IMPORT =
  /^\s*(?:import|export)\s+(?!type\b)(?:[^'"();]*?\sfrom\s+)?['"](\.[^'"]+)['"]|\bimport\(\s*['"](\.[^'"]+)['"]/gm;

function filesBelow(folder) {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && /\.tsx?$/.test(entry.name) && !/\.test\.tsx?$/.test(entry.name))
    .map((entry) => join(entry.parentPath, entry.name));
}

function importsOf(file) {
  const text = readFileSync(file, 'utf8');
  // The paths may lack an ending, since only their first folder below src/ is compared.
  return [...text.matchAll(IMPORT)].map((match) => resolve(dirname(file), match[1] ?? match[2]));
}

const faults = [];
for (const file of filesBelow(source)) {
  const room = relative(source, file).split(sep)[0];
  // A folder missing from the list gets -1. It is reported here, and its imports from listed rooms
  // then count as faults too.
  const place = ROOMS.indexOf(room);
  if (place < 0) faults.push(`${relative(project, file)}: src/${room} is no room`);
  for (const target of importsOf(file)) {
    // A target in `dev/` gives `../dev/…`, so its first part is `..`.
    const other = relative(source, target).split(sep)[0];
    if (other === '..') faults.push(`${relative(project, file)}: imports from outside src/`);
    else if (ROOMS.indexOf(other) > place) {
      faults.push(
        `${relative(project, file)}: ${room}/ must not import from ${other}/, which stands below it`,
      );
    }
  }
}
for (const file of filesBelow(join(project, 'dev/service'))) {
  if (importsOf(file).some((target) => target.startsWith(source))) {
    faults.push(`${relative(project, file)}: the development data service imports nothing from src/`);
  }
}

const described = readFileSync(join(project, 'docs/rooms.md'), 'utf8');
// Looks for a table row that begins with the room's name, such as one for `map/`; a mention in
// running text does not count.
for (const room of readdirSync(source)) {
  if (!described.includes(`\n| \`${room}/\` |`))
    faults.push(`docs/rooms.md: says nothing about src/${room}/`);
}

for (const fault of faults) console.error(fault);
console.log(
  faults.length === 0 ? 'The rooms are in order.' : `${faults.length} faults in the order of the rooms.`,
);
// The exit code lets a calling script stop at a fault.
process.exit(faults.length === 0 ? 0 : 1);
