import { QelEvent } from '../foundation/events/event.ts';
import { dispatch, StoreManager } from '../foundation/store/store-manager.ts';
import { getGuid } from '../foundation/util/basics.ts';
import { debug } from '../foundation/util/log.ts';
import { type Entries, openEntries, type SharedAnswers } from '../state/open-entries.ts';
import type { SurfaceButton, SurfaceContainer, SurfaceContainerParameters } from '../surfaces/container.ts';
import { freeId, park, whenGone, withDefaults } from './parking.ts';
import { PANEL_ACTIONS, type PanelActions } from './state/actions.ts';
import {
  COMMAND_MENU_PANEL,
  FULL_SCREEN_PANEL,
  MODAL,
  MODAL_V2,
  type PanelKind,
  WORKFLOW_PANEL,
} from './state/kinds.ts';
import type { PanelCommand, SurfacePanel } from './state/types.ts';
import { CommandMenuPanelEvents, WorkflowPanelEvents } from './surface-events.ts';

const FIRST_PAGE = 'wfsID1';
const HOLDER = 'tempContainer';

const DEFAULTS = {
  id: '',
  removeOnClose: true,
  onCloseCallback: null as SurfaceContainerParameters['onCloseCallback'],
  answers: undefined as SharedAnswers | undefined,
  name: '',
  title: '',
  isHidden: true,
  buttons: [] as SurfaceButton[],
  leadsBack: false,
};

const MODAL_DEFAULTS = { preventOutsideClose: false, width: '60', height: '70' };

const FULL_SCREEN_DEFAULTS = {
  showFinishButton: 'false',
  panelClasses: '',
  headerClasses: '',
  bodyClasses: '',
  footerClasses: '',
  hideHeader: false,
  hideFooter: false,
};

/** Whatever the store knows of the panel beside what all kinds have. */
function pick(source: Record<string, any>, names: readonly string[]): Record<string, any> {
  return Object.fromEntries(names.map((name) => [name, source[name]]));
}

function commandOf({ location, Name, id, icon }: SurfaceButton): PanelCommand {
  return { location, name: Name, id, icon };
}

/** Those with a panel in the store. */
const rendered = new Set<StoreSurface>();

/** Those that have made room for another one, the last at the end. */
const aside: StoreSurface[] = [];

/**
 * Shows an element in a panel that is drawn from the store. The element waits in a hidden holder until the panel's view
 * has drawn the panel and takes it over.
 */
abstract class StoreSurface implements SurfaceContainer {
  /** The parameters over the defaults of the class, and their `options` over both. */
  readonly params: typeof DEFAULTS & Record<string, any>;
  readonly onDisposeListener = new QelEvent<void>();
  protected panel: SurfacePanel;
  protected readonly actions: PanelActions;
  private holder: Element | undefined;
  private endWatching: (() => void) | undefined;
  private endWaiting: (() => void) | null = null;
  private isDisposed = false;

  protected constructor(
    protected readonly kind: PanelKind,
    params: SurfaceContainerParameters | undefined,
    defaults: object,
    /** Members of the parameters that the panel's record takes over, beside those of all kinds. */
    recorded: readonly string[],
  ) {
    debug(`${kind.name}: constructor`);
    this.params = withDefaults({ ...DEFAULTS, ...defaults }, params);
    // Two panels without an id would open, close and go together.
    this.params.id ||= getGuid();
    const { id, name, title, isHidden, removeOnClose, answers } = this.params;
    this.actions = PANEL_ACTIONS.get(kind)!;
    this.panel = {
      id,
      name,
      title,
      isHidden,
      removeOnClose,
      answers,
      pages: [],
      currentPage: FIRST_PAGE,
      ...pick(this.params, recorded),
    };
    const quote = kind.isModal ? '"' : "'";
    const type = kind.isModal ? kind.name.replace('M', 'm') : kind.name;
    debug(`Summary: Constructing ${quote}${type}${quote} surface container.`);
  }

