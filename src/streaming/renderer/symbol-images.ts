import {
  errorMessage,
  type IConnection,
  type IRemoteConnection,
  isOwnRefusal,
} from '../../foundation/connection/types.ts';
import type { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { Connections, keptText } from '../../foundation/registries/connections.ts';
import { tellSlip } from '../../foundation/util/author-slip.ts';
import { error } from '../../foundation/util/log.ts';
import { resolveFolderAliases } from '../../foundation/util/texts.ts';
import { fetchPicture, keptPicture } from '../../offline/kept-files/kept-pictures.ts';
import { workAhead } from '../../platform/line/spare-work.ts';
import { ValueMap } from '../../records/field-table.ts';
import type { RenderingProperties, Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import { type PlainSvg, plainSvg } from './plain-svg.ts';
import { EndlessSymbol } from './symbol-work.ts';

/** The image of a symbol; one that was made of an SVG text keeps it. */
export interface SymbolImage extends HTMLImageElement, Partial<PlainSvg> {}

/** Symbols that are loaded, for all layers of the page. */
export const cachedImgUrl = new ValueMap<SymbolImage>();

/** The texts of SVG files, by their path. */
const svgTexts = new Map<string, Promise<string>>();

const isSvg = (path: string) => /\.svg$/i.test(path);

/** A symbol of one colour is one image, however many records show it. */
export function symbolKey(symbolizer: Symbolizer): string {
  const path = String(symbolizer.renderingProperty.IMAGE);
  return (isSvg(path) ? symbolizer.serialize() : path).toLowerCase();
}

/** Where symbols come from. */
export interface SymbolSource {
  connection: IConnection | null | undefined;
  applicationObjects: ObjectRegistry | null;
  /** The file that names the symbol. */
  styleFile?: string;
}

/** Loads the image of a symbolizer. Who wants the same one meanwhile should wait for this one. */
export async function loadSymbol(symbolizer: Symbolizer, source: SymbolSource): Promise<SymbolImage> {
  const { IMAGE } = symbolizer.renderingProperty;
  const connection = source.connection ?? Connections.MX;
  if (!connection) throw new Error(`Symbol "${IMAGE}": there is no connection`);
  const key = symbolKey(symbolizer);
  const image = isSvg(IMAGE)
    ? await loadSvg(svgPath(String(IMAGE), connection, source.applicationObjects), symbolizer, connection)
    : await loadPicture(String(IMAGE).toLowerCase(), connection);
  cachedImgUrl[key] = image;
  return image;
}

/** What the device keeps shows at once; whether there is a newer one, the next start will know. */
async function loadPicture(path: string, connection: IConnection): Promise<SymbolImage> {
  const address = connection.finalizeUrl(
    `${connection.getBaseUrl()}GetImage.aspx?format=png&quality=10&file=${encodeURIComponent(path)}`,
    true,
  );
  const fetchAndKeep = async () => {
    const { data, keep } = await fetchPicture(address, path);
    const image = await loadImage(data);
    keep();
    return image;
  };
  const kept = await keptPicture(path);
  const image = kept && (await loadImage(kept).catch(() => null));
  if (!image) return fetchAndKeep();
  workAhead(() => fetchAndKeep().catch(() => {}));
  return image;
}

async function loadImage(address: string): Promise<SymbolImage> {
  const image = new Image();
  image.crossOrigin = 'use-credentials';
  await new Promise((resolve, reject) => {
    image.onload = resolve;
    image.onerror = () => reject(new Error('Error loading image.'));
    image.src = address;
  });
  return image;
}

/** Of the aliases only those in lower case are known, since paths are compared without regard to case. */
function svgPath(image: string, connection: IConnection, registry: ObjectRegistry | null): string {
  const path = image.toLowerCase().replace(/\$\(public_folder\)\/?/g, 'public_folder/');
  return resolveFolderAliases(path, connection, registry).replace(/%20/g, ' ');
}

/** What the device keeps needn't be waited for. */
async function readSvg(path: string, connection: IConnection): Promise<string> {
  const kept = await keptText(connection as IRemoteConnection, path);
  return (
    kept ??
    new Promise((resolve, reject) => connection.getJson('getfile.aspx', { file: path }, resolve, reject))
  );
}

async function loadSvg(path: string, symbolizer: Symbolizer, connection: IConnection): Promise<SymbolImage> {
  let text = svgTexts.get(path);
  if (!text) {
    text = readSvg(path, connection);
    svgTexts.set(path, text);
  }
  try {
    const svg = colourSvg(await text, symbolizer.renderingProperty);
    const address = URL.createObjectURL(new Blob([svg.svgXml], { type: 'image/svg+xml' }));
    try {
      return Object.assign(await loadImage(address), svg);
    } finally {
      URL.revokeObjectURL(address);
    }
  } catch (failure) {
    if (!(failure instanceof EndlessSymbol)) svgTexts.delete(path);
    throw failure;
  }
}

/**
 * The drawing of a symbol, made anew of what can do no harm. The fill colour goes to the shapes that say in their "overrides"
 * that they take one.
 */
export function colourSvg(text: string, { FILL_COLOR }: RenderingProperties): PlainSvg {
  if (typeof text !== 'string') throw new Error('Symbol: the answer is no text');
  const overrides = new Map<string, string>();
  if (typeof FILL_COLOR === 'string' && FILL_COLOR) {
    overrides.set('fill', `#${FILL_COLOR.slice(-6)}`);
    const opacity = FILL_COLOR.length > 8 ? Number.parseInt(FILL_COLOR.slice(1, 3), 16) / 255 : 0;
    if (opacity) overrides.set('fill-opacity', String(opacity));
  }
  return plainSvg(text, overrides);
}

interface Waiting {
  draw: (image: SymbolImage) => void;
  /** There is no image. */
  leave: () => void;
}

/** The records of one renderer that wait for their symbols. */
export class WaitingSymbols {
  private readonly lists = new Map<string, Waiting[]>();

  /** @param whenLost a symbol couldn't be had; it is asked for again when somebody wants it */
  constructor(
    private readonly whenDrawn: () => void,
    private readonly whenLost: () => void,
  ) {}

  /** Nobody waits any more. What is on its way is kept for the next who want it. */
  cancel(): void {
    for (const list of this.lists.values()) list.length = 0;
  }

  /** The last one that came is drawn first. */
  wait(symbolizer: Symbolizer, source: SymbolSource, waiting: Waiting): void {
    const key = symbolKey(symbolizer);
    const known = this.lists.get(key);
    if (known) {
      known.push(waiting);
      return;
    }
    const list = [waiting];
    this.lists.set(key, list);
    loadSymbol(symbolizer, source).then(
      (image) => {
        this.lists.delete(key);
        for (const { draw } of list.reverse()) draw(image);
        this.whenDrawn();
      },
      (failure) => {
        const { IMAGE } = symbolizer.renderingProperty;
        if (isOwnRefusal(failure))
          tellSlip(
            source.styleFile ?? 'A style',
            `The symbol "${IMAGE}" can not be had: ${errorMessage(failure)}.`,
            'Its records are not drawn.',
          );
        else error(`The symbol "${IMAGE}" can not be loaded: ${errorMessage(failure)}`);
        this.lists.delete(key);
        for (const { leave } of list) leave();
        if (!(failure instanceof EndlessSymbol)) this.whenLost();
      },
    );
  }
}
