/** Commands that get the records of a list, and show them at the side of the map. */

import { prepareSurfaceOnce } from '../../cards/transformer/prepare-surface.ts';
import { SurfaceTransformerV2 } from '../../cards/transformer/record-transformer.ts';
import { AbstractCommand } from '../../commands/base/abstract-command.ts';
import type { CommandParameters } from '../../commands/base/parameters.ts';
import { isOwnRefusal } from '../../foundation/connection/types.ts';
import { QelEvent, SilentEvent } from '../../foundation/events/event.ts';
import { ApplicationObjectNames, appRegistry } from '../../foundation/registries/application-objects.ts';
import { dispatch, StoreManager } from '../../foundation/store/store-manager.ts';
import { error, warn } from '../../foundation/util/log.ts';
import { fieldReplace } from '../../foundation/util/texts.ts';
import { closeModals } from '../../panels/surfaces.ts';
import { Retry } from '../../platform/line/retry.ts';
import { NoPosition } from '../../platform/shell/position.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { Resource } from '../../resources/resource.ts';
import { show } from '../../state/branches/side-panel.ts';
import { LIST_IDS } from '../lists/side-panel.tsx';

interface InquiryParameters extends CommandParameters {
  /** The surface whose binding says how to get the records. */
  SurfaceName: string;
  ResourceName: string;
  ConnectionId: string;
  /** Further surfaces whose default commands are taken in. */
  defaultParams: string[];
  allowDefault: string;
}

function resourceOf({ ResourceName, ConnectionId = 'MX' }: Partial<InquiryParameters>): Resource | null {
  const folders = appRegistry()?.getObjectByName(ApplicationObjectNames.KNOWN_FOLDER_LOCATIONS);
  return Resource.getResource(fieldReplace(ResourceName, folders ?? {}), ConnectionId);
}

/** The surface that draws each record of a list. */
const LIST_CARD = 'listcard';

/** Has the binding of a surface get records, and hands them on. Nothing of the surface is shown. */
export class InquiryCommand extends AbstractCommand<InquiryParameters> {
  /** Gets the records; nothing when there are no files for the surface, or no answer. */
  readonly commandExecuted = new QelEvent<RecordSet | undefined>();
  /** Why the last run has brought no records, when it was for want of an answer. */
  failure: unknown;
  readonly resource: Resource | null;

  constructor(params?: CommandParameters | null, context?: any, label?: string) {
    super(params, context, label);
    this.resource = resourceOf(this.params);
    this.resource?.loadResourceMetadata();
  }

  protected override getDefaultParameters(): InquiryParameters {
    return {
      SurfaceName: '',
      ResourceName: '',
      ConnectionId: 'MX',
      defaultParams: [],
      allowDefault: 'false',
    };
  }

  override getName(): string {
    return 'Inquiry Command';
  }

  override exec(recordSet?: unknown): void {
    this.failure = undefined;
    const { resource } = this;
    if (resource?.getMetadata()) {
      this.inquire(resource, recordSet);
      return;
    }
    warn('Resource is not ready.');
    const proceed = () => {
      if (resource?.getMetadata()) {
        this.inquire(resource, recordSet);
        return;
      }
      error(`InquiryCommand: There is no description of the resource "${this.params.ResourceName}".`);
      this.failure = new Error('There is no description of the resource.');
      this.commandExecuted._notify(undefined);
    };
    if (resource) resource.loadResourceMetadata(proceed);
    else proceed();
  }

  private inquire(resource: Resource, recordSet: unknown): void {
    const { SurfaceName, allowDefault, defaultParams } = this.params;
    const first = recordSet instanceof RecordSet ? recordSet.getByIndex(0) : undefined;
    const start = first ?? new DataRecord(resource.keyFields, resource.resourceName);
    SurfaceTransformerV2.transform(
      start,
      resource,
      SurfaceName,
      { allowDefault, waitForRecords: true },
      (records, widget, failure) => {
        this.failure = failure;
        if (widget) widget.render(records!, document.createElement('div'));
        else error('Cannot get the template widget');
        this.commandExecuted._notify(failure ? undefined : records);
        widget?.dispose();
      },
      defaultParams,
    );
  }
}

