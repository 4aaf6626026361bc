import { canSpeak, type SpokenMessage, speak } from '../platform/shell/speech.ts';

/** The device's voice. */
export const TTSService = {
  isEnabled: canSpeak,
  /** Calls exactly one of the two when the message has ended or could not be spoken. */
  speak(message: SpokenMessage, done?: () => void, failed?: (failure: unknown) => void): void {
    speak(message).then(
      () => done?.(),
      (failure) => failed?.(failure),
    );
  },
};
