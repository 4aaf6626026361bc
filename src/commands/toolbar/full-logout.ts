import '../../platform/look/pulse.css';
import './full-logout.css';
import { clearEmptiedFiles } from '../../edits/emptied-files.ts';
import { belongsToEdits, countEdits, discardEdits, sendEdits } from '../../edits/queue/waiting-edits.ts';
import { errorMessage } from '../../foundation/connection/types.ts';
import { resolveName } from '../../foundation/names/names.ts';
import { appRegistry } from '../../foundation/registries/application-objects.ts';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { pageStorage } from '../../foundation/util/page-storage.ts';
import { within } from '../../foundation/util/within.ts';
import { deviceCache, KEPT_FILES } from '../../offline/kept-files/device-cache.ts';
import type { LocalCacheEngine } from '../../offline/replication/local-cache.ts';
import type { ReplicatedTable } from '../../offline/replication/replicated-table.ts';
import { openDatabase } from '../../platform/database/database.ts';
import { IN_USE_ELSEWHERE } from '../../platform/database/messages.ts';
import { showAlert, showConfirm } from '../../platform/widgets/alert.ts';
import { currentUser } from '../../state/application-context.ts';
import { discardAllDrafts } from '../../state/drafts/drafts.ts';
import { mayLeaveForms } from '../../state/open-entries.ts';
import type { SurfaceContainer } from '../../surfaces/container.ts';
import { changesAre, forgetUser, NO_WAY_BACK, restart } from './log-out.ts';
import { isServiceThere } from './service-there.ts';

/** What the data service doesn't have: edits on their way, and tables whose rows were not pushed or can't be checked. */
interface Unsaved {
  edits: number;
  tables: number;
}

/** Milliseconds. The engine does not answer at all while its database is not open. */
const CHECK_PATIENCE = 10_000;
const SAVE_PATIENCE = 120_000;
const WIPE_PATIENCE = 30_000;

const OFFLINE =
  'You are currently offline. If you log out now, you will lose all data. Would you like to continue?';
const NOT_SAVED =
  'An error occurred while saving your work. Logging out now will result in the loss of all unsaved work. ' +
  'Would you like to continue?';

/** The answer to a call that takes a callback, wrapped: that it came may be all it says. */
const answerOf = <Answer>(milliseconds: number, ask: (done: (answer: Answer) => void) => void) =>
  within(milliseconds, new Promise<{ answer: Answer }>((resolve) => ask((answer) => resolve({ answer }))));

/** The engine with the tables that it keeps on the device; null when it keeps none. */
function findEngine(): { engine: LocalCacheEngine; tables: ReplicatedTable[] } | null {
  const engine = resolveName('Qel.Core.LocalCache');
  const tables = Object.values(engine?.getAllTableStatuses?.() ?? {}).map(({ table }) => table);
  return engine && tables.length > 0 ? { engine, tables } : null;
}

const ELSEWHERE =
  'Another window keeps your data on this device. Close it, load this page again, and log out then.';

/** Whether another window has the user's tables, or had them when this page was started. Here they can't be saved or taken away. */
async function areTablesElsewhere(): Promise<boolean> {
  const { localCacheTables = [] } = StoreManager.get('QEL.OVV.VantuConfig') ?? {};
  if (localCacheTables.length === 0 || findEngine()) return false;
  return openDatabase(appRegistry()?.getObjectByName('appDB') ?? '')
    .read('SELECT 1')
    .then(
      () => true,
      (failure) => errorMessage(failure).startsWith(IN_USE_ELSEWHERE),
    );
}

async function countUnsavedTables(): Promise<number> {
  const found = findEngine();
  if (!found) return 0;
  const result = await answerOf(CHECK_PATIENCE, found.engine.checkOutboxes.bind(found.engine));
  const { tablesWithRecordsInOutbox: count, ...tables } = result?.answer ?? {};
  if (typeof count !== 'number' || !(count >= 0)) {
    logError('RWKLogout: Could not check for pending sync requests.');
    return found.tables.length;
  }
  return count + Object.values(tables).filter((table) => typeof table === 'object' && table?.error).length;
}

