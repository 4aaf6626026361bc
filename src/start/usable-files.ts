import {
  type ErrorCallback,
  type FileSource,
  isUnanswered,
  type RequestError,
  type RequestParameters,
  type SuccessCallback,
} from '../foundation/connection/types.ts';
import { tellSlip } from '../foundation/util/author-slip.ts';
import { compositionFault } from '../map/composition/composition-text.ts';
import { showToast } from '../platform/widgets/toast.ts';
import { startFiles } from './start-files.ts';

/** The files that no start can do without, and what they are to the user. */
const NEEDED = { MapComposition: 'map', AppConfig: 'app’s set-up' };

/**
 * In place of a map composition or an app configuration that somebody has broken or deleted comes the last one that could be read, so that nobody
 * on site is left without the app.
 */
export class UsableFiles implements FileSource {
  private readonly usable = new Map<keyof typeof NEEDED, unknown>();
  private readonly replaced = new Set<keyof typeof NEEDED>();

  constructor(
    private readonly connection: FileSource,
    private readonly userId: string | null,
    /** The last question for where the map composition is. */
    private readonly lastSearch: RequestParameters,
  ) {}

  getJson(page: string, params: RequestParameters, success?: SuccessCallback, error?: ErrorCallback): void {
    const { folder_name, search_pattern } = this.lastSearch;
    const isLastSearch = params.folder_name === folder_name && params.search_pattern === search_pattern;
    // Whoever reads a deleted one gets the last one that there was.
    const take = async (answer: any) => {
      const isGone = !answer?.Files?.File && (await this.findFormer('MapComposition')) !== undefined;
      success?.(isGone ? { Files: { File: { path: search_pattern } } } : answer);
    };
    this.connection.getJson(page, params, isLastSearch ? take : success, error);
  }

  /** Only map compositions are asked for as texts. */
  getFile(params: RequestParameters, success?: SuccessCallback, error?: ErrorCallback): void {
    const isComposition = params.outputFormat === 'string';
    const take = async (content: unknown) => {
      const fault = compositionFault(content);
      const usable = await this.orFormer('MapComposition', fault ? undefined : content);
      if (fault && usable) tellSlip(String(params.file), fault, 'The map is the one before.');
      // Whoever reads a broken one says what follows from that.
      success?.(usable ?? content);
    };
    const refuse = async (failure: RequestError) => {
      const usable = isUnanswered(failure) ? undefined : await this.orFormer('MapComposition', undefined);
      if (usable) success?.(usable);
      else error?.(failure);
    };
    this.connection.getFile(params, isComposition ? take : success, isComposition ? refuse : error);
  }

  /** The content of such a file, or for none the last one that there was. */
  async orFormer<Content>(
    name: keyof typeof NEEDED,
    content: Content | undefined,
  ): Promise<Content | undefined> {
    if (content !== undefined) {
      this.usable.set(name, content);
      return content;
    }
    const former = await this.findFormer(name);
    if (former !== undefined) this.replaced.add(name);
    return former;
  }

  private async findFormer(name: keyof typeof NEEDED): Promise<any> {
    return this.usable.get(name) ?? (await startFiles.read(this.placeOf(name)));
  }

  /** Apart from the other kept files, which follow the data service also into its mistakes. */
  private placeOf(name: string): string {
    return `LastUsable/${this.userId}/${name}`;
  }

  /** Keeps them for later starts, and tells the user what has not come. */
  async keep(): Promise<void> {
    for (const name of this.replaced)
      showToast(`Your ${NEEDED[name]} can’t be read now. You have it as it was before.`);
    this.replaced.clear();
    for (const [name, content] of this.usable) {
      if (JSON.stringify(await startFiles.read(this.placeOf(name))) !== JSON.stringify(content))
        startFiles.write(this.placeOf(name), content);
    }
  }
}
