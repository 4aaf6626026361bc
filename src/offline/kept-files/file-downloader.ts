import { errorMessage } from '../../foundation/connection/types.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { warn } from '../../foundation/util/log.ts';
import { silenceLimit } from '../../platform/line/limits.ts';
import { takeLine } from '../../platform/line/line.ts';
import { SilenceWatch } from '../../platform/line/silence-watch.ts';
import { canKeepFiles, type KeptFile, openKeptFile } from '../../platform/shell/files.ts';

/** What is known of each downloaded file, by its address. */
interface DownloadLog {
  [address: string]: {
    Path: string;
    Modified: string | null;
    /** It was too large to be stored. Only a newer one is fetched again. */
    IsRefused?: boolean;
  };
}

/** How a download ended, with everything that its caller has given along. */
export interface DownloadResult {
  [given: string]: any;
  /** The HTTP status; 0 without an answer, -1 when nothing could be asked. */
  code: number;
  data?: ArrayBuffer;
  /** The answer's content type. */
  type?: string;
  /** When the file was last changed, in the words of its server. */
  modified?: string | null;
  /** What is unchanged was refused when it came, and is not on the device. */
  isRefused?: boolean;
  errorMessage?: string;
}

interface Fetched {
  answer: Response;
  /** Missing when the answer broke off. */
  data: ArrayBuffer | undefined;
  isRefused: boolean;
}

const bytesOf = (answer: Response) => answer.arrayBuffer().catch(() => undefined);

type ResultCallback = (result: DownloadResult, isThere?: false) => void;

/**
 * Fetches files of a server, and only those that have changed since they were stored. For that, a log on the device tells
 * when each was changed; a browser has no place for it, and fetches all.
 */
export class FileDownloader {
  private file: Promise<KeptFile> | undefined;
  private lastWrite: Promise<unknown> = Promise.resolve();

  constructor(private readonly logFileName = 'downloadLog.txt') {}

  /** Fetches one file. With `isStored` false in the parameters it is wanted in any case. */
  download(
    source: string,
    _path: string,
    params: { [given: string]: any } | null | undefined,
    successCallback?: ResultCallback,
    errorCallback?: ResultCallback,
  ): void {
    const fail = (code: number, message: string, isRefused?: boolean) => {
      const result = { ...params, code, errorMessage: message, isRefused };
      if (code === 404 || code === 0) callSafely(errorCallback, result, false);
      else callSafely(errorCallback, result);
    };
    this.fetch(source, params?.isStored !== false).then(
      ({ answer, data, isRefused }) => {
        if (answer.status === 304) fail(304, 'File is existed and up-to-date.', isRefused);
        else if (answer.status !== 200) fail(answer.status, answer.statusText);
        else if (!data) fail(0, 'The answer broke off.');
        else {
          const { headers } = answer;
          callSafely(successCallback, {
            ...params,
            code: 200,
            data,
            type: headers.get('Content-Type') ?? '',
            modified: headers.get('Last-Modified'),
          });
        }
      },
      (failure) => fail(0, errorMessage(failure)),
    );
  }

  private async fetch(source: string, isStored: boolean): Promise<Fetched> {
    const { Modified, IsRefused = false } = (await this.entries())[source] ?? {};
    const modified = isStored || IsRefused ? Modified : null;
    const leaveLine = takeLine('ahead', source);
    const watch = new SilenceWatch(silenceLimit('ahead'));
    try {
      const answer = await fetch(source, {
        headers: modified ? { 'If-Modified-Since': modified } : undefined,
        cache: 'no-cache',
        credentials: 'omit',
        // The map and whatever the user wants come first.
        priority: 'low',
        signal: watch.signal,
      });
      const data = answer.status === 200 ? await bytesOf(watch.follow(answer)) : undefined;
      return { answer, data, isRefused: IsRefused };
    } finally {
      watch.end();
      leaveLine();
    }
  }

  private async entries(): Promise<DownloadLog> {
    try {
      const file = await this.openLog();
      return file ? this.parse(await file.read()) : {};
    } catch (failure) {
      warn(failure);
      return {};
    }
  }

  /** A log that can't be read begins anew: all files are fetched once more. */
  private parse(text: string): DownloadLog {
    try {
      return text.trim() ? JSON.parse(text) : {};
    } catch {
      warn(`log is not a valid json format: ${text}`);
      return {};
    }
  }

  private async openLog(): Promise<KeptFile | undefined> {
    if (!canKeepFiles()) return undefined;
    this.file ??= openKeptFile(this.logFileName);
    try {
      return await this.file;
    } catch (failure) {
      this.file = undefined;
      throw failure;
    }
  }

  /** Gives the text of the log; nothing where there can't be one. */
  readLog(successCallback?: (text?: string) => void, errorCallback?: (failure: unknown) => void): void {
    this.openLog()
      .then((file) => file?.read())
      .then(successCallback, errorCallback);
  }

  /** Adds to the log, in the order in which this is called. */
  writeLog(
    value: DownloadLog,
    successCallback?: () => void,
    errorCallback?: (message: string) => void,
  ): void {
    if (!canKeepFiles()) {
      callSafely(errorCallback, 'Not support in Desktop version');
      return;
    }
    this.lastWrite = this.lastWrite.then(async () => {
      try {
        const file = (await this.openLog())!;
        await file.write(JSON.stringify({ ...this.parse(await file.read()), ...value }));
      } catch (failure) {
        warn(failure);
        callSafely(errorCallback, 'cannot write to log file');
        return;
      }
      callSafely(successCallback);
    });
  }
}
