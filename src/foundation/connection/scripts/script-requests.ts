/**
 * Requests that are answered by a script: the service calls a function by the name that the request gave it. The
 * answer runs in the script host, where nothing but these functions can be called.
 */
import { loadScriptHost, runScript } from '../../../platform/scripts/script-host.ts';
import { getGuid } from '../../util/basics.ts';
import { callSafely } from '../../util/call-safely.ts';
import { error as logError } from '../../util/log.ts';
import { send } from '../transport.ts';
import type { OutputType, RequestError, ServiceError } from '../types.ts';
import { TIMEOUT_MESSAGE } from '../types.ts';

type Answer = (...values: any[]) => void;

/** Milliseconds from the run of the answer to the moment from which its time counts. */
const REPORT_DELAY = 250;

/** Milliseconds that an answer may still take after that. */
const ANSWER_TIME = 2000;

/** The functions that answers may call. They outlive a time-out, so that a late answer still arrives. */
const registered = new Map<string, Answer>();

/**
 * Runs the text of an answer. The functions that it calls run after it, as ordinary code of the page, also when it
 * fails later on.
 */
async function runAnswer(text: string, address: string): Promise<void> {
  await loadScriptHost();
  const calls: (() => void)[] = [];
  const window: Record<string, Answer> = {};
  for (const name of registered.keys()) {
    window[name] = (...values) => {
      // Answered once, a request has no functions any more.
      calls.push(() => registered.get(name)?.(...values));
    };
  }
  try {
    runScript(text, address, { ...window, window });
  } finally {
    for (const call of calls) callSafely(call);
  }
}

function addressOf(url: string, id: string, outputType: OutputType): string {
  const separator = url.indexOf('?') > 0 ? '&' : '?';
  const address = `${url}${separator}obsId=window&obsSuccessMethod=S${id}&obsErrorMethod=E${id}`;
  return address.includes('output=') ? address : `${address}&output=${outputType}`;
}

/** Asks an address without a session of its own. An answer that comes after the "Timeout" error is delivered too. */
export function getJson(url: string, success?: Answer, error?: Answer, outputType?: OutputType): void {
  const id = getGuid();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isDone = false;

  const finish = () => {
    clearTimeout(timer);
    isDone = true;
    registered.delete(`S${id}`);
    registered.delete(`E${id}`);
  };
  const finishing =
    (callback: Answer | undefined): Answer =>
    (...values) => {
      finish();
      callback?.(...values.slice(0, 4));
    };
  const giveUp = () => {
    const timeout: ServiceError = { Response: { Error: { message: TIMEOUT_MESSAGE } } };
    error?.(timeout);
  };
  const waitForAnswer = () => {
    if (!isDone) timer = setTimeout(giveUp, ANSWER_TIME);
  };

  registered.set(`S${id}`, finishing(success));
  registered.set(`E${id}`, finishing(error));
  const address = addressOf(url, id, outputType || 'json');
  send({ url: address, method: 'GET', form: 'text' })
    .then((text) => runAnswer(text, url))
    .then(
      () => {
        timer = setTimeout(waitForAnswer, REPORT_DELAY);
      },
      (failure: RequestError) => {
        if (isDone) logError(failure);
        else finishing(error)(failure);
      },
    );
}