interface ListParameters extends CommandParameters {
  ResourceName: string;
  SurfaceName: string;
  /** Field by whose value the list is ordered. */
  OrderBy: string;
  /** What the list says beside its records; from a file as JSON text. */
  ListOptions: Record<string, any> | string;
  /** Id of the side panel. */
  ListId: string;
  ConnectionId: string;
}

function readOptions(options: ListParameters['ListOptions']): Record<string, any> {
  if (typeof options !== 'string') return options;
  try {
    return JSON.parse(options);
  } catch {
    error('ShowListCommand: ListOptions parameter could not be parsed.');
    return {};
  }
}

/** The records in rising order of the field's values, taken as numbers; what is none keeps its place. */
export function orderRecords(recordSet: RecordSet | undefined, field: unknown): RecordSet | undefined {
  if (typeof field !== 'string' || !field || !recordSet?.getCount()) return recordSet;
  const values = recordSet.toArray().map((record) => ({ record, value: record.val(field) }));
  values.sort((one, other) => Number(one.value) - Number(other.value) || 0);
  const ordered = new RecordSet(recordSet.getKeyFields() ?? [], null, recordSet.getMaxRecords());
  for (const { record } of values) ordered.setRecord(record, true);
  return ordered;
}

/** Ends the following of the list that each panel has shown last. */
const followed = new Map<string, () => void>();

const idOf = (record: DataRecord | undefined) => record?.val('_QEL_ID');

/** The records of an open list with those that it doesn't have yet, each behind the one that it follows in the answer. */
function withNews(former: DataRecord[], found: DataRecord[]): DataRecord[] {
  const known = new Set(former.map(idOf));
  const behind = new Map<unknown, DataRecord[]>([[undefined, []]]);
  let last: unknown;
  for (const record of found) {
    if (known.has(idOf(record))) last = idOf(record);
    else behind.set(last, [...(behind.get(last) ?? []), record]);
  }
  return [
    ...behind.get(undefined)!,
    ...former.flatMap((record) => [record, ...(behind.get(idOf(record)) ?? [])]),
  ];
}

/**
 * Has a list that is open take in what the user enters, at its top, and let go what is deleted. Changed records are the
 * business of their cards. Whether somebody else's new record belongs to what the list asks for, only the data service can tell:
 * `askAgain` asks it, and gives nothing for want of an answer.
 */
function followEdits(
  resource: Resource,
  recordSet: RecordSet,
  takesNew: boolean,
  isOpen: () => boolean,
  display: () => void,
  askAgain: () => Promise<RecordSet | undefined>,
): () => void {
  const hold = (records: DataRecord[]) => {
    recordSet.clear();
    recordSet.addRecordCollection(records);
    display();
  };
  let isAsking = false;
  let hasNews = false;
  const takeNews = async () => {
    hasNews = true;
    if (isAsking) return;
    isAsking = true;
    while (hasNews && isOpen()) {
      // Several come at once.
      await null;
      hasNews = false;
      const found = await askAgain();
      if (!isOpen()) break;
      if (found) retry.succeeded();
      else retry.failed();
      const records = withNews(recordSet.toArray(), found?.toArray() ?? []);
      if (records.length > recordSet.getCount()) hold(records);
    }
    isAsking = false;
  };
  const retry = new Retry(takeNews);
  const end = resource.watchRecords(({ records: [record], action, isReplicated }) => {
    if (!isOpen()) {
      end();
      return;
    }
    const former = recordSet.toArray();
    const others = former.filter((member) => idOf(member) !== idOf(record));
    const isKnown = others.length < former.length;
    if (action === 'Insert' && isReplicated && !isKnown) takeNews();
    if (action === 'Delete' ? !isKnown : action !== 'Insert' || isKnown || !takesNew || isReplicated) return;
    // A copy: what a card calculates is no part of the edit.
    hold(action === 'Insert' ? [record.clone(), ...others] : others);
  });
  return end;
}

