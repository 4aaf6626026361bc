import { COMMAND_EVENT } from '../../commands/command-event.ts';
import { faultsOfNames } from '../../edits/layer-fields.ts';
import { copySharingLinks } from '../../edits/records/shared-links.ts';
import { noteTakenOver } from '../../edits/records/stored-copies.ts';
import { listOf, mayComeLater } from '../../foundation/connection/types.ts';
import { disposeClassEvents, initClassEvents, QelEvent } from '../../foundation/events/event.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { tellSlip } from '../../foundation/util/author-slip.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { clone } from '../../foundation/util/copies.ts';
import { countDown } from '../../foundation/util/count-down.ts';
import { debug, warn } from '../../foundation/util/log.ts';
import { isTrue, resolveFolderAliases } from '../../foundation/util/texts.ts';
import { Retry, SHORT_PAUSE } from '../../platform/line/retry.ts';
import { compileScript, evaluate } from '../../platform/scripts/script-host.ts';
import { checkEntries } from '../../platform/widgets/missing-entries.ts';
import { baseFieldsIn } from '../../records/calculations.ts';
import { hearLinks } from '../../records/links.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import type { RecordSet } from '../../records/record-set.ts';
import { Resource } from '../../resources/resource.ts';
import type { CommandContext } from '../../state/application-context.ts';
import type { Template } from '../templates/engine.ts';
import {
  type CalculatedFieldEntry,
  type FieldNode,
  type OneOrMore,
  parameterBag,
  type WidgetBinding,
} from './binding.ts';
import { type LinkedRecords, linkedRecordSet, SPATIAL_LINK, sameForm, takeLinked } from './linked-records.ts';

/** What all widgets of one tree share. Callers put in what they know, and widgets write down what they find out. */
export interface WidgetParameters {
  /** The binding of the widget of the tree that was made last. */
  binding?: WidgetBinding;
  /** The records are complete: no command has to fetch the rest of them. */
  isLoaded?: boolean;
  _baseRecordSet?: RecordSet;
  ConnectionId?: string;
  ResourceName?: string;
  resource?: Resource;
  surfaceName?: string;
  minVersion?: string;
  /** Whoever makes the widget needs the records themselves, and gets it when they are loaded. */
  waitForRecords?: boolean;
  /** A record was asked for by its key or a query: without one there is nothing to show. */
  expectsRecord?: boolean;
  /** Linked records of the whole tree, by link name. */
  linkRecords?: Record<string, DataRecord[]>;
  parentRecord?: DataRecord;
  [member: string]: any;
}

/** `failure` says why the records are not complete, to who has asked to wait for them. */
export type WidgetCallback = (recordSet: RecordSet, widget: IWidget, failure?: unknown) => void;

/** A command that a click on an element of the card runs. */
export interface CommandObject {
  id: string | undefined;
  /** Id of its element. It gets a suffix of its own where several cards of one kind stand side by side. */
  surfaceId: string;
  originalSurfaceId?: string;
  label: string;
  icon?: string;
  exec(): void;
}

/** Milliseconds in which several changes count as one. */
const REFRESH_DELAY = 50;

/** The class whose items look after their records themselves. */
const LIST_CLASS = 'Qel.Toolkit.UI.Widgets.StencilClassWidgetList';

/** The root widget that each container shows. */
export const activeWidgets: Record<string, IWidget> = Object.create(null);

interface ResourceChange {
  records?: DataRecord[];
  action?: string;
  fields?: readonly string[];
  isReplicated?: boolean;
}

/**
 * Base of all widgets: live content over records. It knows the records, keeps up with their changes, and binds commands
 * to elements; what is drawn is the business of the classes below it, which configuration names.
 */
export class IWidget {
  /** A copy of its own: widgets write down what they work out for their records. */
  declare binding: WidgetBinding & { onChange?: QelEvent };
  declare template: Template | string | null;
  declare recordSet: RecordSet;
  /** The records as they were before any field was calculated. */
  declare rawRecordSet: RecordSet | null;
  declare context: CommandContext;
  declare params: WidgetParameters;
  declare commandObjs: CommandObject[];
  declare commandMapList: unknown;
  declare linkRecords: Record<string, DataRecord[]>;
  declare linkedResource: unknown[];
  declare containerId: string | null;
  declare renderInvoked: boolean;
  declare verboseDebug: boolean;
  declare resourceName: string | null;
  declare subWidgets: IWidget[];
  declare widgetId: string;
  declare surfaceID: string | null;
  declare htmlDom: HTMLElement | undefined;
  declare isDisposed: boolean;
  declare connectionId: string | undefined;

