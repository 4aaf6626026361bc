import { isDeviceOnline, isSwitchedOnline, switchOnline } from '../foundation/connection/connectivity.ts';
import {
  type ErrorCallback,
  type FileSource,
  isFileNotFound,
  isNotKept,
  isOwnRefusal,
  isUnanswered,
  OFFLINE_MESSAGE,
  type RequestError,
  type RequestParameters,
  type SuccessCallback,
} from '../foundation/connection/types.ts';
import { clone } from '../foundation/util/copies.ts';
import { warn } from '../foundation/util/log.ts';
import { keepText, pageStorage } from '../foundation/util/page-storage.ts';
import { isServiceInReach, START_PATIENCE } from './reach.ts';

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

/** What the data service has said to a question. That there is no such file is an answer too. */
export type Said = { answer: any } | { refusal: RequestError };

/** What the service has said, by the questions. */
export type SaidBefore = ReadonlyMap<string, Said>;

/** What this user's last start had to ask, when that was the last one on the device. */
export function questionsOfLastStart(userId: string | null): Question[] {
  try {
    const last = JSON.parse(pageStorage()?.getItem(LAST_START) ?? '{}');
    return userId && last.userId === userId ? last.questions : [];
  } catch (failure) {
    warn(failure);
    return [];
  }
}

/** Questions that are sent together behind the open map, where others need the line too. */
const AT_ONCE = 3;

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
 * answer is asked again for a while. What the device knows from the user's last start isn't asked at all until the start is over.
 * From then on, everything goes straight to the connection.
 */
export class StartReads implements FileSource {
  /** The last read that was given up without an answer: why a step of the start has failed. */
  unanswered: RequestError | undefined;
  private answers: Map<string, Promise<any>> | null = new Map();
  /** In the order in which somebody has waited for their answers. */
  private readonly awaited = new Map<string, Question>();
  /** What the data service has said since the start began. */
  private readonly said = new Map<string, Said>();
  private open = 0;
  private lastAnswer = 0;
  private watching: ReturnType<typeof setInterval> | undefined;
  private fallSilent = () => {};
  /** Resolves when the data service has fallen silent. From then on, the device answers in its place. */
  readonly silence = new Promise<void>((resolve) => {
    this.fallSilent = resolve;
  });

  constructor(
    private connection: FileSource,
    /** Whether the device keeps enough to go on with. */
    private canDoWithout: () => boolean = () => false,
    /** What the device knows of the last start. */
    private before?: Promise<SaidBefore>,
  ) {}

  /** For what is asked from now on: the first questions go out before the code is there that knows the device. */
  goThrough(source: FileSource, canDoWithout: () => boolean): void {
    this.connection = source;
    this.canDoWithout = canDoWithout;
  }

  getJson(page: string, params: RequestParameters, success?: SuccessCallback, error?: ErrorCallback): void {
    this.answer([page, params], success, error);
  }

  getFile(params: RequestParameters, success?: SuccessCallback, error?: ErrorCallback): void {
    this.answer(['', params], success, error);
  }

  /** Asks at once what this user's last start had to ask one after the other. */
  askAsLastTime(userId: string | null): void {
    for (const question of questionsOfLastStart(userId)) this.answer(question);
  }

  /** Has the next start ask early what this one had to wait for. */
  rememberQuestions(userId: string | null): void {
    keepText(LAST_START, JSON.stringify({ userId, questions: [...this.awaited.values()] }));
  }

  /** Whether the device knows anything of the last start. */
  async hasAnswers(): Promise<boolean> {
    return this.before !== undefined && (await this.before).size > 0;
  }

  /** Whether the device has had an answer to all that somebody has waited for so far. */
  async isAllKnown(): Promise<boolean> {
    const before = await this.before;
    return [...this.awaited.keys()].every((key) => before?.has(key));
  }

  /** Whether the start has waited for this file, or for a list in which it may stand. */
  hasAsked(file: string): boolean {
    const name = file.slice(file.lastIndexOf('/') + 1).toLowerCase();
    return [...this.awaited.keys()].some((key) => key.toLowerCase().includes(name));
  }

  /**
   * Asks the data service what the device has answered in its place. Gives all that the next start of this user need not wait for;
   * nothing when an answer is missing.
   */
  async renew(userId: string | null): Promise<SaidBefore | undefined> {
    const before = await this.before;
    // A start without a network finds the same files under other names.
    const questions = new Map(questionsOfLastStart(userId).map((asked) => [JSON.stringify(asked), asked]));
    const open = [...questions].filter(([key]) => !this.said.has(key));
    while (open.length > 0) {
      const next = open.splice(0, AT_ONCE);
      await Promise.all(next.map(([key, question]) => this.askService(key, question).catch(() => {})));
    }
    const all = new Map<string, Said>();
    for (const key of questions.keys()) {
      const said = this.said.get(key) ?? before?.get(key);
      if (!said) return undefined;
      all.set(key, said);
    }
    // Compositions are large, and nobody asks again.
    this.said.clear();
    this.before = undefined;
    return all;
  }

  /** From now on nothing is answered from before. */
  end(): void {
    this.answers = null;
    clearInterval(this.watching);
  }

  /** Knocks at the service when it has answered nothing for a while. */
  private watch(): void {
    if (!this.answers) return;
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
    if (!this.answers) {
      this.askerOf(question)(success ?? (() => {}), error);
      return;
    }
    const key = JSON.stringify(question);
    if (success) this.awaited.set(key, question);
    const answer = this.answers.get(key) ?? this.find(key, question);
    this.answers.set(key, answer);
    answer.then(success, error);
  }

  private askerOf([page, params]: Question): Ask {
    // The connection writes into the parameters.
    return (success, error) => {
      if (page) this.connection.getJson(page, { ...params }, success, error);
      else this.connection.getFile({ ...params }, success, error);
    };
  }

  private async find(key: string, question: Question): Promise<any> {
    const known = this.before && (await this.before).get(key);
    if (!known) return this.askService(key, question);
    if ('refusal' in known) throw known.refusal;
    return known.answer;
  }

  private async askService(key: string, question: Question): Promise<any> {
    try {
      const answer = await this.askPatiently(this.askerOf(question));
      // Whoever gets it may change it. Without the service, the device has answered.
      if (isSwitchedOnline()) this.said.set(key, { answer: clone(answer) });
      return answer;
    } catch (refusal) {
      // A service that is out of order may refuse what it has given before.
      const isKnown = (await this.before)?.has(key);
      const isCertain = isOwnRefusal(refusal) && (!isKnown || isFileNotFound(refusal));
      if (isCertain) this.said.set(key, { refusal: refusal as RequestError });
      throw refusal;
    }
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
        // A device without all its files says nothing of what the service has, which may be out of reach for a moment only.
        const isInDoubt = isNotKept(failure) && !this.canDoWithout() && isSwitchedOnline();
        if (!isUnanswered(failure) && !isInDoubt) throw failure;
        // Who has nothing else to go on with also waits for a network that the device has just lost.
        const mayComeBack = this.canDoWithout() ? isDeviceOnline() : isSwitchedOnline();
        const isOver = performance.now() + PAUSE > end || !mayComeBack;
        if (isOver) {
          this.unanswered = isInDoubt ? new Error(OFFLINE_MESSAGE) : (failure as RequestError);
          throw failure;
        }
        await new Promise((resolve) => setTimeout(resolve, PAUSE));
      }
    }
  }
}
