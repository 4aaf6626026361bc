/*
 * Reads a message aloud through the shell's plugin if there is one, otherwise through the
 * browser's own speech synthesis, and rejects where neither is found.
 */
import { findPlugin, MissingAbilityError } from './runtime.ts';

export interface SpokenMessage {
  message: string;
  /** As "en-US". */
  locale: string;
  /** 1 is the normal speed. */
  rate: number;
}

export function canSpeak(): boolean {
  return Boolean(findPlugin('TTS') ?? findPlugin('speechSynthesis'));
}

/** Speaks a message; resolves when it has been spoken. */
export function speak({ message, locale, rate }: SpokenMessage): Promise<void> {
  const plugin = findPlugin('TTS');
  if (plugin) return Promise.resolve(plugin.speak({ text: message, locale, rate }));
  // The plugin is ruled out by now, so only `speechSynthesis` can make this true, and the code
  // below relies on it.
  if (!canSpeak()) return Promise.reject(new MissingAbilityError('speech'));
  return new Promise((resolve, reject) => {
    const utterance = new SpeechSynthesisUtterance(message);
    utterance.lang = locale;
    utterance.rate = rate;
    utterance.onend = () => resolve();
    // Speech that is cancelled or interrupted ends here too, not in `onend`.
    utterance.onerror = ({ error }) => reject(new Error(`The message could not be spoken (${error}).`));
    speechSynthesis.speak(utterance);
  });
}
