/** The commands that open, close and flip the regions of the main screen. */

import { deselectFeature } from '../../cards/tapped-card.ts';
import { AbstractCommand } from '../../commands/base/abstract-command.ts';
import { CommandWrapper } from '../../commands/base/command-wrapper.ts';
import { logOut } from '../../commands/toolbar/log-out.ts';
import { QelEvent, SilentEvent } from '../../foundation/events/event.ts';
import { dispatch, StoreManager } from '../../foundation/store/store-manager.ts';
import { closeModals } from '../../panels/surfaces.ts';
import * as legend from '../../state/branches/legend-panel.ts';
import { toggleSlideMenu } from '../../state/branches/main-container.ts';
import * as sidePanel from '../../state/branches/side-panel.ts';

export class CloseDetailPanelCommand extends AbstractCommand {
  readonly commandExecuted = new QelEvent<void>();

  override getName(): string {
    return 'Close SummaryPanel Command';
  }

  override exec(): void {
    deselectFeature();
    this.commandExecuted._notify();
  }
}

export class CloseLegendPanelCommand extends AbstractCommand {
  readonly commandExecuted = new QelEvent<void>();

  override getName(): string {
    return 'Close Legend Panel Command';
  }

  override exec(): void {
    dispatch(legend.close());
    this.commandExecuted._notify();
  }
}

export class ToggleLegendCommand extends AbstractCommand {
  readonly commandExecuted = new SilentEvent();

  override getName(): string {
    return 'Toggle Legend Command';
  }

  override exec(): void {
    dispatch(legend.toggle());
  }
}

export class CloseModalContainerCommand extends AbstractCommand {
  readonly commandExecuted = new SilentEvent();

  override getName(): string {
    return 'Close Modal Container Command';
  }

  override exec(): void {
    closeModals();
  }
}

/** Closes the side panel that the parameter `PanelId` names; without it all of them. */
export class CloseSidePanelCommand extends AbstractCommand<{ PanelId: string | null }> {
  readonly commandExecuted = new QelEvent<void>();

  protected override getDefaultParameters() {
    return { PanelId: null };
  }

  override getName(): string {
    return 'Close Side Panel Command';
  }

  override exec(): void {
    const { PanelId } = this.params;
    dispatch(PanelId ? sidePanel.close(PanelId) : sidePanel.closeAll());
    this.commandExecuted._notify();
  }
}

export class ToggleMenuCommand extends AbstractCommand {
  readonly commandExecuted = new SilentEvent();

  override getName(): string {
    return 'Toggle Menu Command';
  }

  override exec(): void {
    dispatch(toggleSlideMenu());
  }
}

const openLists = () => StoreManager.get('QEL.OVV.SidePanel.panels') ?? {};

/** Runs another command, and then closes the side panels. A list that the command has opened is there before its records, and stays. */
export class SidePanelCommandWrapper extends CommandWrapper {
  declare private former: ReturnType<typeof openLists>;

  override getName(): string {
    return 'SidePanel Command Wrapper';
  }

  override exec(recordSet?: unknown): void {
    this.former = openLists();
    super.exec(recordSet);
  }

  protected override finish(): void {
    for (const [id, list] of Object.entries(openLists())) {
      if (list === this.former[id]) dispatch(sidePanel.close(id));
    }
  }
}

const isMenuShown = () => StoreManager.get('QEL.OVV.MainContainer.menuIsShown');

/** Runs another command, and then closes the settings menu, unless that has gone already: a notice at once makes it leave too. */
export class SlideMenuCommandWrapper extends CommandWrapper {
  declare private wasShown: ReturnType<typeof isMenuShown>;

  override getName(): string {
    return 'Slide Menu Command Wrapper';
  }

  override exec(recordSet?: unknown): void {
    this.wasShown = isMenuShown();
    super.exec(recordSet);
  }

  protected override finish(): void {
    if (isMenuShown() === this.wasShown) dispatch(toggleSlideMenu());
  }
}

/** Runs another command, and then closes all modals. */
export class ModalCommandWrapper extends CommandWrapper {
  override getName(): string {
    return 'Modal Command Wrapper';
  }

  protected override finish(): void {
    closeModals();
  }
}

/** Forgets who the user is, and begins anew. */
export class Logout extends AbstractCommand {
  readonly commandExecuted = new SilentEvent();

  override getName(): string {
    return 'Logout Command';
  }

  override exec(): void {
    logOut();
  }
}
