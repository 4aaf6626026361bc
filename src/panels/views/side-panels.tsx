import { cloneElement, type VNode } from 'preact';
import { memo } from '../../foundation/store/memo.tsx';
import { CommandMenuContainer, goBackInMenu } from '../command-menu/container.tsx';
import { COMMAND_MENU_PANEL, FULL_SCREEN_PANEL, WORKFLOW_PANEL } from '../state/kinds.ts';
import type { CommandBarName, OnClose, SurfacePanel } from '../state/types.ts';
import { CommandBar, join, pagesWith } from './command-bar.tsx';
import { useEntries } from './entries.ts';
import { useFocus } from './focus.ts';
import { closeOnEscape, LoadingWheel, pressCross, TitleBar } from './panel-parts.tsx';
import { keyOf, Panels } from './panels.tsx';

const BARS: [name: CommandBarName, className: string][] = [
  ['footerOne', 'bg-anchor'],
  ['footerTwo', 'bg-success'],
];

/** The bars of all pages; of those that are not current, the buttons are hidden. */
function PanelFooter({ panel, onFinish }: { panel: SurfacePanel; onFinish(): void }) {
  const { hasCommands, hideFooter, footerClasses, currentPage, showFinishButton } = panel;
  return (
    <footer class={join('panel-footer', footerClasses, (!hasCommands || hideFooter) && 'hide')}>
      {BARS.flatMap(([bar, className]) =>
        pagesWith(panel, bar).map(({ wfsId, commands }) => (
          <section key={`${bar} ${wfsId}`} class={`card-section ${className}`}>
            <CommandBar commands={commands} wfsId={wfsId} hide={wfsId !== currentPage} />
          </section>
        )),
      )}
      {showFinishButton === 'true' && (
        <section key="finish" class="card-section bg-success">
          <div class="block-right">
            <button type="button" class="button is-main" onClick={onFinish}>
              <i class="fa fa-check" aria-hidden="true" />
              Finished
            </button>
          </div>
        </section>
      )}
    </footer>
  );
}

interface PanelFrameProps {
  panel: SurfacePanel;
  /** Gets the fields of the panel. */
  contents?: VNode<any>;
  className: string;
  /** Whether the menu of what can be started has its place before the contents. */
  hasMenu?: boolean;
  /** What the phone's back button does; without it, the panel closes. */
  goBack?(panel: HTMLElement): void;
  onClose(panel: SurfacePanel): void;
}

/** One panel with its title, contents and commands. It is drawn again only when its own record is another. */
const PanelFrame = memo(function PanelFrame(props: PanelFrameProps) {
  const { panel, contents, className, hasMenu, goBack = pressCross, onClose } = props;
  const { id, title, isHidden, removeOnClose, panelClasses, headerClasses, hideHeader, bodyClasses } = panel;
  const entries = useEntries(panel);
  const close = () => (removeOnClose ? entries.askFirst(() => onClose(panel)) : onClose(panel));
  return (
    <div
      ref={useFocus<HTMLDivElement>(isHidden, goBack)}
      id={id}
      tabIndex={-1}
      class={join('panel on-right', className, panelClasses)}
      role="dialog"
      aria-label={title || undefined}
      aria-hidden={isHidden ? 'true' : 'false'}
      onKeyDown={closeOnEscape}
      onInput={entries.note}
      onChange={entries.note}
    >
      <TitleBar
        panelId={id}
        title={title}
        className={join(headerClasses, hideHeader && 'hide')}
        onClose={close}
      />
      <LoadingWheel />
      <div class={join('panel-body', bodyClasses)}>
        {hasMenu && (
          <div class="command-menu-host">
            <CommandMenuContainer />
          </div>
        )}
        {contents && cloneElement(contents, panel)}
      </div>
      <PanelFooter panel={panel} onFinish={close} />
    </div>
  );
});

type Look = Pick<PanelFrameProps, 'className' | 'hasMenu' | 'goBack'>;

abstract class SidePanels extends Panels {
  protected draw(panels: SurfacePanel[], look: Look) {
    return panels.map((panel, index) => (
      <PanelFrame
        key={keyOf(panel, index)}
        panel={panel}
        contents={this.props.children}
        onClose={this.close}
        {...look}
      />
    ));
  }

  /** Beside the map on a wide screen, so that both can be worked with. */
  protected get width(): string {
    return this.props.isSmall ? '' : 'width-40';
  }
}

export class FullScreenPanel extends SidePanels {
  protected readonly kind = FULL_SCREEN_PANEL;

  render() {
    return this.draw(this.panels, { className: 'stack-4', hasMenu: true });
  }
}

export class WorkflowPanel extends SidePanels {
  protected readonly kind = WORKFLOW_PANEL;

  /** Who describes a panel by an action may have left it to the branch. */
  protected override callbackOf(panel: SurfacePanel): OnClose | undefined {
    return 'onCloseCallback' in panel ? panel.onCloseCallback : super.callbackOf(panel);
  }

  render() {
    return this.draw(this.panels, { className: join('stack-5', this.width) });
  }
}

const leaveList = (panel: HTMLElement) => {
  if (!goBackInMenu()) pressCross(panel);
};

/**
 * A hidden one is not in the page at all; its contents go with it. One that was opened while the step of a workflow was on show lies
 * over that step, and below the workflow that is started from it.
 */
export class CommandMenuPanel extends SidePanels {
  protected readonly kind = COMMAND_MENU_PANEL;
  /** The steps over which panels were opened. */
  private readonly steps = new Map<string, unknown>();

  protected override callbackOf(panel: SurfacePanel): OnClose | undefined {
    return panel.onCloseCallback;
  }

  render() {
    const { step } = this.props;
    const open = this.panels.filter((panel) => !panel.isHidden);
    for (const id of this.steps.keys()) if (!open.some((panel) => panel.id === id)) this.steps.delete(id);
    return open.flatMap((panel) => {
      if (!this.steps.has(panel.id)) this.steps.set(panel.id, step);
      const isOver = step && this.steps.get(panel.id) === step;
      const className = join('stack-4', this.width, isOver && 'is-over-step');
      return this.draw([panel], { className, goBack: leaveList });
    });
  }
}
