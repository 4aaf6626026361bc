import { isOnline } from '../../platform/shell/network.ts';
import { callSafely } from '../util/call-safely.ts';
import { error as logError } from '../util/log.ts';
import { resolveFolderAliases } from '../util/texts.ts';
import type { ProxiedConnection } from './query-proxy.ts';
import type { ConnectionSpeed, IConnection, RequestError, RequestParameters } from './types.ts';
import { isOffline, isTimeout } from './types.ts';

type MeasuredConnection = IConnection & Pick<ProxiedConnection, 'request'>;

export type SpeedCallback = (result: ConnectionSpeed | null, error?: RequestError) => void;

/** Milliseconds. */
const DEFAULT_INTERVAL = 30_000;

const OFFLINE: Readonly<ConnectionSpeed> = { online: false, bps: 0, kbps: 0, mbps: 0 };

function speedOf(answer: unknown, milliseconds: number): ConnectionSpeed {
  const bps = ((JSON.stringify(answer) ?? '').length * 8) / (milliseconds / 1000);
  return { online: true, bps, kbps: bps / 1024, mbps: bps / 1024 / 1024 };
}

/**
 * Measures how fast the line to the data service is, by the time a small file takes. One result serves every caller
 * for a while, and callers that ask during a measurement share it.
 */
export class SpeedCheck {
  private readonly connection: MeasuredConnection;
  private readonly interval: number;
  private lastResult: ConnectionSpeed | null = null;
  private lastTime = -1;
  private isRunning = false;
  private waiting: SpeedCallback[] = [];

  /** `interval`: the least time between two measurements, in milliseconds. */
  constructor(connection: MeasuredConnection, interval?: number | null) {
    this.connection = connection;
    this.interval = interval || DEFAULT_INTERVAL;
  }

  /** With `maxAge`, in milliseconds, no older result is good enough. */
  check(params: RequestParameters | null | undefined, callback?: SpeedCallback): void {
    if (this.isRunning && callback) {
      this.waiting.push(callback);
      return;
    }
    if (!isOnline()) {
      this.remember({ ...OFFLINE });
      this.answer(callback, [this.lastResult], [null, new Error('Error: Bad Network Connection.')]);
      return;
    }
    const { maxAge = this.interval, ...asked } = params ?? {};
    // A line comes back sooner than it changes its speed.
    const longest = this.lastResult?.online ? maxAge : Math.min(maxAge, this.interval);
    if (this.lastResult && performance.now() - this.lastTime <= longest) {
      const tooMany = new Error('Error: Too many simultaneous requests.');
      this.answer(callback, [this.lastResult], [null, tooMany]);
      return;
    }
    this.measure(asked, callback);
  }

  private measure(params: RequestParameters, callback?: SpeedCallback): void {
    const service = params.service || 'getfile.aspx';
    delete params.service;
    const request: RequestParameters = {
      file: 'PUBLIC_FOLDER/ConnectionSpeedTestFile.json',
      timeout: 10_000,
      method: 'POST',
      output: 'JSON',
      ...params,
    };
    request.file = resolveFolderAliases(request.file, this.connection);
    const start = performance.now();
    this.isRunning = true;
    // Otherwise the device could answer, which keeps this file too.
    this.connection.request(
      service,
      request,
      (answer) => {
        this.isRunning = false;
        this.remember(speedOf(answer, performance.now() - start));
        this.answer(callback, [this.lastResult]);
      },
      (error) => {
        this.isRunning = false;
        this.answerFailure(callback, error);
      },
    );
  }

  private answerFailure(callback: SpeedCallback | undefined, error: RequestError): void {
    if (error && !isTimeout(error) && !isOffline(error)) {
      this.lastResult = null;
      this.lastTime = 0;
      logError(error);
      this.answer(callback, [null, error]);
      return;
    }
    this.remember({ ...OFFLINE });
    this.answer(callback, [this.lastResult], error ? [this.lastResult] : [null, error]);
  }

  private remember(result: ConnectionSpeed): void {
    this.lastResult = result;
    this.lastTime = performance.now();
  }

  /** Answers the caller, then those who waited, the newest first. */
  private answer(
    callback: SpeedCallback | undefined,
    answer: Parameters<SpeedCallback>,
    answerForWaiting = answer,
  ): void {
    const waiting = this.waiting.splice(0).reverse();
    callSafely(callback, ...answer);
    for (const waitingCallback of waiting) callSafely(waitingCallback, ...answerForWaiting);
  }
}
