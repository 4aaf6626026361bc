import { isDeviceOnline, isSwitchedOnline, switchOnline } from '../foundation/connection/connectivity.ts';
import {
  type ErrorCallback,
  type FileSource,
  isUnanswered,
  type RequestError,
  type RequestParameters,
  type SuccessCallback,
} from '../foundation/connection/types.ts';
import { warn } from '../foundation/util/log.ts';
import { pageStorage } from '../foundation/util/page-storage.ts';
import { isServiceInReach } from './reach.ts';

/** Milliseconds for which the start waits for an answer, and asks again when none comes. */
export const START_PATIENCE = 15_000;

/** Milliseconds between two tries. */
const PAUSE = 1000;

/** Milliseconds of silence after which a question is sent a second time: one lost packet must not end the start. */
const SILENCE = 6000;

/** Milliseconds without any answer after which the service is asked whether it is there at all. */
const QUIET = 1500;

/** The place in local storage for what the last start has asked. */
const LAST_START = 'QuestionsOfLastStart';

/** The page "" stands for a file. */
type Question = [page: string, params: RequestParameters];

type Ask = (success: SuccessCallback, error: ErrorCallback) => void;

/** Takes whatever answer comes first. */
function askInsistently(ask: Ask): Promise<any> {
  return new Promise((resolve, reject) => {
    let open = 0;
    const askOnce = () => {
      open += 1;
      ask(
        (answer) => {
          clearTimeout(second);
          resolve(answer);
        },
        (failure) => {
          open -= 1;
          if (open > 0 && isUnanswered(failure)) return;
          clearTimeout(second);
          reject(failure);
        },
      );
    };
    const second = setTimeout(askOnce, SILENCE);
    askOnce();
  });
}

/**
 * The connection as the app's start reads its files through it. What is known before its turn is sent early, so that on
 * a slow line many questions travel together; whoever asks in turn gets the answer that is there already. What got no
 * answer is asked again for a while. When the start is over, everything goes straight to the connection.
 */
export class StartReads implements FileSource {
  /** The last read that was given up without an answer: why a step of the start has failed. */
  unanswered: RequestError | undefined;
  private answers: Map<string, Promise<any>> | null = new Map();
  /** In the order in which somebody has waited for their answers. */
  private readonly awaited = new Map<string, Question>();
  private open = 0;
  private lastAnswer = 0;
  private watching: ReturnType<typeof setInterval> | undefined;
  private fallSilent = () => {};
  /** Resolves when the data service has fallen silent. From then on, the device answers in its place. */
  readonly silence = new Promise<void>((resolve) => {
    this.fallSilent = resolve;
  });

  constructor(
    private readonly connection: FileSource,
    /** Whether the device keeps enough to go on with. */
    private readonly canDoWithout: () => boolean = () => false,
  ) {}

  getJson(page: string, params: RequestParameters, success?: SuccessCallback, error?: ErrorCallback): void {
    this.answer([page, params], success, error);
  }

  getFile(params: RequestParameters, success?: SuccessCallback, error?: ErrorCallback): void {
    this.answer(['', params], success, error);
  }

  /** Asks at once what this user's last start had to ask one after the other. */
  askAsLastTime(userId: string | null): void {
    try {
      const last = JSON.parse(pageStorage()?.getItem(LAST_START) ?? '{}');
      if (userId && last.userId === userId) for (const question of last.questions) this.answer(question);
    } catch (failure) {
      warn(failure);
    }
  }

  /** Has the next start ask early what this one had to wait for. */
  rememberQuestions(userId: string | null): void {
    try {
      const questions = [...this.awaited.values()];
      pageStorage()?.setItem(LAST_START, JSON.stringify({ userId, questions }));
    } catch (failure) {
      warn(failure);
    }
  }

  /** From now on nothing is answered from before. */
  end(): void {
    this.answers = null;
    clearInterval(this.watching);
  }

  /** Knocks at the service when it has answered nothing for a while. */
  private watch(): void {
    let isKnocking = false;
    this.watching ??= setInterval(async () => {
      const isQuiet = this.open > 0 && performance.now() - this.lastAnswer > QUIET;
      if (isKnocking || !isQuiet || !isSwitchedOnline() || !this.canDoWithout()) return;
      isKnocking = true;
      const isInReach = await isServiceInReach();
      isKnocking = false;
      if (isInReach || !this.answers) return;
      switchOnline(false);
      this.fallSilent();
    }, PAUSE);
  }

  private answer(question: Question, success?: SuccessCallback, error: ErrorCallback = () => {}): void {
    const [page, params] = question;
    // The connection writes into the parameters.
    const ask: Ask = (done, failed) => {
      if (page) this.connection.getJson(page, { ...params }, done, failed);
      else this.connection.getFile({ ...params }, done, failed);
    };
    if (!this.answers) {
      ask(success ?? (() => {}), error);
      return;
    }
    const key = JSON.stringify(question);
    if (success) this.awaited.set(key, question);
    const answer = this.answers.get(key) ?? this.askPatiently(ask);
    this.answers.set(key, answer);
    answer.then(success, error);
  }

  private async askPatiently(ask: Ask): Promise<any> {
    if (this.open === 0) this.lastAnswer = performance.now();
    this.open += 1;
    this.watch();
    const fromDevice = this.silence.then(() => new Promise(ask));
    try {
      return await Promise.race([this.insist(ask), fromDevice]);
    } finally {
      fromDevice.catch(() => {});
      this.open -= 1;
      this.lastAnswer = performance.now();
    }
  }

  private async insist(ask: Ask): Promise<any> {
    const end = performance.now() + START_PATIENCE;
    for (;;) {
      try {
        return await askInsistently(ask);
      } catch (failure) {
        if (!isUnanswered(failure)) throw failure;
        const isOver = performance.now() + PAUSE > end || !isDeviceOnline();
        if (isOver) {
          this.unanswered = failure as RequestError;
          throw failure;
        }
        await new Promise((resolve) => setTimeout(resolve, PAUSE));
      }
    }
  }
}
