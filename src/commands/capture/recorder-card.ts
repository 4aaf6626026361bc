/*
 * Builds the recorder's form and switches it between its states, while the taps go to functions
 * supplied by its owner. It keeps no state of its own beyond the elements: the owner calls a show
 * method after each change, and these share one routine that sets buttons, text and focus
 * together.
 */
import '../../platform/look/buttons.css';
import './recorder-card.css';

const MARKUP = `
<div class="block-right"><button type="button" id="btnDone" class="button is-main">Done</button></div>
<p id="recordStatus" class="hide" role="status">Recording</p>
<p class="audio-recorder-word" role="status"></p>
<button type="button" id="btnRecord" aria-label="Record"><i class="fa fa-circle" aria-hidden="true"></i></button>
<button type="button" id="btnPause" class="hide" aria-label="Stop"><i class="fa fa-stop" aria-hidden="true"></i></button>`;

/** What the recorder's panel shows: one large button that starts and ends a recording, and Done. */
export class RecorderCard {
  /** A form: the panel around it asks before it closes once something was entered. */
  readonly element = document.createElement('form');

  constructor(taps: { record(): void; stop(): void; done(): void }) {
    this.element.className = 'audio-recorder';
    this.element.innerHTML = MARKUP;
    const onTap = (id: string, act: () => void) => this.find(id).addEventListener('click', act);
    onTap('btnRecord', taps.record);
    onTap('btnPause', taps.stop);
    onTap('btnDone', taps.done);
  }

  /**
   * Searches within the form, so it works before the form is in the document.
   */
  private find(id: string): HTMLElement {
    return this.element.querySelector(`#${id}`)!;
  }

  /**
   * Done normally rests just while recording. Waiting passes true, because the recording has ended
   * but Done has already been tapped.
   */
  private show(isRecording: boolean, word: string, isDoneResting = isRecording): void {
    // Read before the buttons change, since hiding or disabling the focused one can take the focus
    // away.
    const hasFocus = this.element.contains(document.activeElement);
    this.find('btnRecord').classList.toggle('hide', isRecording);
    this.find('btnPause').classList.toggle('hide', !isRecording);
    this.find('recordStatus').classList.toggle('hide', !isRecording);
    const done = this.find('btnDone') as HTMLButtonElement;
    done.classList.toggle('is-inactive', isDoneResting);
    done.disabled = isDoneResting;
    this.element.querySelector('.audio-recorder-word')!.textContent = word;
    // The button in use has gone.
    if (hasFocus) this.find(isRecording ? 'btnPause' : 'btnRecord').focus();
  }

  showRecording(): void {
    this.show(true, '');
    // A button's click fires no change event, so the form announces one itself, and it bubbles to
    // the panel around it.
    this.element.dispatchEvent(new Event('change', { bubbles: true }));
  }

  showStopped(): void {
    this.show(false, 'Recorded. Done keeps it; recording again replaces it.');
  }

  /**
   * Record is offered again here; starting anew drops the pending Done, which must then be tapped
   * once more.
   */
  showWaiting(): void {
    this.show(false, 'Saving the recording…', true);
  }

  showFailed(hasFormer: boolean): void {
    const kept = hasFormer ? ' Done keeps the one before.' : '';
    this.show(false, `This could not be recorded. Try again.${kept}`);
  }
}
