/*
 * Opens a menu in a panel of its own, for the first record of a set. `exec` leads to `_execute`,
 * which either loads a file and writes its menu into the record, or lets the record be loaded.
 * Both ways end in `rtcLoaded`, whose callback reads the menu from the record's field, asks for a
 * container and draws the menu in it. From then on the id of the menu in the store ties the two
 * together, and closing one closes the other.
 */
import { AbstractCommand } from '../../commands/base/abstract-command.ts';
import type { CommandParameters } from '../../commands/base/parameters.ts';
import {
  enteredMembers,
  keyMembers,
  QuestionControl,
  type StoredConfiguration,
} from '../../commands/base/question-control.ts';
import { errorMessage } from '../../foundation/connection/types.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { dispatch, StoreManager } from '../../foundation/store/store-manager.ts';
import { GetProperty } from '../../foundation/util/aliases.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { error } from '../../foundation/util/log.ts';
import { fieldReplace } from '../../foundation/util/texts.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import type { RecordSet } from '../../records/record-set.ts';
import { followWork } from '../../state/other-work.ts';
import type { SurfaceButton, SurfaceContainer } from '../../surfaces/container.ts';
import { SurfaceContainerFactory } from '../../surfaces/container-factory.ts';
import { closeCommandMenu, type Menu } from './actions.ts';
import { goBackInMenu, MENU_BRANCH } from './container.tsx';
import { CommandMenuSurface } from './menu-surface.tsx';
import { asObject, withMember } from './menu-texts.ts';
import type { CommandMenuState } from './reducer.ts';

interface MenuCommandParameters extends CommandParameters {
  /** The record's field that holds the menu, and behind a dot the way to it within the field. */
  FieldName: string;
  /** Branch of the store that is watched while the menu is open. */
  substorePath: string;
  /** A file that holds the menu. */
  FilePath?: string;
  ContainerTitle: string;
  /** Field that holds the keys of what can be started. */
  atKeyField: string;
}

const readState: () => CommandMenuState | null = StoreManager.reader(MENU_BRANCH);

/** Opens the menu of what can be started for a record: lists of lists, in a panel with a way back. */
export class CommandMenuCommand extends AbstractCommand<MenuCommandParameters> {
  /** The records that the menu is opened for. */
  declare private recordSet: RecordSet | undefined;
  /**
   * Made anew for each panel, and found in the page by its id. These fields are only declared, so
   * they set nothing after `super` has returned.
   */
  declare private backButton: SurfaceButton | undefined;
  /** Takes away the panel that is open, with everything that belongs to it. */
  declare private close: (() => void) | undefined;
  /** Whether the user still waits for the menu, which may take its time. */
  declare private isAwaited: (() => boolean) | undefined;

  constructor(params?: CommandParameters | null, context?: any, label?: string) {
    super(params, context, label);
    this._designTimeControl = new QuestionControl(this, {
      file: 'INPUTVALIDATOR_QEL_TOOLKIT_UI_SURFACES_COMMANDMENU_MERIDAXDASHBOARD_DTC',
      title: 'Command Menu starter',
      className: 'Qel.Cookbook.CommandMenuCommand',
      configure: configurationOf,
    });
    // Added once for each command, so running it again opens one menu and not several.
    this.rtcLoaded.addCallback(() => this.rtcCallback());
  }

  protected override getDefaultParameters(): MenuCommandParameters {
    // A name without a dot means that the whole field is the menu. `configurationOf` fills in a
    // different default, with a path.
    return { FieldName: 'AP_PARAMS', substorePath: MENU_BRANCH, ContainerTitle: '', atKeyField: 'AT_KEY' };
  }

  override getRequiredFields(): string[] {
    return ['*'];
  }

  /** Whoever begins other work from now on, or leaves the card, gets no menu. */
  followUser(): void {
    this.isAwaited = followWork();
  }

  override exec(...given: any[]): void {
    // Has to come before the loading starts, so that work begun in the meantime counts.
    this.followUser();
    super.exec(...given);
  }

  override _execute(_rows?: unknown, recordSets?: RecordSet | RecordSet[]): void {
    // Only a clear false stops here. When `_execute` is called without `exec`, nobody has been
    // followed and the menu opens.
    if (this.isAwaited?.() === false) return;
    showToast('Loading Menu', { duration: 500 });
    this.recordSet = Array.isArray(recordSets) ? recordSets[0] : recordSets;
    const record = this.recordSet?.getByIndex(0);
    const { FilePath, ConnectionId, ResourceName } = this.params;
    // The file is used only if all four are there; if one is missing, the menu has to come with
    // the record.
    if (FilePath && ConnectionId && ResourceName && record) this.loadFile(record);
    else this.getRTC()?.load();
  }

