import { type IConnection, listOf } from '../../foundation/connection/types.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { resolveFolderAliases } from '../../foundation/util/texts.ts';
import { IOFileManager } from './file-manager.ts';

type Stage = 'WAITING' | 'RUNNING' | 'DONE';

interface CachingState {
  downloading: Stage;
  unpacking: Stage;
  updating: Stage;
}

type Folders = { [alias: string]: any } | null | undefined;

/** The file that names all files to keep, in its JSON form. */
interface CacheConfiguration {
  Layers?: { fileList?: { file?: { name: string } | { name: string }[] } };
}

/** How often a folder's name may lead to another one. */
const DEPTH = 10;

function resolveName(name: string, connection: IConnection, folders: Folders): string {
  let resolved = name;
  for (let depth = 0; depth < DEPTH && resolved.includes('$('); depth++) {
    resolved = resolveFolderAliases(resolved, connection, null, folders) ?? resolved;
  }
  return resolved;
}

/** Brings all files to the device that the cache configuration names, so that they can be read without a network. */
class CacheManager {
  /** Address of the server that has the files, with "/" at its end. */
  _domainName = '';
  _mapComp: CacheConfiguration | null = null;
  _fileList: { file: string }[] = [];
  _fileManager = new IOFileManager();
  /** Notified with the state after each of its changes. */
  readonly executed = new QelEvent<CachingState>();
  private readonly state: CachingState = {
    downloading: 'WAITING',
    unpacking: 'WAITING',
    updating: 'WAITING',
  };

  private lastRun: Promise<unknown> = Promise.resolve();
  private lastList: Parameters<CacheManager['run']> | null = null;

  /**
   * Brings all files that the configuration names, after whatever is on its way. Tells whether the server has answered for each
   * file.
   */
  run(mapCompFilePath: string, knownFolderLocs: Folders, connectionObj: IConnection): Promise<boolean> {
    this.lastList = [mapCompFilePath, knownFolderLocs, connectionObj];
    const run = this.lastRun.then(async () => {
      await new Promise<void>((resolve, reject) =>
        this.getMapComposition(mapCompFilePath, knownFolderLocs, connectionObj, resolve, reject),
      );
      await new Promise<void>((resolve, reject) =>
        this.cacheMapConfigurations(knownFolderLocs, connectionObj, resolve, reject),
      );
      this.dispose();
      return this._fileManager.unanswered === 0;
    });
    this.lastRun = run.catch(() => {});
    return run;
  }

  /** Does the last run again. */
  async runAgain(): Promise<boolean> {
    return this.lastList ? this.run(...this.lastList) : true;
  }

  /** Fetches the configuration, and reads what is on the device then: without a network, the copy of an earlier start. */
  getMapComposition(
    mapCompFilePath: string,
    knownFolderLocs: Folders,
    connectionObj: IConnection,
    setupComplete?: () => void,
    errorCallback?: (failure: unknown) => void,
  ): void {
    const path = resolveFolderAliases(mapCompFilePath, connectionObj, null, knownFolderLocs);
    const fail = (failure: unknown) => {
      logError(failure);
      callSafely(errorCallback, failure);
    };
    const take = (configuration: CacheConfiguration) => {
      this._mapComp = configuration;
      if (!configuration?.Layers?.fileList) {
        callSafely(errorCallback, {
          message: 'Map Compsition does not exist or does not contain a file list.',
        });
        return;
      }
      this._fileManager = new IOFileManager();
      callSafely(setupComplete);
    };
    this._fileManager.completeEvent.addCallback(() => {
      this._fileManager.dispose();
      connectionObj.getFile({ file: path, output: 'json' }, take, fail);
    });
    this._fileManager.download({ fileList: [{ file: path }], domainName: this._domainName }, [path]);
  }

  cacheMapConfigurations(
    knownFolderLocs: Folders,
    connectionObj: IConnection,
    successCallback?: () => void,
    errorCallback?: (message: string) => void,
  ): void {
    const fileList = this._mapComp?.Layers?.fileList;
    if (!fileList) {
      callSafely(errorCallback, 'No files are available for this user to cache.');
      return;
    }
    this._fileList = listOf(fileList.file).map(({ name }) => ({
      file: resolveName(name, connectionObj, knownFolderLocs),
    }));
    const manager = this._fileManager;
    manager.beginUpdate.addCallback(() => {
      const isDownloading = this.state.downloading === 'RUNNING';
      this.change(isDownloading ? { downloading: 'DONE', unpacking: 'RUNNING' } : { unpacking: 'DONE' });
    });
    manager.dlComplete.addCallback(() => {
      const { unpacking } = this.state;
      this.change({
        downloading: 'DONE',
        ...(unpacking === 'RUNNING' && { unpacking: 'DONE', updating: 'RUNNING' }),
        ...(unpacking === 'WAITING' && { unpacking: 'RUNNING' }),
      });
    });
    manager.completeEvent.addCallback(() => {
      this.change({ downloading: 'DONE', unpacking: 'DONE', updating: 'DONE' });
      callSafely(successCallback);
    });
    this.change({ downloading: 'RUNNING' });
    manager.download({ fileList: this._fileList, domainName: this._domainName }, this._fileList.slice());
  }

  private change(stages: Partial<CachingState>): void {
    Object.assign(this.state, stages);
    this.executed._notify(this.state);
  }

  dispose(): void {
    this._fileManager.dispose();
  }
}

export const FileCacheManager = new CacheManager();
