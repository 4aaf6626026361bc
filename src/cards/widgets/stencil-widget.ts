import { createCommand, type RunnableCommand } from '../../commands/base/create-command.ts';
import { faultsOfNames } from '../../edits/layer-fields.ts';
import { isWebAddress } from '../../foundation/connection/addresses.ts';
import {
  errorMessage,
  isOwnRefusal,
  isRefusal,
  listOf,
  refusalText,
} from '../../foundation/connection/types.ts';
import { SilentEvent, StaticEvent } from '../../foundation/events/event.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { tellSlip } from '../../foundation/util/author-slip.ts';
import { getClass } from '../../foundation/util/basics.ts';
import { debug, error, warn } from '../../foundation/util/log.ts';
import { isTrue, resolveFolderAliases } from '../../foundation/util/texts.ts';
import { awaitPicture } from '../../platform/line/lost-pictures.ts';
import { Retry, SHORT_PAUSE } from '../../platform/line/retry.ts';
import { afterTap } from '../../platform/widgets/after-tap.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import type { RecordSet } from '../../records/record-set.ts';
import { Resource } from '../../resources/resource.ts';
import type { CommandContext } from '../../state/application-context.ts';
import { escapeMarkup, type Template } from '../templates/engine.ts';
import { toElements } from '../templates/markup.ts';
import { Templates } from '../templates/templates.ts';
import {
  type CommandEntry,
  commandsOf,
  type FieldNode,
  parameterBag,
  preparationsOf,
  type WidgetBinding,
} from './binding.ts';
import { CardForms, keepCursor } from './card-forms.ts';
import { linkedRecordSet } from './linked-records.ts';
import { type CommandObject, IWidget, type WidgetCallback, type WidgetParameters } from './widget.ts';

/** Stands where a card should be. */
const NOT_DRAWN = 'This can’t be shown right now.';

const NO_RECORD = 'There is no such record. It may have been deleted.';

/** Stands below what the device knows of a record. */
const NO_MORE = 'The data service has no more about this.';

/** How often the records of a list are asked for before its user is told that there is no answer. */
const PATIENT_ATTEMPTS = 2;

/** Milliseconds. Whoever has waited longer for what he tapped is doing something else by now. */
const TAP_PATIENCE = 10_000;

/** What a button says of itself while it can't be tapped. */
const RESTING = ['aria-disabled', 'aria-busy'];

const noticeMarkup = (text: string) => `<p class="card-section">${escapeMarkup(text)}</p>`;

/** Records without a key are known by nothing but themselves. */
const haveSameKeys = (records: DataRecord[], others: DataRecord[]) =>
  records.length === others.length &&
  records.every((record, index) => {
    const key = record.getKey();
    return record === others[index] || (key != null && key !== '' && key === others[index].getKey());
  });

/** What can be folded, in the order in which it stands on the card. */
const foldsOf = (node: Node): Element[] =>
  node instanceof Element || node instanceof DocumentFragment
    ? [
        ...(node instanceof Element && node.matches('.toggle-display') ? [node] : []),
        ...node.querySelectorAll('.toggle-display'),
      ]
    : [];

/** A card that is drawn anew is as far open as the user has left it. */
function keepFolds(former: Node[], next: DocumentFragment): void {
  const [known, drawn] = [former.flatMap(foldsOf), foldsOf(next)];
  if (known.length !== drawn.length) return;
  for (const [index, fold] of drawn.entries())
    fold.classList.toggle('is-collapsed', known[index].classList.contains('is-collapsed'));
}

/**
 * Draws records with a template of the data service, and keeps the drawing true while they change. A card of which
 * only the key is known shows that, and fetches the rest meanwhile.
 */
export class StencilClassWidget extends IWidget {
  static readonly Events = { renderComplete: new StaticEvent<IWidget>() };

