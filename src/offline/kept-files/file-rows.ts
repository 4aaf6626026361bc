import { error as logError } from '../../foundation/util/log.ts';
import { getXmlDom, XML2JSON } from '../../foundation/util/xml.ts';
import { unpack } from './archive.ts';
import type { CacheEntry } from './device-cache.ts';

/** A file of the data service, as the cache configuration names it: `App.Config/Toolbar.xml`. */
export interface ListedFile {
  key: string;
  /** Its folder, with "/" between the steps. */
  directory: string;
  fileName: string;
  filePath: string;
  /** The ending of its name; of an answer, the content type. */
  type: string;
}

export function listedFile(key: string): ListedFile {
  const end = key.lastIndexOf('/');
  const directory = end > 0 ? key.slice(0, end).replaceAll('.', '/') : '';
  const fileName = key.slice(end + 1);
  const dot = fileName.lastIndexOf('.');
  return {
    key,
    directory,
    fileName,
    filePath: `${directory}/${fileName}`,
    type: dot > 0 ? fileName.slice(dot + 1) : '',
  };
}

const MARKS = { Method: 'FileDownloader' };

/** What says that the file is there: the answer to a search for it. */
function listingOf({ key, directory, fileName, filePath }: ListedFile): CacheEntry {
  const File = { name: fileName, path: filePath, type: 'File' };
  return {
    service: 'browsepath',
    key,
    contents: { Files: { File, folder: directory, pattern: key } },
    params: MARKS,
  };
}

/** Elements of a file that is taken apart. No configuration has as many, and some millions take a phone's memory. */
const MOST_ELEMENTS = 300_000;

/** Counts what begins like an element, as far as that matters. Nothing has been read of the text yet. */
function hasTooManyElements(text: string): boolean {
  const beginning = /<[^/]/g;
  let count = 0;
  while (count <= MOST_ELEMENTS && beginning.test(text)) count++;
  return count > MOST_ELEMENTS;
}

/** Brackets of a file that holds a page or drawing. A browser reads their styles at once, and some thousand within each other end it. */
const MOST_BRACKETS = 2000;
const PAGE_OR_DRAWING = /1999\/xhtml|2000\/svg|xmlns[^=<]{0,99}=\s*["'][^"'<>]{0,99}&|<!DOCTYPE/;

const mayBeTooDeep = (text: string) =>
  PAGE_OR_DRAWING.test(text) && text.split(/[([{]/).length > MOST_BRACKETS;

/**
 * The forms in which the data service answers a file. One that is not what its type says, or that no phone could read, is only
 * listed.
 */
function rowsOfFile(file: ListedFile, text: string): CacheEntry[] {
  const row = (outputformat: string, contents: unknown): CacheEntry => {
    return { service: 'getfile', key: file.key, contents, context: { outputformat }, params: MARKS };
  };
  const rows = [listingOf(file)];
  try {
    if (/json/i.test(file.type)) rows.push(row('json', JSON.parse(text)));
    else if (/xml/i.test(file.type)) {
      if (hasTooManyElements(text)) throw new Error('it has too many elements');
      if (mayBeTooDeep(text)) throw new Error('it has too many brackets');
      const document = getXmlDom(text);
      if (!document) throw new Error('it is no XML');
      rows.push(row('json', XML2JSON(document)['#document']), row('string', text));
    } else rows.push(row('string', text));
  } catch (failure) {
    logError(`The file ${file.key} can not be kept: ${(failure as Error).message}`);
  }
  return rows;
}

function textOf(data: ArrayBuffer | Uint8Array, type: string): string {
  const charset = /charset="?([\w-]+)/i.exec(type)?.[1] ?? 'utf-8';
  try {
    return new TextDecoder(charset).decode(data);
  } catch {
    return new TextDecoder().decode(data);
  }
}

/** A file of an archive. Its folders go on below that of the archive. */
function packedFile(archive: ListedFile, name: string): ListedFile {
  const key = `${archive.directory.toLowerCase().replaceAll('/', '.')}/${name.toLowerCase()}`;
  return {
    key,
    directory: archive.directory,
    fileName: key.slice(key.lastIndexOf('/') + 1),
    filePath: key.replaceAll('/', '.'),
    type: `text/${name.slice(name.lastIndexOf('.') + 1)}`,
  };
}

/** What is stored of a downloaded file: itself, or all files of an archive. */
export async function rowsOfDownload(file: ListedFile, data: ArrayBuffer): Promise<CacheEntry[]> {
  if (!/zip/i.test(file.type)) return rowsOfFile(file, textOf(data, file.type));
  // The archive is listed too: that says that its files are there.
  const rows = [listingOf(file)];
  for await (const { name, content } of unpack(data)) {
    if (!name.endsWith('/')) rows.push(...rowsOfFile(packedFile(file, name), textOf(content, '')));
  }
  return rows;
}