  render(contents: HTMLElement, callback?: () => void): void {
    this.log('render');
    const { kind, actions, params } = this;
    const holder = park(contents, this.holderId());
    this.holder = holder;
    this.isDisposed = false;
    this.panel = { ...this.panel, domId: holder.id, panelKey: getGuid() };

    const { onCloseCallback, preventOutsideClose } = params;
    dispatch(actions.create({ [kind.panelField]: this.panel, onCloseCallback, preventOutsideClose }));
    rendered.add(this);
    this.disposeWithPanel();
    // A kind may keep the panel that has the id already: that one is shown in the place of this one, which is gone by now.
    if (!this.isDisposed) this.addButtons();
    callback?.();
  }

  private addButtons(): void {
    const { kind, actions } = this;
    const { id, buttons } = this.params;
    dispatch(actions.addPage(id, FIRST_PAGE));
    for (const button of buttons) {
      const bar = button.footerTwo && !kind.isModal ? 'footerTwo' : 'footerOne';
      dispatch(actions.addCommand(id, FIRST_PAGE, bar, commandOf(button)));
    }
  }

  show(callback?: () => void): void {
    this.log('show');
    this.stopWaiting();
    if (!this.kind.isStacked) {
      for (const other of rendered) {
        // Panels of one id can't be shown one by one.
        if (other.kind !== this.kind || other.params.id === this.params.id) continue;
        const entries = other.entries;
        if (entries && (this.params.leadsBack || entries.hasAny || entries.shared)) other.stepAside();
      }
      dispatch(this.actions.closeAll());
    }
    this.open();
    this.announceOpening();
    callback?.();
  }

  hide(_callback?: () => void): void {
    this.log('hide');
    this.stopWaiting();
    dispatch(this.actions.close(this.params.id));
  }

  remove(callback?: () => void): void {
    this.log('remove');
    // By now another panel may have its id.
    if (!this.isDisposed) dispatch(this.actions.remove(this.params.id));
    this.dispose();
    callback?.();
  }

  protected announceOpening(): void {}

  /** Free for the next one as soon as the panel is drawn. Where none is, the next must not take this one's contents. */
  protected holderId(): string {
    return freeId(HOLDER);
  }

  protected log(operation: string): void {
    debug(`${this.kind.name}: ${operation}`);
  }

  private get list(): string {
    return `${this.kind.branch}.${this.kind.list}`;
  }

  /** What the user has entered into the panel, while it is shown. */
  private get entries(): Entries | undefined {
    return openEntries.find(({ panelKey, isHidden }) => panelKey === this.panel.panelKey && !isHidden);
  }

  /** Closes the panels of a kind, whoever has opened them. One with entries that are to stay is there again right after it. */
  static closeAll(kind: PanelKind, areToStay: (entries: Entries) => boolean): void {
    for (const surface of rendered) {
      const entries = surface.entries;
      if (surface.kind === kind && entries?.hasAny && areToStay(entries)) surface.stepAside();
    }
    dispatch(PANEL_ACTIONS.get(kind)!.closeAll());
  }

  /**
   * The next panel of a kind takes the place of the one before it. One in which the user has entered something hides
   * instead, and comes back when the place is free, unless its owner has taken it away by then. So does each step of a
   * workflow, which would otherwise have no way on, and whatever the next one leads back to.
   */
  private stepAside(): void {
    dispatch(this.actions.close(this.params.id));
    aside.push(this);
    // Between two panels that follow each other the place is free for a moment.
    this.endWaiting = StoreManager.subscribe(this.list, () => queueMicrotask(() => this.comeBack()));
  }

  private comeBack(): void {
    const isTaken = StoreManager.get(this.list)?.some((panel: SurfacePanel) => !panel.isHidden);
    const isNext = aside.findLast(({ kind }) => kind === this.kind) === this;
    if (isTaken || !isNext) return;
    this.stopWaiting();
    this.open();
  }

  /** With what the kind keeps of the newest panel alone. */
  private open(): void {
    const { id, onCloseCallback, preventOutsideClose } = this.params;
    const kept = { onCloseCallback, ...(this.kind.isModal && { preventOutsideClose }) };
    dispatch(this.actions.open(id, this.isDisposed ? undefined : kept));
  }