  declare private drawn: Node[];
  declare private drawnMarkup: string | undefined;
  declare private renderings: number;
  /** What stands in the element goes with the next drawing, also when a later call is the one that draws. */
  declare private isClearing: boolean;
  declare private forms: CardForms;
  declare private isStoring: boolean;
  /** The service refuses the record, or doesn't have it. */
  declare private hasNoMore: boolean;
  /** Each ends the wait for a picture that a weak line has cut off. */
  declare private lostPictures: (() => void)[];
  /** For the record and the template. */
  declare private retries: Retry[];
  /** The place of the command that was tapped before the record was there, and when. */
  declare private tapped: { surfaceId: string; time: number } | undefined;
  /** What each link of the binding is drawn by, with the records that it was given. */
  declare private linked: Map<WidgetBinding, { widget: StencilClassWidget; given: DataRecord[] }>;

  constructor(
    binding: WidgetBinding,
    template: Template | string | null | undefined,
    recordSet: RecordSet,
    context: CommandContext,
    params?: WidgetParameters | null,
    callback?: WidgetCallback,
  ) {
    super(binding, template, recordSet, context, params, callback);
    this.drawn = [];
    this.renderings = 0;
    this.isClearing = false;
    this.forms = new CardForms();
    this.isStoring = false;
    this.hasNoMore = false;
    this.retries = [];
    this.lostPictures = [];
    this.linked = new Map();
    this.watchResource(this.findResource());
    this.start(callback);
  }

  /**
   * What is linked to the record by then, and what the user has entered, belongs at once to the one that is shown from now on: the card
   * may be closed before it is drawn anew.
   */
  override watchRecords(recordSet: RecordSet | null): void {
    const parentRecord = recordSet?.getByIndex(0);
    if (parentRecord) this.forms?.follow(parentRecord);
    super.watchRecords(recordSet);
    if (!parentRecord) return;
    for (const { widget } of this.linked?.values() ?? []) widget.params.parentRecord = parentRecord;
  }

  private findResource(): Resource | null | undefined {
    const linked = this.binding.Resource;
    if (!linked) return this.params.resource;
    return linked.Name ? Resource.getResource(this.resolve(linked.Name), this.connectionId ?? '') : null;
  }

  /** Configuration names folders by what they are to the user. */
  private resolve<Value>(value: Value): Value {
    if (typeof value !== 'string') return value;
    return resolveFolderAliases(
      value,
      Connections[this.connectionId ?? ''],
      this.context.applicationObjects,
    ) as Value;
  }

  /**
   * Whoever waits for the records themselves gets them when they are loaded. A card is handed over with what is known,
   * and takes in the rest when it comes.
   */
  private start(callback?: WidgetCallback): void {
    const isMissing = !this.recordSet?.getByIndex(0);
    const mustLoad = !this.params.isLoaded && this.binding.onLoad !== undefined && !this.isInVain();
    if (isMissing) this.onNew._notify(this);
    const announce = (failure?: unknown) => {
      if (this.isDisposed) return;
      if (failure) callback?.(this.recordSet, this, failure);
      else callback?.(this.recordSet, this);
    };
    if (!mustLoad) {
      this.prepare(this.recordSet, () => queueMicrotask(() => announce()));
      return;
    }
    this.onLoad._notify(this);
    if (this.params.waitForRecords) {
      this.load((failure) => this.prepare(this.recordSet, () => announce(failure)));
      return;
    }
    this.prepare(this.recordSet, () => queueMicrotask(() => announce()));
    this.load(() => {
      this.onDisplay._notify(this);
      this.prepareAnew();
    });
  }

  /** The record that was asked for is not there. Widgets below this one may well have none. */
  private isInVain(): boolean {
    const { expectsRecord, parentRecord } = this.params;
    return expectsRecord === true && !parentRecord && !this.recordSet?.getByIndex(0);
  }