function countUnsavedEdits(): number {
  const { waiting, setAside } = countEdits(currentUser());
  return waiting + setAside;
}

/** Sends everything; tells what is still not saved. */
async function save(unsaved: Unsaved): Promise<Unsaved> {
  if (unsaved.edits > 0) await within(SAVE_PATIENCE, sendEdits());
  const edits = countUnsavedEdits();
  const engine = findEngine()?.engine;
  if (unsaved.tables === 0 || !engine) return { edits, tables: 0 };
  const result = await answerOf<any>(SAVE_PATIENCE, engine.syncNow.bind(engine));
  if (result && !result.answer) return { edits, tables: 0 };
  logError(
    `RWKLogout: An error occurred while trying to sync data - ${result?.answer?.message ?? result?.answer?.[0]?.error?.message ?? ''}`,
  );
  return { edits, tables: unsaved.tables };
}

function describe({ edits, tables }: Unsaved): string {
  const parts = [edits && `${changesAre(edits)} not sent yet.`];
  // The rows of tables that wait are among the edits.
  if (tables && !edits)
    parts.push(`${tables === 1 ? '1 table has' : `${tables} tables have`} changes that were not sent.`);
  return parts.filter(Boolean).join(' ');
}

function make(name: string, className: string, ...contents: (string | Node)[]): HTMLElement {
  const element = document.createElement(name);
  element.className = className;
  element.append(...contents);
  return element;
}

function card(...contents: Node[]): HTMLElement {
  const isSmall = resolveName('ISSMALL' as string) === true;
  return make('section', isSmall ? 'card logout-notice' : 'card width-50 logout-notice', ...contents);
}

/** Covers the screen with the card. Null when there is no such panel. */
function openPanel(contents: HTMLElement, hideFooter: boolean): SurfaceContainer | null {
  const Factory = resolveName('Qel.Toolkit.UI.Surfaces.SurfaceContainerFactory');
  let panel: SurfaceContainer | null = null;
  const parameters = {
    id: `logout-notification-${getGuid()}`,
    surfaceContainerType: 'fullscreenpanel',
    panelClasses: 'is-translucent background-dark',
    bodyClasses: 'content-center',
    hideHeader: true,
    hideFooter,
  };
  if (Factory) {
    new Factory().createSurfaceContainer(parameters, (container) => {
      panel = container ?? null;
      container?.render(contents, () => container.show());
    });
  }
  return panel;
}

const openProgress = () =>
  openPanel(
    card(make('h2', '', 'Logging Out'), make('span', 'pulse', make('i', ''), make('i', ''), make('i', ''))),
    true,
  );

/** Asks whether to go on without what is not saved. */
function isSure(unsaved: Unsaved, question: string): Promise<boolean> {
  return new Promise((resolve) => {
    const buttonFor = (label: string, className: string, isAgreed: boolean) => {
      const button = make('button', `button ${className}`, label) as HTMLButtonElement;
      button.type = 'button';
      button.addEventListener('click', () => {
        resolve(isAgreed);
        panel?.remove();
      });
      return button;
    };
    const buttons = make(
      'div',
      'card-commands',
      buttonFor('Cancel', 'is-main', false),
      buttonFor('Continue Without Saving', 'is-danger', true),
    );
    const panel = openPanel(card(make('p', '', `${describe(unsaved)} ${question}`), buttons), false);
    // Another panel may take its place, and nobody could answer any more.
    if (panel) panel.onDisposeListener?.addCallback(() => resolve(false));
    else resolve(false);
  });
}

/** How often dropping the tables is tried: what the store says, when that is a number from 0 to 10. */
function triesOf(maxTries: unknown): number {
  const configured = StoreManager.getStore().getState()?.QEL?.GC?.QuarroConfig?.maxDropTableRetries;
  if (typeof configured === 'number' && configured >= 0 && configured <= 10) return configured;
  const tries = Number.parseInt(String(maxTries), 10);
  return Number.isNaN(tries) ? 3 : tries;
}