  /** The record is a newly captured one. */
  declare onNew: QelEvent;
  /** The record is missing, or only its key is known. */
  declare onLoad: QelEvent;
  /** More of the record is to be shown. */
  declare onDisplay: QelEvent;
  declare commandExecuted: QelEvent;
  declare onRecordChange: QelEvent;
  declare renderComplete: QelEvent<IWidget>;

  /** Draws again, once for all changes that come close together. */
  declare refreshCallback: (event?: any) => void;
  declare recordUpdateUITimeout: ReturnType<typeof setTimeout> | undefined;
  declare private watched: DataRecord[];
  declare private endResourceWatch: (() => void) | undefined;
  /** Ends the taps on what is drawn. */
  declare private bindings: AbortController;
  /** A later preparation takes the place of one that still waits for a file. */
  declare private preparations: number;
  declare private missingScripts: Retry;

  constructor(
    binding: WidgetBinding,
    template: Template | string | null | undefined,
    recordSet: RecordSet,
    context: CommandContext,
    params?: WidgetParameters | null,
    callback?: WidgetCallback,
  ) {
    initClassEvents(this);
    const { onChange, ...plain } = (binding ?? {}) as WidgetBinding & { onChange?: QelEvent };
    this.binding = clone(plain);
    this.template = template ?? null;
    this.recordSet = recordSet;
    this.rawRecordSet = null;
    this.context = context;
    this.params = params ?? {};
    this.params.binding = this.binding;
    this.commandObjs = [];
    this.commandMapList = null;
    this.linkRecords = {};
    this.linkedResource = [];
    this.containerId = null;
    this.renderInvoked = false;
    this.verboseDebug = true;
    this.resourceName = this.params.ResourceName ?? null;
    this.subWidgets = [];
    this.widgetId = getGuid();
    this.surfaceID = null;
    this.isDisposed = false;
    this.watched = [];
    this.bindings = new AbortController();
    this.preparations = 0;
    this.missingScripts = new Retry(() => this.prepareAnew(), SHORT_PAUSE);
    this.refreshCallback = (event) => this.refresh(event);

    if (!this.binding.onLoad) this.params.isLoaded = true;
    if (this.params.isLoaded) this.params._baseRecordSet ??= recordSet;
    const registry = context?.applicationObjects;
    this.connectionId =
      this.params.ConnectionId || registry?.getObjectByName(ApplicationObjectNames.CONNECTION_ID);
    const folders = registry?.getObjectByName(ApplicationObjectNames.KNOWN_FOLDER_LOCATIONS);
    if (folders) folders.appId = context.appId ? `${context.appId}/` : '';

    for (const name of ['onNew', 'onLoad', 'onDisplay', 'commandExecuted', 'onRecordChange'] as const) {
      this[name] = new QelEvent();
    }
    this.renderComplete ??= new QelEvent();
    this.binding.onChange = new QelEvent();
    this.binding.onChange.addCallback(() => this.rebuild(callback));

    const { Class = '--', SurfaceID = '--' } = this.binding;
    debug(`${this.widgetId}: Constructing ${Class} for ${SurfaceID}`);
    this.watchRecords(recordSet);
  }

  /** A changed binding makes a new widget in place of this one; whoever had this one made gets it. */
  rebuild(callback?: WidgetCallback): void {
    const Class = this.constructor as typeof IWidget;
    new Class(this.binding, null, this.recordSet, this.context, this.params, callback);
  }

  /** Draws the records into the element. */
  render(_recordSet: RecordSet, _element: HTMLElement, _clear?: boolean): void {
    throw new Error(`${this.constructor.name}: render must be overridden`);
  }

  /** Ends the widget with all below it: it no longer hears of changes and taps. What it has drawn stays. */
  dispose(): void {
    if (this.isDisposed) return;
    this.isDisposed = true;
    clearTimeout(this.recordUpdateUITimeout);
    this.bindings.abort();
    this.missingScripts.stop();
    this.watchRecords(null);
    this.endResourceWatch?.();
    this.endResourceWatch = undefined;
    for (const widget of this.subWidgets) widget.dispose();
    if (this.containerId && activeWidgets[this.containerId] === this) delete activeWidgets[this.containerId];
    disposeClassEvents(this);
  }

