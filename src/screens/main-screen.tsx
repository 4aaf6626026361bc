import '../platform/look/cards.css';
import '../platform/look/forms.css';
import './main-screen.css';
import { useLayoutEffect } from 'preact/hooks';
import { connected } from '../foundation/store/connected.tsx';
import { autoPanning } from '../map/facade/device-position.ts';
import {
  CommandMenuPanelContainer,
  FullScreenPanelContainer,
  ModalContainer,
  WorkflowPanelContainer,
} from '../panels/containers.tsx';
import { ExternalWrapper } from '../panels/views/external-wrapper.tsx';
import { useFocus } from '../panels/views/focus.ts';
import { ModalContents } from '../panels/views/modals.tsx';
import type { DetailPanelState } from '../state/branches/detail-panel.ts';
import { type MainContainerState, toggleSlideMenu } from '../state/branches/main-container.ts';
import { DetailPanel } from './details/detail-panel.tsx';
import { DrawingBar } from './drawing-bar/drawing-bar.tsx';
import { LegendPanel } from './legend/legend-panel.tsx';
import { SidePanel } from './lists/side-panel.tsx';
import { VantuMapContainer } from './map-view.tsx';
import { MapController } from './menus/map-menu.tsx';
import { SettingMenu } from './menus/setting-menu.tsx';
import { Region } from './region.tsx';
import { SearchToolbarContainer } from './search-bar/search-bar.tsx';
import { StartupScreenContainer } from './startup-card.tsx';
import { UnfinishedBar } from './unfinished/unfinished-bar.tsx';
import { LoadNotice } from './unsaved-edits/load-notice.tsx';

export { MODE } from '../state/branches/main-container.ts';

interface MainPanelProps extends MainContainerState {
  isTablet: boolean;
  /** Only the start-up card stands there so far. */
  isOpening?: boolean;
  toggleSlideMenu(): void;
}

/** What fills each panel. The same at each drawing of the layout, or all panels would be drawn with it. */
const contents = <ExternalWrapper />;
const modalContents = <ModalContents />;
const details = <DetailPanel />;

/** Its element stays, also without a card. */
const DetailRegion = connected(
  ({ recordSet }: DetailPanelState) => (
    <Region class="panel on-right on-bottom stack-1 id-panel-details height-auto" opened={recordSet}>
      {details}
    </Region>
  ),
  'QEL.OVV.DetailPanel',
);

/**
 * Where everything stands on the screen. Regions that have nothing to show take no room. What they show hangs on their
 * own branches of the store, so that the layout itself is hardly ever drawn again.
 */
function MainPanel(props: MainPanelProps) {
  return (
    <div
      class={props.menuIsShown === true ? 'off-canvas-wrap move-right' : 'off-canvas-wrap'}
      data-offcanvas=""
    >
      <StartupScreenContainer isSmall={!props.isTablet} />
      {!props.isOpening && <Regions {...props} />}
    </div>
  );
}

function Regions({ menuIsShown, isTablet, toggleSlideMenu }: MainPanelProps) {
  const menu = useFocus<HTMLDivElement>(!menuIsShown, toggleSlideMenu, true);
  // How the data on the device stand is the first that it says.
  useLayoutEffect(() => menu.current?.scrollTo({ top: 0, behavior: 'instant' }), [menuIsShown]);
  return (
    <>
      <FullScreenPanelContainer>{contents}</FullScreenPanelContainer>
      <CommandMenuPanelContainer>{contents}</CommandMenuPanelContainer>
      <WorkflowPanelContainer>{contents}</WorkflowPanelContainer>
      <div class="inner-wrap">
        <div
          ref={menu}
          class="panel width2-80 on-left is-off-canvas background-dark stack-2 js-panel-menu is-collapsed"
          role="dialog"
          aria-modal="true"
          aria-label="Menu"
          tabIndex={-1}
          onKeyDown={(event) => event.key === 'Escape' && toggleSlideMenu()}
        >
          <SettingMenu />
        </div>
        <button
          type="button"
          class="exit-off-canvas"
          aria-label="Close the menu"
          // The focus stays in the menu, from where it finds its way back.
          onMouseDown={(event) => event.preventDefault()}
          onClick={toggleSlideMenu}
        />
        <div class="wrapper-panel flex-auto id-wrapper-body state-bottom-open">
          <div class="panel id-panel-main">
            <section class="panel-section order2-2 stack-1 panel-body">
              <SearchToolbarContainer />
              <LoadNotice />
              <MapController />
              <VantuMapContainer id="qelMapDiv" />
            </section>
          </div>
          <DetailRegion />
          <SidePanel panelId="Site" />
          <SidePanel panelId="Contact" />
          <LegendPanel />
          <SidePanel panelId="Property" />
          <DrawingBar />
          <UnfinishedBar />
        </div>
        <ModalContainer isSmall={!isTablet} clear>
          {modalContents}
        </ModalContainer>
      </div>
    </>
  );
}

/** The app's one screen. */
export const VantuMainContainer = connected<{ isTablet: boolean; isOpening?: boolean }>(
  MainPanel,
  'QEL.OVV.MainContainer',
  (dispatch) => ({
    toggleSlideMenu: () => dispatch(toggleSlideMenu()),
    activateAutoPanning: () => autoPanning.activate(),
  }),
);
