import { strToU8, zipSync } from 'fflate';
import { normalName } from '../database.ts';
import { Failure } from '../failure.ts';
import { jsonAnswer, oneOrList, type Page, type ServiceRequest, success, textAnswer } from '../request.ts';
import type { FileStore, ServiceFile } from '../sample-files.ts';
import { documentToJson } from '../xml.ts';

const extensionOf = (file: ServiceFile) => file.name.slice(file.name.lastIndexOf('.') + 1).toLowerCase();

/** A file that holds a JSON object or list; a bare number or word is a text. */
function parsedJson(text: string): unknown {
  if (!/^\s*[[{]/.test(text)) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

const TYPES: Record<string, string> = {
  xml: 'text/xml',
  svg: 'image/svg+xml',
  js: 'text/javascript',
  html: 'text/html',
};

/** Answers as text, unless the caller wants JSON and the file has such a form. */
export const getFile: Page = (request) => {
  const path = request.path(request.need('file'));
  const { files } = request.world;
  // Symbols are named as in styles, which begin at the app's own folder.
  const file = files.read(path) ?? (/\.svg$/i.test(path) ? files.read(`App.Vantu/${path}`) : undefined);
  if (!file) throw new Failure(`File not found: ${path}`, 'FILE_NOT_FOUND');
  const format = request.get('outputFormat')?.toLowerCase();
  const output = request.get('output')?.toLowerCase() ?? 'json';
  if (format === 'json' || (!format && output === 'json')) {
    const value = parsedJson(file.text);
    if (value !== undefined) return jsonAnswer(value);
    if (format === 'json' && /^\s*</.test(file.text)) return jsonAnswer(documentToJson(file.text));
  }
  return textAnswer(file.text, `${TYPES[extensionOf(file)] ?? 'text/plain'}; charset=utf-8`);
};

/**
 * userdata/{path}: the file server from which devices fetch the files that they keep, when these have changed. A name that
 * ends in ".zip" brings all files of its folder and those below it at once.
 */
export const downloadFile: Page = ({ page, world, modifiedSince }) => {
  const path = page.slice('userdata/'.length);
  // The folder of the symbols too is named as in styles.
  const file = path.endsWith('.zip')
    ? (archiveOf(world.files, path) ?? archiveOf(world.files, `App/Vantu/${path}`))
    : contentOf(world.files.read(path));
  if (!file) return { type: 'text/plain', body: 'file not found', status: 404 };
  const modified = new Date(file.modified).toUTCString();
  const isKnown = modifiedSince !== undefined && Date.parse(modifiedSince) >= Date.parse(modified);
  return {
    type: file.type,
    body: isKnown ? '' : file.body(),
    status: isKnown ? 304 : 200,
    headers: { 'Last-Modified': modified },
  };
};

interface Download {
  type: string;
  modified: string;
  body(): string | Uint8Array;
}

function contentOf(file: ServiceFile | undefined): Download | undefined {
  if (!file) return undefined;
  const type = extensionOf(file) === 'json' ? 'application/json' : (TYPES[extensionOf(file)] ?? 'text/plain');
  return { type: `${type}; charset=utf-8`, modified: file.modified, body: () => file.text };
}

function archiveOf(files: FileStore, path: string): Download | undefined {
  const folder = normalName(path.slice(0, Math.max(0, path.lastIndexOf('/'))));
  const inside = files
    .all()
    .filter((file) => `${normalName(file.folder)}.`.startsWith(`${folder}.`) && !/\.png$/i.test(file.name));
  if (!inside.length) return undefined;
  const nameOf = ({ folder: own, name }: ServiceFile) =>
    [...own.split('.').slice(folder.split('.').length), name].join('/');
  return {
    type: 'application/zip',
    modified: inside
      .map(({ modified }) => modified)
      .sort()
      .at(-1)!,
    body: () => zipSync(Object.fromEntries(inside.map((file) => [nameOf(file), strToU8(file.text)]))),
  };
}

export const putFile: Page = (request) => {
  const path = request.path(request.need('file'));
  if (!path.replace(/[./\\]/g, '')) throw new Failure('The file has no name');
  request.world.files.write(path, request.params.get('data') ?? '');
  return success({ Success: { message: `${path} has been written` } });
};

const listed = (file: ServiceFile, path: string) => ({
  name: file.name,
  path,
  type: 'File',
  dateModified: file.modified,
});

/** A whole path as pattern, or a folder and a pattern inside it. */
export const browsePath: Page = (request) => {
  const pattern = request.path(request.get('search_pattern') ?? '*');
  const folder = request.path(request.get('folder_name') ?? '').replace(/[./\\]$/, '');
  const files = request.world.files.find(folder ? `${folder}/${pattern}` : pattern);
  const inside = pattern.slice(0, pattern.lastIndexOf('/') + 1);
  const entries = files.map((file) =>
    listed(file, folder ? inside + file.name : `${file.folder}/${file.name}`),
  );
  return jsonAnswer({ Files: { ...(entries.length ? { File: oneOrList(entries) } : {}) } });
};

/** Only the user's own folders and those of the account can be written to. */
const permissionsOf = (folder: string) => (/^app\b/i.test(folder) ? 'R' : 'RWS');

async function hasFolder(request: ServiceRequest, folder: string): Promise<boolean> {
  if (request.world.files.hasFolder(folder)) return true;
  const wanted = `${normalName(folder)}.`;
  const database = await request.world.database();
  return database.resources().some(({ name }) => normalName(name).startsWith(wanted));
}

export const createDirectory: Page = async (request) => {
  const folder = request.path(request.need('directory'));
  if (await hasFolder(request, folder)) throw new Failure(`The directory "${folder}" already exists`);
  request.world.files.addFolder(folder);
  return success({ Success: { message: `The directory "${folder}" has been created` } });
};

export const getDirectories: Page = async (request) => {
  const found: unknown[] = [];
  for (const name of request.need('directories').split(',')) {
    const folder = request.path(name.trim());
    if (await hasFolder(request, folder))
      found.push({ Name: folder, Permissions: { Yours: permissionsOf(folder) } });
  }
  return success({ Directories: { ...(found.length ? { Directory: oneOrList(found) } : {}) } });
};

/** Copies a file; names in "$(" ")" are filled in from the parameters that begin with "a_". */
export const manageFiles: Page = (request) => {
  const action = request.need('action').toUpperCase();
  if (action !== 'COPY') throw new Failure(`The action "${action}" is not offered`);
  const source = request.world.files.read(request.path(request.need('file')));
  if (!source) throw new Failure(`File not found: ${request.get('file')}`, 'FILE_NOT_FOUND');
  const target = request.path(request.need('destFile'));
  if (request.get('overwrite')?.toLowerCase() !== 'true' && request.world.files.read(target)) {
    throw new Failure(`The file "${target}" already exists`);
  }
  const text = source.text.replace(
    /\$\(([^()]+)\)/g,
    (whole, name: string) => request.params.get(`a_${name.toLowerCase()}`) ?? whole,
  );
  request.world.files.write(target, text);
  return success({ Success: { message: `${target} has been written` } });
};