  /** A container shows one root widget: the one before it ends. An empty id names no container. */
  setContainerId(id: string | null | undefined, isRoot = true): void {
    if (isRoot && id) {
      const former = activeWidgets[id];
      if (former && former !== this) former.dispose();
      activeWidgets[id] = this;
    }
    this.containerId = id || null;
    for (const widget of this.subWidgets) widget.setContainerId(id, false);
  }

  // Changes.

  /** Hears the records of one set at a time. */
  watchRecords(recordSet: RecordSet | null): void {
    for (const record of this.watched) record.valueChanged.removeCallback(this.refreshCallback);
    this.watched = recordSet && this.binding.Class !== LIST_CLASS ? recordSet.toArray() : [];
    for (const record of this.watched) record.valueChanged.addCallback(this.refreshCallback);
  }

  private refresh(event?: any): void {
    if (this.isDisposed) return;
    if (event?.onRecordChange) {
      this.onRecordChange._notify(event);
      return;
    }
    clearTimeout(this.recordUpdateUITimeout);
    if (event?.newRec) {
      this.recordSet = event.newRec;
      this.watchRecords(event.newRec);
    }
    if (!this.renderInvoked) return;
    this.recordUpdateUITimeout = setTimeout(() => {
      const { Class = '--', SurfaceID = '--' } = this.binding;
      debug(`${this.widgetId}: Refreshing ${Class} for ${SurfaceID}`);
      const { htmlDom, recordSet } = this;
      if (!htmlDom || !recordSet) return;
      this.prepare(recordSet, () => {
        if (!this.isDisposed) this.render(recordSet, htmlDom, true);
      });
    }, REFRESH_DELAY);
  }

  /** Has what is drawn with the records worked out once more, and draws it if they are on show. */
  protected prepareAnew(): void {
    if (this.renderInvoked) this.refreshCallback({ newRec: this.recordSet });
    else this.prepare(this.recordSet, () => {});
  }

  /** Works out for the records what is drawn with them: calculated fields, field ids, commands and widgets below. */
  prepare(recordSet: RecordSet, done: () => void): void {
    this.recordSet = recordSet;
    // Another widget of the card may have put a changed record into it.
    this.watchRecords(recordSet);
    const preparation = ++this.preparations;
    this.applyCalculatedFields(this.binding, recordSet, () => {
      if (preparation !== this.preparations) {
        done();
        return;
      }
      this.commandObjs = [];
      this.applyFields(() => {
        this.getCommandObjs(this.binding, (commands) => {
          this.commandObjs.push(...commands);
          this.getSubWidgets((widgets) => {
            this._setSubWidgets(widgets);
            done();
          });
        });
      });
    });
  }

  /** Follows the edits of one resource at a time. */
  watchResource(resource: Resource | null | undefined): void {
    this.endResourceWatch?.();
    this.endResourceWatch = undefined;
    if (!resource?.recordChanged) return;
    debug(
      `StencilClassWidget - Debug: Adding listener for 'recordChanged' events from ${resource.resourceName} for ${this.binding.SurfaceID}`,
    );
    this.endResourceWatch = resource.watchRecords((event) => this.onResourceChange(event));
  }

  onResourceChange(event: ResourceChange | null | undefined): void {
    const { records, action, fields, isReplicated } = event ?? {};
    if (!records?.length || !action) return;
    // Others may change thousands at once.
    if (!isReplicated)
      debug(
        `StencilClassWidget - Debug: 'recordChanged' event recieved from ${records[0].getResourceName()} with operation '${action}' for ${this.binding.SurfaceID}`,
      );
    const shown = this.rawRecordSet ?? this.recordSet;
    if (!shown) return;
    if (action === 'Update' && !this.takeUpdate(shown, records[0], fields)) return;
    const { LinkType } = this.binding.Resource ?? {};
    // Everything counts as near that is entered beside an open card; others may be anywhere.
    if (isReplicated && action === 'Insert' && LinkType === SPATIAL_LINK) return;
    if (LinkType && takeLinked(this.linkedIn(shown), this.binding, records, action)) {
      this.refreshCallback({ newRec: shown });
    }
  }