const NOT_SHOWN = 'This list can’t be shown. Tell whoever looks after the app: its log says what is missing.';

function reasonOf(failure: unknown): string {
  if (failure instanceof NoPosition) return failure.message;
  const isWorthATry = failure !== undefined && !isOwnRefusal(failure);
  return isWorthATry ? 'There was no answer. Try again when the connection is better.' : NOT_SHOWN;
}

const isShownList = (id: unknown) => LIST_IDS.some((known) => known === id);

export class ShowListCommand extends AbstractCommand<ListParameters> {
  /** On a slow line, what the list needs beside its records comes while the menu is still being read. */
  static prepare(_resource: Resource | null, params: Partial<ListParameters>): void {
    const resource = resourceOf(params);
    if (!resource) return;
    resource.loadResourceMetadata();
    prepareSurfaceOnce(resource, params.SurfaceName || 'cardlist');
    prepareSurfaceOnce(resource, LIST_CARD);
  }

  static findSlip({ ListId }: Partial<ListParameters>): string | undefined {
    // What an expression gives is known when the command runs.
    if (typeof ListId === 'object' || isShownList(ListId)) return undefined;
    return `There is no list "${ListId}"; "ListId" is one of ${LIST_IDS.join(', ')}.`;
  }

  readonly commandExecuted = new SilentEvent();

  protected override getDefaultParameters(): ListParameters {
    return {
      ResourceName: '',
      SurfaceName: 'cardlist',
      OrderBy: '',
      ListOptions: {},
      ListId: '',
      ConnectionId: 'MX',
    };
  }

  override getName(): string {
    return 'Show List Command';
  }

  override exec(recordSet?: unknown): void {
    const { ConnectionId, ListId, ListOptions, OrderBy } = this.params;
    const options = readOptions(ListOptions);
    const header = options.title ?? this.label;
    if (!isShownList(ListId)) {
      showToast(NOT_SHOWN, { header });
      return;
    }
    const shownSet = () => StoreManager.get('QEL.OVV.SidePanel.panels')?.[ListId]?.recordSet;
    // The panel opens at once, with the shape of what will come.
    const awaited = new RecordSet(['_QEL_ID']);
    dispatch(show(awaited, ConnectionId, ListId, { ...options, title: header, isWaiting: true }));
    const inquiry = new InquiryCommand(this.params);
    inquiry.commandExecuted.addCallback((found) => {
      // Who has closed it doesn't wait any more.
      if (shownSet() !== awaited) return;
      if (!found) {
        showToast(reasonOf(inquiry.failure), { header });
      }
      const ordered = orderRecords(found, OrderBy);
      const display = () => dispatch(show(ordered as RecordSet, ConnectionId, ListId, options));
      display();
      if (!ordered || !inquiry.resource) return;
      const isOpen = () => shownSet() === ordered;
      // A list that began with a record holds what belongs to that one, and who knows what does.
      const takesNew = !(recordSet instanceof RecordSet && recordSet.getCount() > 0);
      followed.get(ListId)?.();
      const askAgain = () =>
        new Promise<RecordSet | undefined>((resolve) => {
          const again = new InquiryCommand(this.params);
          again.commandExecuted.addCallback((records) => resolve(orderRecords(records, OrderBy)));
          again.exec(recordSet);
        });
      followed.set(ListId, followEdits(inquiry.resource, ordered, takesNew, isOpen, display, askAgain));
    });
    inquiry.exec(recordSet);
    if (inquiry.resource) prepareSurfaceOnce(inquiry.resource, LIST_CARD);
    // The card that leads to the list may stand in one, which would cover it.
    closeModals();
  }
}
