import {
  NOT_KEPT_CODE,
  type OutputType,
  type RequestParameters,
  type StandIn,
} from '../../foundation/connection/types.ts';
import { getXmlDom } from '../../foundation/util/xml.ts';
import type { Resource } from '../../resources/resource.ts';
import type { LocalConnection } from '../connection/local-connection.ts';
import { deviceCache } from './device-cache.ts';

/** The pages whose answers are kept: files, listings, styles and the descriptions of layers. */
const PAGE = /(?:^|\/)(getfile|browsepath|getldr|browselayers)\.aspx$/i;

const FILE_FORM = { outputformat: 'json' };
const descriptionFile = (layer: string) => `${layer}.layer.json`;

const keptDescription = (layer: string) =>
  new Promise<object | undefined>((resolve) =>
    deviceCache.get('getfile', descriptionFile(layer), FILE_FORM, resolve),
  );

/** Keeps what the data service tells of a layer: edits and forms need it, also where its records are not on the device. */
export async function keepDescription(resource: Resource): Promise<void> {
  const { resourceName } = resource;
  const metadata = resource.getMetadata();
  if (JSON.stringify(await keptDescription(resourceName)) === JSON.stringify(metadata)) return;
  deviceCache.set('getfile', descriptionFile(resourceName), metadata, FILE_FORM);
}

const isSame = (value: unknown, word: string) => String(value ?? '').toLowerCase() === word;

/** Makes the connection to the data on the device stand in for the data service, as far as files and their like go. */
export function answersFromDevice(local: LocalConnection['alone']): StandIn {
  const ask = (page: string, params: RequestParameters) =>
    new Promise<any>((resolve, reject) => local.getJson(page, { ...params }, resolve, reject));

  /** In the form that the data service would give: an object, a parsed document, or the text. */
  const readFile = async (options: RequestParameters, outputType?: OutputType) => {
    const { file, outputformat, output } = options;
    const read = (outputFormat: string) => ask('GetFile.aspx', { file, outputFormat });
    if (isSame(outputformat, 'json')) return read('json');
    // A file with an object is kept as that alone.
    const asText = (content: unknown) => (isSame(output, 'json') ? content : JSON.stringify(content));
    const text = await read('string').catch(async () => asText(await read('json')));
    return isSame(outputType, 'xml') ? getXmlDom(text) : text;
  };

  /** Inside of a folder, the data service gives paths from there on. */
  const search = async (options: RequestParameters) => {
    const { folder_name: folder, search_pattern: pattern = '' } = options;
    const whole = folder ? `${String(folder).replace(/[\\/.]$/, '')}/${pattern}` : pattern;
    const answer = await ask('BrowsePath.aspx', { search_pattern: whole });
    const file = answer?.Files?.File;
    if (!folder || !file?.name) return answer;
    const path = String(pattern).slice(0, String(pattern).lastIndexOf('/') + 1) + file.name;
    return { Files: { ...answer.Files, File: { ...file, path } } };
  };

  return (page, options, outputType) => {
    const name = PAGE.exec(page)?.[1].toLowerCase();
    if (!name) return undefined;
    const notThere = (path: unknown) => () => {
      throw { Response: { Error: { message: `File not found: ${path}`, code: NOT_KEPT_CODE } } };
    };
    if (name === 'getfile') return readFile(options, outputType).catch(notThere(options.file));
    if (name === 'browsepath') return search(options).catch(notThere(options.search_pattern));
    if (name === 'getldr') return ask(page, options).catch(notThere(options.sld));
    return ask(page, options).then(async (answer) => {
      const kept = answer?.Layers?.Layer ? undefined : await keptDescription(String(options.layers));
      if (kept) return { Layers: { Layer: kept } };
      if (!answer?.Layers?.Layer) throw new Error(`The device does not know the layers ${options.layers}`);
      return answer;
    });
  };
}