  /** Puts the changed record in place of the one with its id. False when nothing about it is new. */
  private takeUpdate(
    shown: RecordSet,
    changed: DataRecord,
    fields: readonly string[] = changed.getNames(),
  ): boolean {
    const id = changed.val('_QEL_ID');
    const former = shown.toArray().find((record) => record.val('_QEL_ID') === id);
    if (!former) return true;
    if (former !== changed && sameForm(former, changed)) return false;
    if (former !== changed) {
      // The change may be about only some of the fields: the others are still true.
      const merged = hearLinks(copySharingLinks(former));
      // What the card calculates it works out anew.
      const calculated = listOf(this.binding.CalculatedField).map(({ Name }) => Name);
      const isOwn = (name: string) => calculated.includes(name);
      const isNews = (name: string) => fields.includes(name) || changed._calculatedFields?.has(name);
      const names = changed.getNames().filter((name) => isNews(name) && !isOwn(name));
      for (const name of names) merged.setByName(name, changed.getByName(name));
      noteTakenOver(merged, names, changed);
      // With its key it keeps its place among the others.
      if (merged.getKey() !== former.getKey()) shown.removeRecord(former.getKey(), true);
      shown.setRecord(merged, true);
    }
    this.refreshCallback({ newRec: shown });
    return true;
  }

  private linkedIn(shown: RecordSet): LinkedRecords {
    const { FromLink } = this.binding.Resource!;
    const linkName = this.binding.Record ?? '';
    const parents =
      (FromLink ? (this.linkRecords[FromLink] ?? this.params.linkRecords?.[FromLink]) : undefined) ??
      (this.params.parentRecord ? [this.params.parentRecord] : shown.toArray().slice(0, 1));
    this.linkRecords[linkName] ??= [];
    return { shown, parents, list: this.linkRecords[linkName] };
  }

  // Calculated fields, fields, commands.

  applyCalculatedFields(
    node: { CalculatedField?: OneOrMore<CalculatedFieldEntry> },
    recordSet: RecordSet = this.recordSet,
    done?: () => void,
  ): void {
    const entries = listOf(node.CalculatedField);
    if (entries.length > 0) this.rawRecordSet = recordSet.clone(true);
    const finishOne = countDown(entries.length, () => done?.());
    for (const entry of entries) {
      this.readExpression(entry, (expression) => {
        if (expression) this.calculate(entry, expression, recordSet);
        finishOne();
      });
    }
  }

  private readExpression({ Script }: CalculatedFieldEntry, callback: (text?: string) => void): void {
    const inline = typeof Script === 'string' ? Script : Script?.value;
    const location = typeof Script === 'object' ? Script.Location : undefined;
    const connection = Connections[this.connectionId ?? ''];
    if (inline || !location || !connection) {
      callback(inline);
      return;
    }
    const file = resolveFolderAliases(location, connection, this.context.applicationObjects);
    connection.getFile(
      { file, output: 'text' },
      (text: unknown) => callback(String(text)),
      (failure) => {
        if (mayComeLater(failure) && !this.isDisposed) this.missingScripts.failed();
        callback();
      },
    );
  }

  private calculate(entry: CalculatedFieldEntry, expression: string, recordSet: RecordSet): void {
    const { Name, Record: path, AutoUpdate } = entry;
    const text = withParameters(expression, parameterBag(entry.Parameter));
    const autoUpdate = isTrue(AutoUpdate);
    const targets = path ? linkedRecordSet(recordSet, path) : recordSet;
    this.checkScript(Name, text, targets.getByIndex(0));
    for (const record of targets.toArray()) {
      try {
        const isKnown = record._calculatedFields?.has(Name) || record.val(Name);
        if (isKnown) record.updateCalculatedField(Name, true);
        else record.val(Name, compileScript(text, ['record']).run(record), text, false, { autoUpdate });
      } catch (failure) {
        const { message: reason, cause } = failure as Error;
        if (this.binding.file && (cause as Error | undefined)?.name === 'SyntaxError')
          tellSlip(this.binding.file, `The field "${Name}" is no script: ${reason}.`, 'It stays empty.');
        else debug(`Script of ${Name}: ${expression} can't be evaluated this time. ${reason}`);
      }
    }
  }

  /** The author hears of fields that the layer doesn't have. What only this record lacks is no slip. */
  private checkScript(fieldName: string, script: string, record: DataRecord | null | undefined): void {
    const { file, isForAllLayers } = this.binding;
    const layer = record?.getResourceName();
    const metadata = layer && Resource.getResource(layer, this.connectionId ?? '')?.getMetadata();
    if (!file || !record || isForAllLayers) return;
    const unread = baseFieldsIn(script).filter((name) => !record.getNames().includes(name));
    for (const wrong of faultsOfNames(unread, layer ?? '', metadata || null))
      tellSlip(file, wrong, `"${fieldName}" is calculated as if that were empty.`, warn);
  }

