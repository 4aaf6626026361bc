import type { FileSource } from '../../foundation/connection/types.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { NamedEvents } from '../../foundation/events/named-callbacks.ts';
import { appRegistry } from '../../foundation/registries/application-objects.ts';
import { error } from '../../foundation/util/log.ts';
import { getName } from '../../foundation/util/map-element.ts';
import { endsWith } from '../../foundation/util/texts.ts';
import type { ComposedMap } from './composition.ts';
import { compositionFile, compositionSearch } from './composition-requests.ts';
import { readComposition } from './composition-text.ts';

type LoaderStatus = 'READY' | 'LOADING' | 'LOADED';

/** A file as the data service lists it, with the folder that was searched. */
interface FoundFile {
  /** Inside the folder. */
  path: string;
  folder: string;
  fullPath: string;
}

interface CompositionEvents {
  /** The folders in which it will look. */
  onInit(event: { mapName: string; initialFolderLocations: string[] }): void;
}

/** Finds the default map composition in the folders where it may lie, and loads it in place of what the map shows. */
export class MapViewComponent extends NamedEvents<CompositionEvents> {
  static readonly FILE_EXTENSION = 'xml';

  /** Notified just before the file is read. */
  readonly mapCompositionLoading = new QelEvent<{ cancel: boolean }>();
  /** Notified with whether the map has the composition. */
  readonly mapCompositionLoaded = new QelEvent<boolean>();

  private status: LoaderStatus = 'READY';
  private currentMapView: { path?: string; folder?: string } = {};
  private readonly pattern: string;

  /** Of the table's folders, in its order, those up to the default folder are searched. */
  constructor(
    private readonly map: ComposedMap,
    private readonly connection: FileSource,
    private readonly defaultFolder: string,
    private readonly defaultMapName: string,
    _identifyCommand?: unknown,
    searchPattern?: string | null,
    private readonly folders: Record<string, string> = {},
  ) {
    super();
    const pattern = searchPattern ?? 'MapCompositions';
    this.pattern = pattern && !endsWith(pattern, '/') ? `${pattern}/` : pattern;
  }

  /** Searches and loads; `mapCompositionLoaded` tells the outcome. */
  init(): void {
    const folders = this.searchedFolders();
    this.notify('onInit', { mapName: getName(this.map), initialFolderLocations: folders.slice() });
    this.search(folders);
  }

  private searchedFolders(): string[] {
    const folders = Object.values(this.folders);
    const end = folders.indexOf(this.defaultFolder);
    return end < 0 ? [...folders, this.defaultFolder] : folders.slice(0, end + 1);
  }

  private search([folder, ...others]: string[]): void {
    if (folder === undefined) {
      error('The MapComposition is not found!');
      this.mapCompositionLoaded._notify(false);
      return;
    }
    const searchNext = () => this.search(others);
    const pattern = `${this.pattern}${this.defaultMapName}.${MapViewComponent.FILE_EXTENSION}`;
    this.connection.getJson(
      'BrowsePath.aspx',
      compositionSearch(folder, pattern),
      (answer: any) => {
        const [file] = [answer?.Files?.File].flat();
        if (file) this.loadFile({ ...file, folder, fullPath: `${folder}/${file.path}` });
        else searchNext();
      },
      searchNext,
    );
  }

  private loadFile({ path, folder, fullPath }: FoundFile): void {
    this.mapCompositionLoading._notify({ cancel: false });
    const before = this.status;
    this.status = 'LOADING';
    this.currentMapView = { path, folder };
    const question = compositionFile(fullPath, appRegistry());
    appRegistry()?.addObject('mapCompositionFile', question.file, true);
    const fail = () => {
      this.status = before;
      this.mapCompositionLoaded._notify(false);
    };
    this.connection.getFile(question, (text) => this.show(text, fail), fail);
  }

  /** What the map shows goes only for something that can take its place. */
  private show(text: unknown, fail: () => void): void {
    if (typeof text !== 'string' || !readComposition(text)) {
      error(`The map composition ${this.currentMapView.path} can not be read.`);
      fail();
      return;
    }
    const { map } = this;
    for (const layer of map.qelLayers.filter(({ isPersistent }) => !isPersistent).reverse()) {
      map.removeEntity(layer);
    }
    // Layers that still wait for their connection belong to what is replaced.
    map.layersNotLoaded?.splice(0);
    const finish = () => {
      this.status = 'LOADED';
      this.mapCompositionLoaded._notify(true);
    };
    map.load(text, finish, fail);
  }

  /** Where the composition on the map was found. */
  getCurrentMapView(): { path?: string; folder?: string } {
    return this.currentMapView;
  }

  getStatus(): LoaderStatus {
    return this.status;
  }

  // Whoever wires components by event name finds these; there is nothing to do for them here.

  refresh(_folders?: unknown): void {}

  handleonrefresh(_folders?: unknown): void {}

  handleonclick(_event?: unknown): void {}

  /** No list of recently used compositions is kept. */
  getMRU(): undefined {
    return undefined;
  }
}