  /** Runs the commands that fetch the records, one after the other; one without an answer is asked again. */
  private load(done: (failure?: unknown) => void): void {
    const entries = listOf(this.binding.onLoad?.Command);
    const known = this.recordSet?.toArray() ?? [];
    let attempts = 0;
    let isFound = entries.length === 0;
    // Some commands empty what they are to fill.
    const keepKnown = () => {
      if (!this.recordSet.getCount()) this.recordSet.addRecordCollection(known);
    };
    const retry = this.retryWith(() => next(0));
    const next = (index: number): void => {
      if (this.isDisposed) return;
      if (index >= entries.length) {
        this.params.isLoaded = true;
        this.hasNoMore = !isFound;
        this.params._baseRecordSet ??= this.recordSet;
        done();
        return;
      }
      const ResourceName = this.params.ResourceName ?? this.recordSet?.getByIndex(0)?.getResourceName();
      const command = this.makeCommand(entries[index], this.recordSet, { ResourceName });
      if (!command) {
        next(index + 1);
        return;
      }
      command.exec(this.recordSet, (loaded?: RecordSet | null, failure?: unknown) => {
        if (this.isDisposed) return;
        if (failure) {
          const isRefused = isRefusal(failure);
          const { file, Template } = this.binding;
          const reason = refusalText(failure);
          if (file && isOwnRefusal(failure))
            tellSlip(file, `The data service refuses its query: ${reason}`, 'No records come.');
          else warn(`Card ${Template}: its record could not be loaded yet. ${reason}`);
          keepKnown();
          if (this.params.waitForRecords && (isRefused || ++attempts >= PATIENT_ATTEMPTS)) done(failure);
          else if (isRefused) next(index + 1);
          else retry.failed();
          return;
        }
        // A card keeps what is known of its record; a list may well be empty.
        const isEmpty = !loaded?.getCount?.();
        // A command that hands over nothing at all didn't look for records.
        isFound ||= !isEmpty || !loaded;
        if (isEmpty && !this.params.waitForRecords) keepKnown();
        else if (loaded) {
          this.recordSet = loaded;
          this.watchRecords(loaded);
        }
        next(index + 1);
      });
    };
    next(0);
  }

  private retryWith(ask: () => void): Retry {
    const retry = new Retry(() => {
      if (!this.isDisposed) ask();
    }, SHORT_PAUSE);
    this.retries.push(retry);
    return retry;
  }

  override dispose(): void {
    for (const retry of this.retries) retry.stop();
    this.leavePictures();
    super.dispose();
  }

  override render(recordSet: RecordSet, element: HTMLElement, clear?: boolean): void {
    if (recordSet && recordSet !== this.recordSet) {
      this.recordSet = recordSet;
      this.watchRecords(recordSet);
    }
    this.renderInvoked = true;
    this.htmlDom = element;
    const rendering = ++this.renderings;
    this.isClearing ||= clear === true;
    const draw = (template: Template) => {
      // A later rendering draws the newer records.
      if (rendering !== this.renderings || this.isDisposed) return;
      this.draw(template, element);
      this.renderComplete._notify(this);
    };
    this.getTemplate((template) => afterTap(() => draw(template), element));
  }

  /** The template of the card. One that can't be had is asked for again; until then what is drawn stays. */
  private getTemplate(callback: (template: Template) => void): void {
    if (typeof this.template === 'function') {
      callback(this.template);
      return;
    }
    const path = this.template ?? this.binding.Template;
    const name = this.binding.SurfaceID ?? '';
    // Whoever only wants the records may leave out what draws them.
    if (!path && this.params.waitForRecords) return;
    const retry = this.retryWith(() => ask());
    let isTold = false;
    const ask = () =>
      Templates.getTemplate(name, path, this.context.mapName, (template) => {
        if (this.isDisposed) return;
        if (template) {
          this.template = template;
          callback(template);
          return;
        }
        if (!isTold) error(`The template "${path}" of the card "${name}" can not be used.`);
        if (this.drawn.length === 0) this.put(noticeMarkup(NOT_DRAWN), this.htmlDom!, false);
        if (!isTold) this.renderComplete._notify(this);
        isTold = true;
        if (path) retry.failed();
      });
    ask();
  }

