import { debug, warn } from '../../foundation/util/log.ts';
import type { SpokenMessage } from '../../platform/shell/speech.ts';
import { TTSService } from '../../toolkit/tts-service.ts';
import { AbstractCommand } from '../base/abstract-command.ts';
import { isPlainObject } from '../base/parameters.ts';

interface SpeechParameters {
  message: string;
  locale: string;
  /** 1 is the normal speed. A configured value is a text. */
  rate: number | string;
  [name: string]: any;
}

/**
 * Speaks messages one after the other, in the order in which they were given. `executed` comes at once, and not when a
 * message has been spoken.
 */
export class TextToSpeechCommand extends AbstractCommand<SpeechParameters> {
  private queue: SpokenMessage[] = [];
  /** The message that is being spoken. */
  private current: SpokenMessage | null = null;

  protected override getDefaultParameters(): SpeechParameters {
    return { locale: 'en-US', rate: 1.5, message: '' };
  }

  override isEnabled(): boolean {
    return TTSService.isEnabled();
  }

  /** Members of the message win over the command's parameters. */
  override exec(messageParams?: Partial<SpeechParameters>): void {
    if (this.isEnabled()) {
      const own = isPlainObject(messageParams) ? messageParams : {};
      const { message, locale, rate } = { ...this.params, ...own };
      this.queue.push({ message: String(message), locale, rate: Number.parseFloat(String(rate)) || 1 });
      this.speakNext();
    } else warn('TextToSpeechCommand: this device can not speak.');
    this.executed._notify();
  }

  private speakNext(): void {
    if (this.current) return;
    const message = this.queue.shift();
    if (!message) return;
    this.current = message;
    const goOn = () => {
      // After `clear` another message may have begun.
      if (this.current !== message) return;
      this.current = null;
      this.speakNext();
    };
    TTSService.speak(message, goOn, (failure) => {
      debug(failure);
      goOn();
    });
  }

  /** Drops what waits. A message that is being spoken goes on, and the next one does not wait for its end. */
  clear(): void {
    this.queue = [];
    this.current = null;
  }

  dispose(): void {
    this.clear();
    this.executed.clear();
  }
}
