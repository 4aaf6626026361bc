/** The commands that open, close and flip the regions of the main screen. */
import { AbstractCommand } from '../../commands/base/abstract-command.ts';
import { createCommand } from '../../commands/base/create-command.ts';
import { logOut } from '../../commands/toolbar/log-out.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import { error } from '../../foundation/util/log.ts';
import { deselectFeature } from '../../map/selection/highlight.ts';
import { modalActions } from '../../panels/state/actions.ts';
import * as legend from '../../state/branches/legend-panel.ts';
import { toggleSlideMenu } from '../../state/branches/main-container.ts';
import * as sidePanel from '../../state/branches/side-panel.ts';

const dispatch = (action: object) => StoreManager.getStore().dispatch(action);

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
  readonly commandExecuted = new QelEvent<void>();

  override getName(): string {
    return 'Toggle Legend Command';
  }

  override exec(): void {
    dispatch(legend.toggle());
  }
}

export class CloseModalContainerCommand extends AbstractCommand {
  readonly commandExecuted = new QelEvent<void>();

  override getName(): string {
    return 'Close Modal Container Command';
  }

  override exec(): void {
    dispatch(modalActions.closeAll());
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
  readonly commandExecuted = new QelEvent<void>();

  override getName(): string {
    return 'Toggle Menu Command';
  }

  override exec(): void {
    dispatch(toggleSlideMenu());
  }
}

/**
 * Runs the command that the parameter `ClassName` names, with the wrapper's own parameters, and then changes the screen. Work
 * that the command goes on with is not waited for.
 */
abstract class CommandWrapper extends AbstractCommand<{ ClassName?: string }> {
  readonly commandExecuted = new QelEvent<void>();

  protected abstract finish(): void;

  override exec(recordSet?: unknown): void {
    const { ClassName } = this.params;
    if (typeof ClassName !== 'string') {
      error('Missing Command Class Name.');
      return;
    }
    const command = createCommand(ClassName, this.params, this.context, this.label);
    if (!command) {
      error('Missing Command Class.');
      return;
    }
    command.exec(recordSet);
    this.finish();
  }
}

export class SidePanelCommandWrapper extends CommandWrapper {
  override getName(): string {
    return 'SidePanel Command Wrapper';
  }

  protected override finish(): void {
    dispatch(sidePanel.closeAll());
  }
}

export class SlideMenuCommandWrapper extends CommandWrapper {
  override getName(): string {
    return 'Slide Menu Command Wrapper';
  }

  protected override finish(): void {
    dispatch(toggleSlideMenu());
  }
}

export class ModalCommandWrapper extends CommandWrapper {
  override getName(): string {
    return 'Modal Command Wrapper';
  }

  protected override finish(): void {
    dispatch(modalActions.closeAll());
  }
}

/** Forgets who the user is, and begins anew. */
export class Logout extends AbstractCommand {
  readonly commandExecuted = new QelEvent<void>();

  override getName(): string {
    return 'Logout Command';
  }

  override exec(): void {
    logOut();
  }
}