  /** What the template is given: the first record with its links, all records, and the commands it may draw. */
  templateData(): Record<string, unknown> {
    const records = this.recordSet?.toArray() ?? [];
    const [first] = records;
    return {
      ...(first?.toJSON() ?? { record: {} }),
      records: records.length > 1 ? records.map((record) => record.toJSON().record) : undefined,
      isLoading: !this.params.isLoaded,
      commands: this.commandObjs.map(({ id, originalSurfaceId, surfaceId, label, icon }) => ({
        id,
        surfaceId: originalSurfaceId ?? surfaceId,
        label,
        icon,
      })),
    };
  }

  /**
   * The author of the template hears of names that mean nothing. A field that only this record lacks is no slip, nor is one that only
   * some layers have, in a card for all of them.
   */
  private fill(template: Template): string {
    const { Template: file, CalculatedField, isForAllLayers } = this.binding;
    const data = this.templateData();
    const layer = this.recordSet?.getByIndex(0)?.getResourceName() ?? '';
    const resource = Resource.getResource(layer, this.connectionId ?? '');
    const miss = (container: unknown, name: string, path: string) => {
      if (!file) return;
      if (container === data.record) {
        if (isForAllLayers || listOf(CalculatedField).some(({ Name }) => Name === name)) return;
        for (const wrong of faultsOfNames([name], layer, resource?.getMetadata()))
          tellSlip(file, wrong, 'Its place on the card stays empty.', warn);
        return;
      }
      if (container !== data && !listOf(data.commands).includes(container)) return;
      const field = path.split('.').at(-1)!;
      if (resource?.getFields(true).some((known) => known.name === field))
        tellSlip(file, `"${path}" leads to nothing.`, `There it is called "@root.record.${field}".`);
    };
    return template(data, { miss });
  }

  /** What would look the same stays, with the state that the user gave it. */
  private draw(template: Template, element: HTMLElement): void {
    this.forms.follow(this.recordSet?.getByIndex(0));
    let markup: string;
    try {
      markup = this.isInVain() ? noticeMarkup(NO_RECORD) : this.fill(template);
      if (this.hasNoMore) markup += noticeMarkup(NO_MORE);
    } catch (failure) {
      error(`The template "${this.binding.Template}" fails: ${(failure as Error).message}`);
      markup = noticeMarkup(NOT_DRAWN);
    }
    const isInPlace = this.drawn.length > 0 && this.drawn.every((node) => node.parentNode === element);
    if (!isInPlace || markup !== this.drawnMarkup) {
      keepCursor(element, () => {
        this.put(markup, element, this.isClearing);
        this.forms.bind(this.drawn);
      });
      this.unbindCommands();
      this.bindAll(element);
    } else this.forms.refresh(this.drawn);
    this.isClearing = false;
    element.classList.add('card-place');
    // The style sheet shows by it whether what is empty is still to come.
    element.classList.toggle('is-loaded', this.params.isLoaded === true);
    this.drawSubWidgets(element);
  }

  /** In place of what the widget has drawn before; with `clear`, of all that stands in the element. */
  private put(markup: string, element: HTMLElement, clear: boolean): void {
    const content = toElements(markup);
    keepFolds(this.drawn, content);
    for (const node of this.drawn) (node as ChildNode).remove();
    if (clear) element.replaceChildren();
    this.drawn = [...content.childNodes];
    this.drawnMarkup = markup;
    this.leavePictures();
    for (const picture of content.querySelectorAll('img'))
      picture.addEventListener('error', () => this.awaitLost(picture));
    element.append(content);
  }

  /** A browser asks for each picture once. */
  private awaitLost(picture: HTMLImageElement): void {
    const { src } = picture;
    if (this.isDisposed || !isWebAddress(src)) return;
    this.lostPictures.push(awaitPicture(src, () => picture.setAttribute('src', src)));
  }

  private leavePictures(): void {
    for (const leave of this.lostPictures.splice(0)) leave();
  }

