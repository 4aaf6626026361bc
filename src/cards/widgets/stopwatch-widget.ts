import './small-widgets.css';
import { QelEvent } from '../../foundation/events/event.ts';
import { debug } from '../../foundation/util/log.ts';
import type { RecordSet } from '../../records/record-set.ts';
import type { CommandContext } from '../../state/application-context.ts';
import { compileTemplate, precompiledTemplates, type Template } from '../templates/engine.ts';
import { toElements } from '../templates/markup.ts';
import { Templates } from '../templates/templates.ts';
import type { WidgetBinding } from './binding.ts';
import { StencilClassWidget } from './stencil-widget.ts';
import type { WidgetCallback, WidgetParameters } from './widget.ts';

const TEMPLATE = 'stopwatchwidgettemplate';

precompiledTemplates.set(
  TEMPLATE,
  compileTemplate(`
<div class="stopwatch">
  <output class="currentTimeSWW"></output>
  <button type="button" class="button is-main startBtnSWW"><i class="fa fa-play" aria-hidden="true"></i>Start</button>
  <button type="button" class="button is-main stopBtnSWW"><i class="fa fa-stop" aria-hidden="true"></i>Stop</button>
  <button type="button" class="button resetBtnSWW"><i class="fa fa-undo" aria-hidden="true"></i>Reset</button>
</div>`),
);

/** Milliseconds between two looks at the clock, which shows seconds. */
const TICK = 100;

const RECORD_ID = "record.val('_QEL_ID')";

/** A time in milliseconds as hours of the day, minutes and seconds. */
export function formatElapsed(time: number): string {
  const seconds = Math.floor(time / 1000);
  const parts = [Math.floor(seconds / 3600) % 24, Math.floor(seconds / 60) % 60, seconds % 60];
  return parts.map((part) => String(part).padStart(2, '0')).join(':');
}

interface StopWatchBinding extends WidgetBinding {
  /** Names the registry entry that holds the time: a quoted text, a plus sign and the expression for the record's id. */
  TimeContextKey?: string;
  /** Id of the commands that run when the watch stops. */
  onStop?: string;
}

/** A stopwatch in a card. What it has measured when it stops is kept for its record while the app runs. */
export class StopWatch extends StencilClassWidget {
  /** A command that the stop runs has been started. */
  declare onStop: QelEvent;
  declare timeKey: string;
  /** Milliseconds, without the run that is under way. */
  declare private total: number;
  /** When the present run began; 0 while the watch stands. */
  declare private startedAt: number;
  declare private tick: ReturnType<typeof setInterval> | undefined;

  constructor(
    binding: StopWatchBinding,
    template: Template | string | null | undefined,
    recordSet: RecordSet,
    context: CommandContext,
    params?: WidgetParameters | null,
    callback?: WidgetCallback,
  ) {
    super(binding, template, recordSet, context, params, callback);
    this.onStop = new QelEvent();
    const id = recordSet?.getByIndex(0)?.val('_QEL_ID');
    const text = binding?.TimeContextKey ?? '';
    const end = text.indexOf(RECORD_ID);
    this.timeKey = `${end < 0 ? 'elapsedTime' : text.slice(1, Math.max(1, end - 2))}${id}`;
    this.total = context?.applicationObjects?.getObjectByName(this.timeKey) ?? 0;
    this.startedAt = 0;
  }

  override render(recordSet: RecordSet, element: HTMLElement): void {
    const { htmlDom } = this;
    this.htmlDom = element;
    if (this.renderInvoked) {
      // The card around it has been drawn anew.
      if (htmlDom && htmlDom !== element) element.replaceChildren(...htmlDom.childNodes);
      return;
    }
    this.renderInvoked = true;
    this.recordSet = recordSet ?? this.recordSet;
    Templates.runTemplate(TEMPLATE, null, null, this.context.mapName, (markup) => {
      element.replaceChildren(toElements(markup ?? ''));
      const onClick = (name: string, work: () => void) =>
        element.querySelector(`.${name}`)?.addEventListener('click', work);
      onClick('startBtnSWW', () => this.startWatch());
      onClick('stopBtnSWW', () => this.stopWatch());
      onClick('resetBtnSWW', () => this.resetWatch());
      this.showTime();
      this.showControls('startBtnSWW');
      this.renderComplete._notify(this);
    });
  }

  elapsed(): number {
    return this.total + (this.startedAt && Date.now() - this.startedAt);
  }

  startWatch(): void {
    if (!this.startedAt) this.startedAt = Date.now();
    this.tick ??= setInterval(() => this.showTime(), TICK);
    this.showControls('stopBtnSWW', 'resetBtnSWW');
  }

  stopWatch(): void {
    this.halt();
    this.showTime();
    this.showControls('startBtnSWW', 'resetBtnSWW');
    const { onStop, SurfaceID = '--' } = this.binding as StopWatchBinding;
    if (!onStop) {
      debug(`Debug: 'onStop' ${SurfaceID} does not have any listeners.`);
      return;
    }
    debug(`Debug: Firing 'onStop' event for ${SurfaceID}`);
    this.context.applicationObjects.addObject(this.timeKey, this.total);
    for (const command of this.commandObjs) {
      if (command.id === onStop) this.onStop._notify(command.exec());
    }
  }

  resetWatch(): void {
    this.halt();
    this.total = 0;
    this.showTime();
    this.showControls('startBtnSWW');
  }

  private halt(): void {
    this.total = this.elapsed();
    this.startedAt = 0;
    clearInterval(this.tick);
    this.tick = undefined;
  }

  private showTime(): void {
    const display = this.htmlDom?.querySelector('.currentTimeSWW');
    if (display) display.textContent = formatElapsed(this.elapsed());
  }

  private showControls(...shown: string[]): void {
    for (const name of ['startBtnSWW', 'stopBtnSWW', 'resetBtnSWW']) {
      const control = this.htmlDom?.querySelector<HTMLElement>(`.${name}`);
      if (control) control.hidden = !shown.includes(name);
    }
  }

  override dispose(): void {
    clearInterval(this.tick);
    this.tick = undefined;
    super.dispose();
  }
}
