import { describeMedia, isSections, mediaNamesIn } from '../edits/media/media-names.ts';
import { drawingName } from '../styles/symbolizers/draw-type.ts';
import { Resource } from './resource.ts';

const DEEDS: Record<string, string> = { insert: 'New', update: 'Changed', delete: 'Deleted' };

/** One record of a change, with the values that were saved. */
interface ChangedRow {
  action: string;
  resource: string;
  values: Record<string, string>;
}

const deedOf = (action: string): string => DEEDS[action.toLowerCase()] ?? action;

const layerOf = (resource: string): string => resource.slice(resource.lastIndexOf('/') + 1);

/** "Inspections" and "LAND_USES" as one of them is called: "inspection", "land use". */
function oneOf(layer: string): string {
  const words = layer
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .replace(/_/g, ' ')
    .toLowerCase();
  return words
    .replace(/ies$/, 'y')
    .replace(/(ss|sh|ch|x)es$/, '$1')
    .replace(/([^s])s$/, '$1');
}

/** Names of fields that only the app reads begin with "_"; a geometry, a photo or a list of sections is no text to read. */
const isReadable = ([name, value]: [string, string]): boolean =>
  !name.startsWith('_') &&
  value !== '' &&
  value.length < 200 &&
  !/^(geometry|wkt|sidx|label|draw_type)$/i.test(name) &&
  !isSections(value) &&
  mediaNamesIn(value).length === 0;

/** Whether a value says something without the name of its field: a text does, and a code, a number or a date doesn't. */
const speaksForItself = ([, value]: [string, string]): boolean =>
  /[a-z]|[^\x20-\x7f]/.test(value) && !/^(true|false)$/.test(value);

/** What the record is called or, without a name, the first that was entered. */
function entered({ resource, values }: ChangedRow, connectionId: string): string {
  if (values._DESCRIPTOR) return values._DESCRIPTOR;
  const readable = Object.entries(values).filter(isReadable);
  const [first, second] = readable.filter(speaksForItself).map(([, value]) => value);
  // Two short ones are the halves of a name, which are single words, or a name and a state.
  if (first && second && first.length + second.length < 40)
    return first + (/\s/.test(first + second) ? ', ' : ' ') + second;
  if (first) return first;
  if (readable.length === 0) return drawingName(values) ?? '';
  const fields = Resource.getResource(resource, connectionId)?.getFields(true, true);
  return readable
    .slice(0, 2)
    .map(([name, value]) => `${fields?.[name]?.label || name}: ${value}`)
    .join(', ');
}

/** "New: Notes", and "Fence over the line, with 1 photo". */
export function describeChange(row: ChangedRow, connectionId: string): { title: string; text: string } {
  const media = describeMedia(Object.values(row.values));
  const action = row.values._STATUS === 'Deleted' ? 'Delete' : row.action;
  return {
    title: `${deedOf(action)}: ${layerOf(row.resource)}`,
    text: [entered(row, connectionId), media && `with ${media}`].filter(Boolean).join(', '),
  };
}

/** The same in a sentence: "new note". */
export const nameChange = (action: string, resource: string): string =>
  `${deedOf(action).toLowerCase()} ${oneOf(layerOf(resource))}`;