  private bindAll(element: HTMLElement): void {
    const bySurface = new Map<string, CommandObject[]>();
    for (const command of this.commandObjs) {
      const id = command.originalSurfaceId ?? command.surfaceId;
      bySurface.set(id, [...(bySurface.get(id) ?? []), command]);
    }
    for (const commands of bySurface.values()) this.bindCommands(commands, element, true);
    if (!this.params.isLoaded) this.keepTaps(element);
    else if (this.tapped) setTimeout(() => this.doTapped());
    this.prepareCommands();
  }

  /** A button that rests until the whole record is there can be tapped all the same, and does its work then. */
  private keepTaps(element: HTMLElement): void {
    for (const { surfaceId, originalSurfaceId = surfaceId } of this.commandObjs) {
      const button = element.querySelector<HTMLButtonElement>(
        `button[id="${CSS.escape(surfaceId)}"]:disabled`,
      );
      if (!button) continue;
      button.disabled = false;
      button.setAttribute('aria-disabled', 'true');
      const keep = (event: Event) => {
        event.stopImmediatePropagation();
        element.querySelector('button[aria-busy]')?.removeAttribute('aria-busy');
        button.setAttribute('aria-busy', 'true');
        this.tapped = { surfaceId: originalSurfaceId, time: performance.now() };
      };
      button.addEventListener('click', keep, { capture: true });
    }
  }

  private doTapped(): void {
    const { tapped } = this;
    this.tapped = undefined;
    if (!tapped || this.isDisposed || performance.now() - tapped.time > TAP_PATIENCE) return;
    const command = this.commandObjs.find((other) => other.originalSurfaceId === tapped.surfaceId);
    if (command) document.getElementById(command.surfaceId)?.click();
  }

  /** On a slow line a command that knows what it will need asks for it while the user still reads. */
  private prepareCommands(): void {
    const { resource } = this.params;
    if (!resource || (this.binding.onLoad && !this.params.isLoaded)) return;
    for (const prepare of preparationsOf(this.binding, resource)) prepare();
  }

  private drawSubWidgets(element: HTMLElement): void {
    for (const widget of this.subWidgets) {
      const { binding } = widget;
      const id = this.evaluateSurfaceId(binding, this.recordSet?.getByIndex(0)) ?? binding.SurfaceID ?? null;
      widget.surfaceID = id;
      const place = id && element.querySelector<HTMLElement>(`[id="${CSS.escape(id)}"]`);
      if (place) widget.render(widget.recordSet, place, true);
      else debug(`${this.widgetId}: there is no element "${id}" for a widget`);
    }
  }

  // Commands.

  override getCommandObjs(
    node: WidgetBinding | FieldNode,
    callback: (commands: CommandObject[]) => void,
  ): void {
    callback(
      commandsOf(node).map((entry) => {
        const command: CommandObject = {
          id: entry.ID,
          surfaceId:
            entry.SurfaceID ?? (node === this.binding ? undefined : node.SurfaceID) ?? entry.ID ?? '',
          label: entry.Label ?? '',
          icon: entry.Icon,
          exec: () => this.runCommand(entry, document.getElementById(command.surfaceId)),
        };
        return command;
      }),
    );
  }

  /** A new command for each run: its parameters are worked out for the record as it is then. */
  private makeCommand(
    entry: CommandEntry,
    recordSet: RecordSet | undefined,
    standard: Record<string, unknown> = {},
  ): RunnableCommand | null {
    const record = recordSet?.getByIndex(0);
    const params: Record<string, unknown> = {
      ...standard,
      ...parameterBag(entry.Parameter, (value) => this.resolve(value)),
      ...(recordSet && { recordSet }),
      ...(record && { record }),
      resource: this.params.resource,
    };
    params.ConnectionId ??= this.connectionId;
    const context = { ...this.context, resource: this.params.resource };
    const command = createCommand(entry.Class, params, context, entry.Label);
    if (!command) {
      error(`The card "${this.binding.Template}" names a command "${entry.Class}" that can not be made.`);
    }
    return command;
  }

