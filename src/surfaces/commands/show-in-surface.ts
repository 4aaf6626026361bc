import { prepareSurfaceOnce } from '../../cards/transformer/prepare-surface.ts';
import { TransformSurface } from '../../cards/transformer/transform-surface.ts';
import type { IWidget } from '../../cards/widgets/widget.ts';
import { AbstractCommand, type CommandOutcome } from '../../commands/base/abstract-command.ts';
import type { CommandParameters } from '../../commands/base/parameters.ts';
import {
  commonMembers,
  enteredMembers,
  enteredValue,
  keyMembers,
  QuestionControl,
  type StoredConfiguration,
} from '../../commands/base/question-control.ts';
import { askWithUnsent } from '../../commands/query/unsent-records.ts';
import { errorMessage, type RequestParameters, type ServerJSON } from '../../foundation/connection/types.ts';
import { initClassEvents, type QelEvent, StaticEvent } from '../../foundation/events/event.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { getGuid, getPackage } from '../../foundation/util/basics.ts';
import { countDown } from '../../foundation/util/count-down.ts';
import { debug, error } from '../../foundation/util/log.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import { hearLinks } from '../../records/links.ts';
import { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { connectionOf } from '../../resources/connection-of.ts';
import type { Resource } from '../../resources/resource.ts';
import type { FoundDraft } from '../../state/drafts/drafts.ts';
import type { SurfaceContainer, SurfaceContainerParameters } from '../container.ts';
import { SurfaceContainerFactory } from '../container-factory.ts';
import { keepCard, PanelDrafts } from './card-drafts.ts';

/** One of several contents that a container shows together. */
interface SubSurface {
  content: HTMLElement;
  surfaceMapName: string;
  widget: IWidget;
}

type ShowOutcome = CommandOutcome;

/** Milliseconds that the user looks at nothing. */
const LONGEST_BLANK = 300;

const lower = (value: unknown) => String(value ?? '').toLowerCase();

/** Sub-surfaces by the name of the surface that they make up, and by their own names. */
type SurfaceTable = { [surface: string]: { [part: string]: string } };

/**
 * Shows a record in a container: one that is fetched by key or by query, the one at hand, or none at all. What it looks
 * like is configured for the record's resource and the surface; the container's kind is configured too.
 */
export class ShowInSurfaceCommand extends AbstractCommand {
  /** Callbacks added here hear every command of the class, also those made later. */
  static readonly Events = { commandExecuted: new StaticEvent(), surfaceClosed: new StaticEvent() };
  static override readonly commandName: string | undefined = 'SHOWINSURFACE';

  declare commandExecuted: QelEvent<ShowOutcome>;
  declare surfaceClosed: QelEvent<void>;
  declare private container: SurfaceContainer | undefined;
  /** What an earlier page could not end, and this command goes on with. */
  declare former: FoundDraft | undefined;

  /** Called when its button is on show, on a card with the record's resource: what it opens is on the device before the tap. */
  static prepare(resource: Resource | null, { SurfaceName, ResourceName }: CommandParameters): void {
    if (resource && typeof SurfaceName === 'string' && SurfaceName && !ResourceName) {
      prepareSurfaceOnce(resource, SurfaceName);
    }
  }

  constructor(params?: CommandParameters | null, context?: any, label?: string) {
    super(params, context, label);
    initClassEvents(this);
  }

  override isEnabled(): boolean {
    return true;
  }

  /** The container of the last run. */
  getSurfaceElement(): SurfaceContainer | undefined {
    return this.container;
  }

  override getDTC(): QuestionControl {
    return new QuestionControl(this, {
      file: 'INPUTVALIDATOR_QEL_TOOLKIT_COMMANDS_SHOWINSURFACE_MERIDAXDASHBOARD_DTC',
      title: 'Show In Surface Command',
      configure: configurationOf,
    });
  }

  override exec(recordSet?: RecordSet | null, ..._others: unknown[]): void {
    debug('ShowInSurfaceCommand exec');
    this.executed._notify(this.params.CloseWindow);
    const passed = recordSet instanceof RecordSet ? recordSet : undefined;
    const { TargetElementId = '' } = this.params;
    const target = TargetElementId ? document.getElementById(TargetElementId) : null;
    if (target) {
      error(
        `This surface is not rendered by SurfaceContainerFactory, it is rendered by targeting an html element with id: ${TargetElementId}, \n        to use SurfaceContainerFactory, please remove targetElementId from parameter.`,
      );
      error('Deprecated');
      const content = document.createElement('div');
      target.replaceChildren(content);
      this.makeContent(passed, content, (parts) => this.tell(parts.length > 0));
      return;
    }
    this.openContainer(passed, (container, id) => {
      if (!container) {
        this.tell(false);
        return;
      }
      this.container = container;
      const content = document.createElement('div');
      let shown: SubSurface[] = [];
      let isClosed = false;
      let drafts: PanelDrafts | undefined;
      container.onDisposeListener?.addCallback(() => {
        isClosed = true;
        clearTimeout(waiting);
        drafts?.leave();
        for (const { widget } of shown) widget.dispose();
        this.surfaceClosed._notify();
      });
      // On a slow line the container opens first, and says that something is on its way.
      let isOpen = false;
      const waiting = setTimeout(() => {
        isOpen = true;
        container.render(content, () => container.show());
      }, LONGEST_BLANK);
      this.makeContent(passed, content, (parts) => {
        clearTimeout(waiting);
        shown = parts;
        if (isClosed) {
          // The user has not waited for it.
          for (const { widget } of parts) widget.dispose();
          this.tell(false);
          return;
        }
        if (isOpen && parts.length === 0) container.remove();
        this.show(container, parts, isOpen);
        drafts = new PanelDrafts(id, this.keepForms(parts));
        for (const { widget } of parts) {
          widget.commandExecuted.addCallback((event) => {
            drafts?.settle(event);
            if (event?.closeWindow) container.remove();
          });
        }
      });
    });
  }

  /** What is typed into the card outlives the app. */
  private keepForms(parts: SubSurface[]): ReturnType<typeof keepCard>[] {
    const { params, label, former } = this;
    const { title } = this.readOptions() as { title?: string };
    const opening = { params, label, title: title || label || '' };
    // One part alone goes on with a draft: the others would take it away when they are closed.
    const filledIn = parts.find(({ widget }) => widget.htmlDom?.querySelector('form')) ?? parts[0];
    return parts.map((part) => keepCard(opening, part.widget, part === filledIn ? former : undefined));
  }

  private tell(executed: boolean): void {
    this.commandExecuted._notify({ self: this, executed });
  }

  private openContainer(
    passed: RecordSet | undefined,
    callback: (container: SurfaceContainer | undefined, id: string) => void,
  ): void {
    const { surfaceContainerType, SurfaceType, SurfaceName, KeyValues, leadsBack } = this.params;
    // Panels of one id would open, close and go together, such as a form and the details of the same record.
    const isFree = KeyValues && !document.getElementById(String(KeyValues));
    const id = isFree ? String(KeyValues) : `surface_${getGuid()}`;
    const parameters: SurfaceContainerParameters = {
      leadsBack,
      ...this.readOptions(),
      surfaceContainerType: lower(surfaceContainerType || SurfaceType || SurfaceName || '_default'),
      record: passed?.getByIndex(0)?.toJSON().record,
      id,
    };
    new SurfaceContainerFactory().createSurfaceContainer(parameters, (container) => callback(container, id));
  }

  private readOptions(): object {
    const { Options } = this.params;
    if (typeof Options !== 'string') return Options ?? {};
    if (!Options) return {};
    try {
      return JSON.parse(Options) ?? {};
    } catch {
      error('ShowInSurfaceCommand: Options parameter could not be parsed.');
      return {};
    }
  }

  /** Draws the record below the element. Calls back with what came of it; with nothing when there is nothing to show. */
  private makeContent(
    passed: RecordSet | undefined,
    content: HTMLElement,
    finish: (parts: SubSurface[]) => void,
  ): void {
    const { ResourceName = '', SurfaceName = '', UsePassedRecord = 'true' } = this.params;
    const draw = (records: RecordSet | DataRecord | undefined) => {
      const record = records instanceof RecordSet ? (records.getByIndex(0) ?? records) : records;
      const known = record instanceof DataRecord ? record.getResourceName() : '';
      this.drawParts(record, ResourceName || known || '', SurfaceName, content, finish);
    };
    const question = this.question();
    if (question) {
      this.fetch(question, draw, () => finish([]));
      return;
    }
    const usesPassed = lower(UsePassedRecord) === 'true';
    const record = usesPassed ? passed?.getByIndex(0) : undefined;
    const name = record?.getResourceName() || ResourceName;
    // A form edits what it shows, and may be thrown away. Whoever has passed the record still shows it.
    this.drawParts(record && hearLinks(record.clone()), name, SurfaceName, content, finish);
  }

  /** The page and what it is asked, where the parameters say which record is wanted. */
  private question(): { page: string; params: RequestParameters } | null {
    const { ResourceName, KeyFields = '_QEL_ID', KeyValues, QueryString, Fields = '', Links } = this.params;
    if (!ResourceName) return null;
    const params: RequestParameters = { dataSource: ResourceName, fields: Fields };
    if (Links) params.links = typeof Links === 'object' ? JSON.stringify(Links) : Links;
    if (KeyFields && KeyValues) {
      return { page: 'GetByKey.aspx', params: { ...params, keyName: KeyFields, keyValue: KeyValues } };
    }
    if (!QueryString) return null;
    return { page: 'GetQuery.aspx', params: { ...params, query: QueryString, output: 'json' } };
  }

  private connectionId(): string {
    const { ConnectionId } = this.params;
    return (
      ConnectionId || this.context.applicationObjects.getObjectByName(ApplicationObjectNames.CONNECTION_ID)
    );
  }

  private fetch(
    { page, params }: { page: string; params: RequestParameters },
    draw: (records: RecordSet | undefined) => void,
    fail: () => void,
  ): void {
    const { ResourceName = '', ModifyRecordSetDelegate } = this.params;
    const connection = connectionOf(ResourceName, this.connectionId());
    const take = (records: RecordSet) => {
      if (!records.getCount()) error(`ShowInSurfaceCommand: ${ResourceName} has no record for ${page}`);
      const change = ModifyRecordSetDelegate ? getPackage(ModifyRecordSetDelegate) : undefined;
      if (typeof change === 'function') change(records, () => draw(records));
      else draw(records);
    };
    const refuse = (failure: unknown) => {
      error(`ShowInSurfaceCommand: ${errorMessage(failure)}`);
      fail();
    };
    const read = (answer: ServerJSON) =>
      JSON2RecordSet(answer, undefined, ResourceName)?.[0] ?? new RecordSet();
    if (connection) askWithUnsent({ connection, resource: ResourceName, page, params }, read, take, refuse);
    else refuse(new Error(`there is no connection "${this.connectionId()}"`));
  }

  /** Draws the surface, or the parts that make it up; when none of them can be drawn, the surface itself. */
  private drawParts(
    record: DataRecord | RecordSet | undefined,
    resourceName: string,
    surfaceName: string,
    content: HTMLElement,
    finish: (parts: SubSurface[]) => void,
  ): void {
    const drawn: SubSurface[] = [];
    const draw = (
      part: string,
      surface: string,
      done: () => void,
      element: HTMLElement = content.appendChild(document.createElement('div')),
    ) => {
      const params = {
        connectionId: this.connectionId(),
        isLoaded: lower(this.params.IsLoaded) === 'true',
        expectsRecord: this.question() !== null,
        clearBeforeRender: false,
      };
      const take = (_records?: RecordSet, widget?: IWidget) => {
        if (widget) drawn.push({ content: widget.htmlDom ?? element, surfaceMapName: part, widget });
        done();
      };
      TransformSurface(record, resourceName, surface, element, params, take, done);
    };
    const table: SurfaceTable | undefined = this.context.applicationObjects.getObjectByName('stMap');
    const parts = Object.entries(table?.[lower(surfaceName)] ?? {});
    // A panel says "Loading..." as long as its contents are an empty element, without others in it.
    const drawWhole = () => {
      content.replaceChildren();
      draw('', surfaceName, () => finish(drawn), content);
    };
    if (parts.length === 0) {
      drawWhole();
      return;
    }
    const finishOne = countDown(parts.length, () => (drawn.length > 0 ? finish(drawn) : drawWhole()));
    for (const [part, surface] of parts) draw(lower(part), lower(surface), finishOne);
  }

  private show(container: SurfaceContainer, parts: SubSurface[], isOpen: boolean): void {
    if (parts.length === 0) {
      showToast('This could not be shown. Check the connection and try again.', { header: this.label });
      this.tell(false);
      return;
    }
    const { getContainerId } = container;
    if (getContainerId) for (const { widget } of parts) widget.setContainerId(getContainerId.call(container));
    if (isOpen) {
      this.tell(true);
      return;
    }
    const isWhole = parts.length === 1 && !parts[0].surfaceMapName;
    const contents = (isWhole ? parts[0].content : parts) as HTMLElement;
    container.render(contents, () => container.show(() => this.tell(true)));
  }
}

function configurationOf(entered: CommandParameters): StoredConfiguration {
  const { Label, Description, ...others } = commonMembers(entered, 'Show In Surface Command');
  const config: StoredConfiguration = {
    Label,
    Description,
    SurfaceType: entered.SurfaceType || 'summary',
    SurfaceName: entered.SurfaceName || 'details',
    ...others,
  };
  const service = String(config.Service).toUpperCase();
  if (service === 'GETBYKEY') Object.assign(config, keyMembers(entered));
  if (service === 'GETQUERY') {
    const ownRecord = `"_QEL_ID = '" + String(record.val('_QEL_ID')).replaceAll("'", "''") + "'"`;
    config.QueryString = enteredValue(entered, 'QueryString', ownRecord);
  }
  return {
    ...config,
    ...enteredMembers(entered, ['Links']),
    Fields: entered.Fields || '*',
    ...enteredMembers(entered, ['MaxRecords', 'OrderBy', 'SortDir', 'CloseWindow']),
  };
}