  private loadFile(record: DataRecord): void {
    const { FilePath, ConnectionId, ResourceName, FieldName } = this.params;
    const folders = this.context.applicationObjects?.getObjectByName(
      ApplicationObjectNames.KNOWN_FOLDER_LOCATIONS,
    );
    // `Menus/$(LAYER_NAME).json` for `Wrenford/Parcels` becomes `Menus/Parcels.json`. The layer
    // name is given last, so it wins over a folder of that name.
    const file = fieldReplace(FilePath, { ...folders, LAYER_NAME: ResourceName!.split('/').at(-1) });
    const fail = (failure: unknown) => {
      error(`Error in CommandMenuCommand: getFile: ${file}. ${errorMessage(failure)}`);
      showToast('The menu could not be loaded. Check the connection and try again.');
    };
    const connection = Connections[ConnectionId!];
    if (!connection) {
      fail(new Error(`there is no connection "${ConnectionId}"`));
      return;
    }
    const take = (content: unknown) => {
      const menu = asObject(content);
      if (!menu) {
        fail(new Error('the file holds no menu'));
        return;
      }
      const [field, ...path] = FieldName.split('.');
      // With `AP_PARAMS.menus.start`, a field of `{ plan: 7 }` keeps its plan and gets the menu
      // under `menus.start`. Without a path the menu replaces the whole field. This must be done
      // before the notification, because the callback reads the menu from the record.
      record.val(field, path.length > 0 ? withMember(record.val(field), path, menu) : menu);
      this.rtcLoaded._notify();
    };
    connection.getFile({ file }, take, fail);
  }

  private readMenu(): Menu | null {
    const [field, ...path] = this.params.FieldName.split('.');
    const value = asObject(this.recordSet?.getByIndex(0)?.val(field));
    const menu = path.length > 0 ? asObject(GetProperty(value, path)) : value;
    // An empty object counts as no menu, so the user is told so instead of getting an empty panel.
    return menu && Object.keys(menu).length > 0 ? (menu as Menu) : null;
  }

  /** Opens the panel with the menu, in place of the last one. */
  rtcCallback(): void {
    // Asked a second time, because the user may have turned to something else while the menu was
    // loading.
    if (this.isAwaited?.() === false) return;
    // Comes before the menu is read, so the old panel goes even when there is nothing new to show.
    this.close?.();
    const menu = this.readMenu();
    if (!menu) {
      showToast('There is nothing to start here.', { header: this.label });
      return;
    }
    this.backButton = {
      id: `WFS_Button_Back_${getGuid()}`,
      location: 'left',
      Name: 'Back',
      icon: 'chevron-left',
    };
    const containerId = `CM_Container_${getGuid()}`;
    const options = {
      removeOnClose: false,
      title: this.params.ContainerTitle || '',
      buttons: [this.backButton],
    };
    new SurfaceContainerFactory().createSurfaceContainer(
      { id: containerId, surfaceContainerType: 'commandmenupanel', options },
      (container) => container && this.show(menu, container, containerId),
    );
  }

  private show(menu: Menu, container: SurfaceContainer, containerId: string): void {
    const id = `CM_${getGuid()}`;
    const parentDiv = document.createElement('div');
    const { recordSet } = this;
    const surface = new CommandMenuSurface({ ...this.params, id, containerId, recordSet, parentDiv });
    container.render(parentDiv, () => {
      container.show();
      surface.render(menu);
      this.findBackButton()?.addEventListener('click', () => this.goBack());
      // Must follow `surface.render`, which puts this id into the store. Earlier, the state would
      // be missing or belong to another menu, and the new panel would be closed again.
      this.closeWithMenu(id, container);
    });
  }

  /** The panel goes with its menu, and the menu with its panel, whichever is closed. */
  private closeWithMenu(id: string, container: SurfaceContainer): void {
    let endWatching: (() => void) | null = null;
    const close = () => {
      // Closing the menu or removing the container can lead back into this function. The field is
      // therefore emptied before either is done, and the second call ends here.
      if (this.close !== close) return;
      this.close = undefined;
      endWatching?.();
      // Another menu may already have taken the place in the store; that one must stay open.
      if (readState()?.id === id) dispatch(closeCommandMenu());
      container.remove();
    };
    const follow = () => {
      // A change within this menu, such as a step down, only updates the button. Another id, or
      // none, means that this menu is gone.
      if (readState()?.id === id) this.hideBackButton();
      else close();
    };
    this.close = close;
    container.onDisposeListener?.addCallback(close);
    if (!readState()) {
      error(`CommandMenuCommand: the store has no branch ${MENU_BRANCH}`);
      close();
      return;
    }
    endWatching = StoreManager.subscribe(this.params.substorePath, follow);
  }

  private findBackButton(): HTMLElement | null {
    return document.getElementById(this.backButton?.id ?? '');
  }

  /** The button shows while there is a place to go back to. */
  hideBackButton(): void {
    const steps = readState()?.operationManager?.undo;
    // Without steps in the store the button stays as it is.
    if (steps) this.findBackButton()?.classList.toggle('hide', steps.length === 0);
  }

  private goBack(): void {
    // With no place left to go back to, the menu itself is closed, and its panel follows through
    // the subscription.
    if (!goBackInMenu()) dispatch(closeCommandMenu());
  }
}

/**
 * Fills the gaps in what was entered, so an empty text gets the default too. Without an entered
 * connection it is `LOCAL` where that one exists, otherwise `MX`. The members spread in last win
 * over those above.
 */
function configurationOf(entered: CommandParameters): StoredConfiguration {
  return {
    Label: entered.Label || 'Start Command Menu',
    Description: entered.Description || '',
    ResourceName: entered.ResourceName || { eval: 'record.getResourceName()' },
    ...keyMembers(entered),
    FieldName: entered.FieldName || '_ATTRIBUTES.AT_KEYS',
    atKeyField: entered.atKeyField || 'AT_KEY',
    InputValidatorPath: entered.InputValidatorPath || '',
    AppName: entered.AppName || 'MeridaxDashboard',
    ConnectionId: entered.ConnectionId || (Connections.LOCAL ? 'LOCAL' : 'MX'),
    ...enteredMembers(entered, ['fileName']),
  };
}