  private runCommand(entry: CommandEntry, button: HTMLElement | null): void {
    this.tapped = undefined;
    const command = this.makeCommand(entry, this.recordSet);
    if (!command) {
      showToast('This can’t be done here.', { header: entry.Label });
      return;
    }
    const isClosing = isTrue(parameterBag(entry.Parameter).CloseWindow);
    const tell = (event?: { executed?: boolean }) =>
      this.commandExecuted._notify({
        ...event,
        command,
        closeWindow: isClosing && event?.executed !== false,
      });
    const { keep } = command;
    if (keep) {
      this.store((done) => keep.call(command, this.recordSet, done), button, tell);
      return;
    }
    const { commandExecuted } = command;
    const tellsItself = commandExecuted !== undefined && !(commandExecuted instanceof SilentEvent);
    if (tellsItself) commandExecuted.addCallback(tell);
    try {
      command.exec(this.recordSet);
    } catch (failure) {
      error(`The command "${entry.Class}" of the card "${this.binding.Template}" fails: ${failure}`);
      showToast('This did not work.', { header: entry.Label });
      return;
    }
    if (!tellsItself) tell();
  }

  /**
   * The card rests until the records are on the device: what is typed meanwhile would go with it. What can't be stored stays in the
   * card.
   */
  private store(
    keep: (done: (failure?: unknown) => void) => void,
    button: HTMLElement | null,
    tell: (event?: { executed: boolean }) => void,
  ): void {
    const { htmlDom } = this;
    if (this.isStoring) return;
    this.isStoring = true;
    if (htmlDom) htmlDom.inert = true;
    for (const name of RESTING) button?.setAttribute(name, 'true');
    keep((failure) => {
      this.isStoring = false;
      if (htmlDom) htmlDom.inert = false;
      for (const name of RESTING) button?.removeAttribute(name);
      if (failure !== undefined) {
        const comfort = this.isDisposed ? '' : 'What you entered is still here. ';
        showToast(comfort + errorMessage(failure), { header: 'This is not saved' });
      }
      tell(failure === undefined ? undefined : { executed: false });
    });
  }

  // Widgets for linked records.

  private linkedRecords(name: string): RecordSet {
    const linked = linkedRecordSet(this.recordSet, name);
    return linked === this.recordSet ? this.recordSet.getEmptyRecordSet() : linked;
  }

  /**
   * A widget below this one lives on while its records are the same ones: it may have taken in others since, and hold what
   * the user has typed.
   */
  override getSubWidgets(callback: (widgets: IWidget[]) => void): void {
    const links = listOf(this.binding.Link).filter((link) => link.Template || link.Class);
    const parentRecord = this.recordSet?.getByIndex(0);
    callback(
      links.map((link) => {
        const name = link.Record ?? '';
        const records = name ? this.linkedRecords(name) : this.recordSet;
        const given = records.toArray();
        const former = this.linked.get(link);
        this.params.linkRecords ??= {};
        this.params.linkRecords[name] = given;
        const isGiven = (records: DataRecord[] = []) =>
          records.length === given.length && records.every((record, index) => record === given[index]);
        if (former && (isGiven(former.given) || isGiven(former.widget.linkRecords[name]))) {
          former.widget.params.parentRecord = parentRecord;
          return former.widget;
        }
        // It draws the card's own record, which has come whole by now, or was changed: a watch runs on.
        if (former && !name && haveSameKeys(former.given, given)) {
          former.given = given;
          former.widget.params.parentRecord = parentRecord;
          former.widget.refreshCallback({ newRec: records });
          return former.widget;
        }
        const Class = (getClass(link.Class ?? '') ?? StencilClassWidget) as typeof StencilClassWidget;
        // What a widget below writes down of itself, such as that it is complete, doesn't hold for this one.
        const widget = new Class(link, null, records, this.context, { ...this.params, parentRecord });
        widget.linkRecords[name] = given.slice();
        this.linked.set(link, { widget, given });
        return widget;
      }),
    );
  }
}