  /** The id of the element that a node is drawn into, which its binding may give as an expression over the record. */
  evaluateSurfaceId(node: { SurfaceID?: string }, record: DataRecord | undefined): string | null {
    if (!node.SurfaceID || !(this.params.isLoaded || !this.binding.onLoad)) return null;
    try {
      const id = evaluate(node.SurfaceID, { record }, { form: 'expression' });
      if (typeof id === 'string') return id;
    } catch {
      // A plain id is no expression.
    }
    debug(`${this.widgetId}: No evaluation on ${node.SurfaceID}`);
    return node.SurfaceID;
  }

  applyFields(done: () => void): void {
    const fields: FieldNode[] = [
      ...listOf(this.binding.Field),
      ...listOf(this.binding.Link).flatMap((link) => listOf(link.Field)),
    ];
    const next = (index: number): void => {
      if (index >= fields.length) {
        done();
        return;
      }
      const field = fields[index];
      field.evaledSurfaceID = this.evaluateSurfaceId(field, this.recordSet?.getByIndex(0));
      if (field.evaledSurfaceID) field.SurfaceID = field.evaledSurfaceID;
      this.getCommandObjs(field, (commands) => {
        this.commandObjs.push(...commands);
        next(index + 1);
      });
    };
    next(0);
  }

  /** The commands of a binding or of one of its fields. */
  getCommandObjs(_node: WidgetBinding | FieldNode, callback: (commands: CommandObject[]) => void): void {
    callback([]);
  }

  getSubWidgets(callback: (widgets: IWidget[]) => void): void {
    callback([]);
  }

  _setSubWidgets(widgets: IWidget[]): void {
    for (const widget of this.subWidgets) if (!widgets.includes(widget)) widget.dispose();
    this.subWidgets = widgets;
    for (const widget of widgets) widget.setContainerId(this.containerId, false);
  }

  /** Lets a click on the commands' common element run them. Without such an element they stay unbound. */
  bindCommands(commands: CommandObject[], element: HTMLElement, wantsFreshId: boolean): void {
    if (commands.length === 0) return;
    const id = commands[0].originalSurfaceId ?? commands[0].surfaceId;
    const inside = element.querySelector<HTMLElement>(`[id="${CSS.escape(id)}"]`);
    const target = inside ?? document.getElementById(id);
    if (!target) return;
    const boundId = inside && wantsFreshId ? `${id}_${getGuid()}` : id;
    target.id = boundId;
    for (const command of commands) {
      command.originalSurfaceId = id;
      command.surfaceId = boundId;
    }
    const run = (event: Event) => {
      // What sends a form off waits until it is filled in.
      if (target instanceof HTMLButtonElement && target.type === 'submit' && target.form) {
        if (!checkEntries(target.form)) {
          event.preventDefault();
          return;
        }
      }
      this.context.applicationObjects
        .getObjectByName(COMMAND_EVENT)
        ?._notify({ command: commands[0], source: commands[0].surfaceId });
      for (const command of commands) command.exec();
      // The command has closed the card: there is no form left to send off, and browsers would warn of it.
      if (!target.isConnected) event.preventDefault();
    };
    target.addEventListener('click', run, { signal: this.bindings.signal });
  }

  /** Before the commands are bound anew: an element outside of the card would else run them once for each drawing. */
  unbindCommands(): void {
    this.bindings.abort();
    this.bindings = new AbortController();
  }

  // Debug texts.

  toDebugString(): string {
    const resource = this.recordSet?.getByIndex(0)?.getResourceName();
    return `${this.widgetId} ${this.surfaceID} ${this.containerId} ${this.binding.Class} ${resource}`;
  }

  toDebugDetails(): string {
    const parent = this.htmlDom?.parentElement?.id;
    return `${this.toDebugString()} ${parent} ${this.subWidgets.length} ${this.commandObjs.length}`;
  }

  toDebugMap(level = 0): string {
    const own = `${'>>  '.repeat(level)}${this.toDebugString()}`;
    return [own, ...this.subWidgets.map((widget) => widget.toDebugMap(level + 1))].join('\n');
  }
}

/** An expression that brings its named parameters along, so that the record can work it out again later. */
function withParameters(expression: string, params: object): string {
  if (Object.keys(params).length === 0) return expression;
  const values = JSON.stringify(params);
  const single = expression.replace(/^[\s;]*(return\b)?/i, '').replace(/[\s;]+$/, '');
  const asExpression = `(function (params) { return (${single}\n); })(${values})`;
  try {
    compileScript(asExpression, ['record'], { form: 'expression' });
    return asExpression;
  } catch {
    return `(function (params) { ${expression}\n })(${values})`;
  }
}
