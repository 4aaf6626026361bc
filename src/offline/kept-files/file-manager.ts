import { QelEvent } from '../../foundation/events/event.ts';
import { debug, error as logError } from '../../foundation/util/log.ts';
import { OversizedArchive } from './archive.ts';
import { type CacheEntry, deviceCache } from './device-cache.ts';
import { type DownloadResult, FileDownloader } from './file-downloader.ts';
import { type ListedFile, listedFile, rowsOfDownload } from './file-rows.ts';

interface DownloadList {
  fileList: { file: string; output?: string }[];
  /** The address of the server, with "/" at its end. */
  domainName: string;
}

type OpenFile = string | { file: string };

/** A file whose rows are on their way into the cache. */
interface Arrived {
  address: string;
  modified: string | null;
  /** Its key, when it is an archive. */
  archive?: string;
}

/** Whether a gateway has answered with a page of its own where a file of another kind was asked for. */
function isForeignPage({ type }: ListedFile, data: ArrayBuffer): boolean {
  if (!/^(xml|json|zip)$/i.test(type)) return false;
  const beginning = new TextDecoder().decode(data.slice(0, 200));
  return /^\s*<(!doctype html|html)\b/i.test(beginning);
}

/** Downloads a list of files, all at once, and stores them on the device in batches. */
export class IOFileManager {
  /** Messages on how it goes. */
  readonly displayMessageEventHandler = new QelEvent<string>();
  /** Every file has come, or will not. */
  readonly dlComplete = new QelEvent<void>();
  /** The first rows are written. */
  readonly beginUpdate = new QelEvent<void>();
  /** Nothing is left to do; notified once for each list. */
  readonly completeEvent = new QelEvent<void>();

  /** Files for which no answer came, as on a line that has broken. */
  unanswered = 0;

  private readonly logFile: string;
  private readonly bucketSize: number;
  private rows: CacheEntry[] = [];
  private arrived: Arrived[] = [];
  private writes: Promise<void>[] = [];
  private hasWritten = false;

  constructor({
    logFile = 'Default_DownloadLog.txt',
    bucketSize = 100,
  }: { logFile?: string; bucketSize?: number } = {}) {
    this.logFile = logFile;
    this.bucketSize = bucketSize;
  }

  /** Takes each file off the check list when it is done with. */
  async download(params?: Partial<DownloadList> | null, checkList: OpenFile[] = []): Promise<void> {
    const message = 'Start IO Downloading';
    debug(message);
    this.displayMessageEventHandler._notify(message);
    const { fileList = [], domainName = '' } = params ?? {};
    const isList = Array.isArray(fileList);
    if (!isList) logError('File List is invalid');
    const downloader = new FileDownloader(this.logFile);
    const files = isList ? fileList.map(({ file }) => listedFile(String(file))) : [];
    await Promise.all(
      files.map(async (file) => {
        await this.fetch(downloader, file, domainName);
        const index = checkList.findIndex(
          (open) => (typeof open === 'string' ? open : open?.file) === file.key,
        );
        if (index >= 0) checkList.splice(index, 1);
      }),
    );
    this.dlComplete._notify();
    this.store(downloader);
    await Promise.all(this.writes);
    this.completeEvent._notify();
  }

  /** What is unchanged, missing or out of reach stays as it was stored before. */
  private async fetch(downloader: FileDownloader, file: ListedFile, domainName: string): Promise<void> {
    const address = domainName + file.filePath;
    // The rows may have been deleted since.
    const isStored = await new Promise<boolean>((heard) =>
      deviceCache.get('browsepath', file.key, null, (listing) => heard(listing !== undefined)),
    );
    const result = await new Promise<DownloadResult>((heard) =>
      downloader.download(address, '', { ...file, isStored }, heard, heard),
    );
    const isArchive = /^zip$/i.test(file.type);
    if (result.code === 304 && isArchive && !result.isRefused) deviceCache.confirmArchive(file.key);
    if (result.code === 0 || result.code >= 500) this.unanswered++;
    if (!result.data) return;
    if (isForeignPage(file, result.data)) {
      this.unanswered++;
      logError(`In place of the file ${file.key} came a page of somebody on the way.`);
      return;
    }
    try {
      const rows = await rowsOfDownload({ ...file, type: result.type ?? file.type }, result.data);
      for (const row of rows) this.rows.push(row);
      this.arrived.push({
        address,
        modified: result.modified ?? null,
        archive: isArchive ? file.key : undefined,
      });
    } catch (failure) {
      logError(`The file ${file.key} can not be read: ${(failure as Error).message}`);
      if (failure instanceof OversizedArchive) {
        downloader.writeLog({ [address]: { Path: '', Modified: result.modified ?? null, IsRefused: true } });
      }
    }
    if (this.rows.length >= this.bucketSize) this.store(downloader);
  }

  /** Only what is stored counts as downloaded. */
  private store(downloader: FileDownloader): void {
    if (this.rows.length === 0) return;
    const rows = this.rows.splice(0);
    const arrived = this.arrived.splice(0);
    const write = new Promise<void>((done) => {
      deviceCache.setBulk(rows, (failure) => {
        if (!failure) {
          if (!this.hasWritten) this.beginUpdate._notify();
          this.hasWritten = true;
          for (const { archive } of arrived) if (archive) deviceCache.confirmArchive(archive);
          const entries = arrived.map(({ address, modified }) => [address, { Path: '', Modified: modified }]);
          downloader.writeLog(Object.fromEntries(entries));
        }
        done();
      });
    });
    this.writes.push(write);
  }

  dispose(): void {
    this.displayMessageEventHandler.clear();
    this.completeEvent.clear();
  }
}