async function dropTables(maxTries: unknown): Promise<void> {
  const found = findEngine();
  if (!found) return;
  const tries = triesOf(maxTries);
  let failures = 0;
  do {
    const result = await answerOf<unknown>(CHECK_PATIENCE, (done) =>
      found.engine.dropTable(found.tables, done),
    );
    if (result && !result.answer) break;
    failures += 1;
  } while (failures < tries);
  found.engine.clearSyncCycleTimeout();
}

/** Takes away the kept files, and overwrites what was deleted. Whoever finds the phone could read it otherwise. */
async function wipeDatabases(): Promise<void> {
  await deviceCache.clearAll().catch(logError);
  const userDatabase = appRegistry()?.getObjectByName('appDB');
  const databases = [openDatabase(KEPT_FILES.database, { isCache: true })];
  if (userDatabase) databases.push(openDatabase(userDatabase));
  await Promise.all(databases.map((database) => database.overwriteDeleted()));
}

/** Where other users' tables go on with their edit versions and the numbers of their records. */
const isOfOthers = (key: string): boolean =>
  /_(RECSEQ|VERSIONID|DEVICEID)$/.test(key) && !key.startsWith(`${appRegistry()?.getObjectByName('appDB')}_`);

/** What local storage keeps for edits stays: it may be another user's. */
function clearStorage(storage: Storage): void {
  const keys = Array.from({ length: storage.length }, (_, index) => storage.key(index)!);
  for (const key of keys) if (!belongsToEdits(key) && !isOfOthers(key)) storage.removeItem(key);
}

/**
 * Logs out and takes what the user has on this device with it. Before that, everything is saved on the data service; when that
 * fails, only the user decides to go without it.
 */
export class RWKLogout {
  private isRunning = false;

  constructor(private readonly params: { maxTries?: number | string } = {}) {}

  async exec(): Promise<void> {
    const storage = pageStorage();
    if (!storage) {
      logError('RWKLogout: localStorage does not exist');
      showAlert('Logging out is not possible here: the browser gives the app no storage.');
      return;
    }
    if (this.isRunning) return;
    this.isRunning = true;
    let progress: SurfaceContainer | null = null;
    try {
      if (!(await mayLeaveForms())) return;
      progress = openProgress();
      if (await areTablesElsewhere()) {
        showAlert(ELSEWHERE);
        return;
      }
      const canSave = await isServiceThere();
      let unsaved: Unsaved = { edits: countUnsavedEdits(), tables: await countUnsavedTables() };
      if (unsaved.edits + unsaved.tables > 0) {
        if (canSave) unsaved = await save(unsaved);
        if (unsaved.edits + unsaved.tables > 0) {
          progress?.hide();
          if (!(await isSure(unsaved, canSave ? NOT_SAVED : OFFLINE))) return;
          progress?.remove();
          progress = openProgress();
          discardEdits();
        }
      } else if (!canSave) {
        progress?.hide();
        if ((await showConfirm(NO_WAY_BACK, { buttons: ['Log out', 'Cancel'], isDanger: true })) !== 1)
          return;
        progress?.remove();
        progress = openProgress();
      }
      await dropTables(this.params?.maxTries);
      await within(WIPE_PATIENCE, wipeDatabases()).catch(logError);
      clearStorage(storage);
      await within(CHECK_PATIENCE, discardAllDrafts()).catch(logError);
      await forgetUser();
      await within(CHECK_PATIENCE, clearEmptiedFiles()).catch(logError);
      // What covers the screen stays until the page goes.
      progress = null;
      restart();
    } catch (failure) {
      logError(failure);
      showAlert('Logging out has failed. You are still logged in.');
    } finally {
      progress?.remove();
      this.isRunning = false;
    }
  }
}