  private stopWaiting(): void {
    this.endWaiting?.();
    this.endWaiting = null;
    const place = aside.indexOf(this);
    if (place >= 0) aside.splice(place, 1);
  }

  /** Whoever takes the panel out of the store: what was shown in it hears of it, and nothing stays in the page. */
  private disposeWithPanel(): void {
    this.endWatching?.();
    const { panelKey } = this.panel;
    const isThis = (panel: SurfacePanel) => panel.panelKey === panelKey;
    this.endWatching = whenGone(this.list, isThis, () => this.dispose());
  }

  private dispose(): void {
    if (this.isDisposed) return;
    this.isDisposed = true;
    this.endWatching?.();
    this.stopWaiting();
    rendered.delete(this);
    this.holder?.remove();
    this.onDisposeListener._notify();
    this.onDisposeListener.clear();
  }
}

/**
 * For who closes all modals without knowing them. The step of a workflow stays, which would have no way on; a card leaves the draft of
 * what was entered.
 */
export const closeModals = () => StoreSurface.closeAll(MODAL, ({ shared }) => shared !== undefined);

/** A workflow has ended, and its panels go. What was entered into others stays. */
export function closeWorkflowPanels(): void {
  for (const kind of [WORKFLOW_PANEL, FULL_SCREEN_PANEL])
    StoreSurface.closeAll(kind, ({ shared }) => shared === undefined);
}

const MODAL_FIELDS = ['width', 'height'] as const;

export class ModalSurface extends StoreSurface {
  constructor(params?: SurfaceContainerParameters) {
    super(MODAL, params, { ...MODAL_DEFAULTS, containerClass: '' }, [...MODAL_FIELDS, 'containerClass']);
  }

  get newModal(): SurfacePanel {
    return this.panel;
  }
}

export class ModalV2Surface extends StoreSurface {
  readonly store = StoreManager.getStore();

  constructor(params?: SurfaceContainerParameters) {
    super(MODAL_V2, params, MODAL_DEFAULTS, [...MODAL_FIELDS, 'text']);
  }

  get newModal(): SurfacePanel {
    return this.panel;
  }

  override hide(callback?: () => void): void {
    super.hide();
    callback?.();
  }

  override remove(callback?: () => void): void {
    dispatch(this.actions.close(this.params.id));
    super.remove(callback);
  }

  protected override holderId(): string {
    return `${HOLDER}_${getGuid()}`;
  }
}

export class FullScreenPanelSurface extends StoreSurface {
  constructor(params?: SurfaceContainerParameters) {
    super(FULL_SCREEN_PANEL, params, FULL_SCREEN_DEFAULTS, [...Object.keys(FULL_SCREEN_DEFAULTS), 'isMap']);
  }

  get newFullScreenPanel(): SurfacePanel {
    return this.panel;
  }
}

const WORKFLOW_DEFAULTS = { showFinishButton: 'false' };

export class WorkflowPanelSurface extends StoreSurface {
  constructor(params?: SurfaceContainerParameters) {
    super(WORKFLOW_PANEL, params, WORKFLOW_DEFAULTS, ['showFinishButton', 'isMap', 'onCloseCallback']);
  }

  get newWorkflowPanel(): SurfacePanel {
    return this.panel;
  }

  closeAll(callback?: () => void): void {
    this.log('close');
    dispatch(this.actions.closeAll());
    callback?.();
  }

  protected override announceOpening(): void {
    WorkflowPanelEvents._notify({ action: 'open' });
  }
}

export class CommandMenuPanelSurface extends StoreSurface {
  constructor(params?: SurfaceContainerParameters) {
    const recorded = ['showFinishButton', 'isMap', 'onCloseCallback'];
    super(COMMAND_MENU_PANEL, params, WORKFLOW_DEFAULTS, recorded);
  }

  get newCommandMenuPanel(): SurfacePanel {
    return this.panel;
  }

  override hide(callback?: () => void): void {
    super.hide();
    callback?.();
  }

  closeAll(callback?: () => void): void {
    this.log('close');
    dispatch(this.actions.closeAll());
    callback?.();
  }

  protected override announceOpening(): void {
    CommandMenuPanelEvents._notify({ action: 'open' });
  }
}
