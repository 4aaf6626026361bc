/*
 * Draws the recorder's built-in content and gives the panel a view through which it reads the
 * trail name and sets texts, icon and disabled states. The ids and the class `command_name` tie
 * the two together, and a template that uses them works as well as the built-in markup. The
 * surface must be filled before the view is created, because the parts are looked up just once.
 */
import './recorder-view.css';

/** What the panel shows, apart from the map. */
interface RecorderViewState {
  status: string;
  startLabel: string;
  startIcon: 'play' | 'pause';
  canStop: boolean;
  canRename: boolean;
}

const MARKUP = `
<div class="trail-recorder">
  <div class="trail-recorder-map"></div>
  <label class="trail-recorder-name">
    Trail name
    <input id="txtTrailName" type="text" autocomplete="off" enterkeyhint="done">
  </label>
  <p id="status" class="trail-recorder-status" role="status"></p>
  <div class="trail-recorder-buttons">
    <button id="btnStop" class="button" type="button">
      <span class="trail-recorder-icon" data-icon="stop"></span><span class="command_name">Stop</span>
    </button>
    <button id="btnStart" class="button is-main" type="button">
      <span class="trail-recorder-icon" data-icon="play"></span><span class="command_name">Start</span>
    </button>
  </div>
</div>`;

/** The recorder's own content; the map gets its element by the id. */
export function drawRecorder(surface: HTMLElement, mapId: string, height: number): void {
  surface.innerHTML = MARKUP;
  // Set as a property, so the id needs no escaping as it would inside the markup.
  surface.querySelector('.trail-recorder-map')!.id = mapId;
  (surface.firstElementChild as HTMLElement).style.height = `${height}px`;
}

/** The parts of the content that live, whichever template they come from. */
export class RecorderView {
  /**
   * Null where the template has no such field; `show` then passes over it, as it does with the
   * other parts.
   */
  readonly nameField: HTMLInputElement | null;
  readonly startButton: HTMLButtonElement | null;
  readonly stopButton: HTMLButtonElement | null;
  private readonly status: HTMLElement | null;

  constructor(surface: HTMLElement) {
    this.nameField = surface.querySelector('#txtTrailName');
    this.startButton = surface.querySelector('#btnStart');
    this.stopButton = surface.querySelector('#btnStop');
    this.status = surface.querySelector('#status');
  }

  show({ status, startLabel, startIcon, canStop, canRename }: RecorderViewState): void {
    const label = this.startButton?.querySelector('.command_name');
    // The first direct child of the button that isn't the label, so a template may give its icon
    // any class.
    const icon = this.startButton?.querySelector<HTMLElement>(':scope > :not(.command_name)');
    if (this.status) this.status.textContent = status;
    if (label) label.textContent = startLabel;
    if (icon) icon.dataset.icon = startIcon;
    if (this.stopButton) this.stopButton.disabled = !canStop;
    if (this.nameField) this.nameField.disabled = !canRename;
  }
}
