/*
 * Draws each panel of the recording branch as a dialog with the recorded time, the covered share,
 * the routes, a button that saves, the given contents and a footer with commands. What the user
 * does goes out through `requests` with the id of the panel; the reducer changes the branch, and
 * the panels are drawn from the new state. Several sections take their classes as ready texts from
 * `detail`, so their look is decided in the reducer and not here.
 */
import '../../../platform/look/forms.css';
import '../../../platform/look/switch.css';
import './recording.css';
import { cloneElement, type VNode } from 'preact';
import { bindActionCreators } from 'redux';
import { connected } from '../../../foundation/store/connected.tsx';
import { memo } from '../../../foundation/store/memo.tsx';
import { CommandBar, hasEntry, join } from '../../views/command-bar.tsx';
import { useEntries } from '../../views/entries.ts';
import { useFocus } from '../../views/focus.ts';
import { pressCross, TitleBar } from '../../views/panel-parts.tsx';
import * as actions from './actions.ts';
import type { PanelRoutes, RecordingDetail, RecordingPanel, RecordingState } from './reducer.ts';

/**
 * `RecordingSurface` builds the path it watches from this name as well, so drawing the panels and
 * noticing their end both depend on it.
 */
export const RECORDING_BRANCH = 'QEL.GC.AALPanel';

/** What the user can ask for, each for the panel of an id. */
interface Requests {
  /**
   * Hides the panel and keeps its routes, whereas `removeAALPanel` drops both.
   */
  closeAALPanel(id: string): void;
  removeAALPanel(id: string): void;
  startRecording(id: string): void;
  pauseRecording(id: string): void;
  saveRecording(id: string): void;
  routeSelected(id: string, routeId: string): void;
  togglePreviewMode(id: string): void;
}

interface PartProps {
  panelId: string;
  detail: RecordingDetail;
  requests: Requests;
}

/** How long it has been recorded, and the switch that starts and pauses it. */
function Status({ panelId, detail, requests }: PartProps) {
  // The switch follows `isChecked` from the store, which starting sets to true and pausing or
  // saving to false. A new panel may lack the value, hence the comparison with true below.
  const { controllerPanelStyle, workingHour, workingMinute, isChecked } = detail;
  return (
    <section class={controllerPanelStyle}>
      <div class="block-left">
        Recorded
        <span class="recording-time">
          {workingHour} hr
          <span id="recordingMinute" />
          {workingMinute} min
        </span>
      </div>
      {/* The words are around the switch: its id is the same in every panel. */}
      <label class="block-right">
        Record
        <span class="switch">
          <input
            type="checkbox"
            id="recording-toggle-m"
            checked={isChecked === true}
            onChange={({ currentTarget }) => {
              // `checked` already holds the new position here, so a switch that was just turned on
              // starts the recording.
              if (currentTarget.checked) requests.startRecording(panelId);
              else requests.pauseRecording(panelId);
            }}
          />
          <span class="switch-knob" />
        </span>
      </label>
    </section>
  );
}

function Routes({ panelId, own, requests }: { panelId: string; own: PanelRoutes; requests: Requests }) {
  // The store keeps an index while the select works with ids: with routes a and b, choosing b
  // sends its id, and the reducer stores 1. An index of -1 finds no route, and the select then
  // gets the empty text.
  const { routes, currentRouteIndex, previewMode } = own;
  return (
    <section class="card-section recording-routes">
      <div class="columns">
        <select
          aria-label="Route"
          value={routes[currentRouteIndex]?.id ?? ''}
          onChange={({ currentTarget }) => requests.routeSelected(panelId, currentTarget.value)}
        >
          {routes.map(({ id, label }) => (
            <option key={id} value={id}>
              {label}
            </option>
          ))}
        </select>
      </div>
      <button type="button" class="button" onClick={() => requests.togglePreviewMode(panelId)}>
        {previewMode ? 'Stop preview' : 'Preview Route'}
      </button>
    </section>
  );
}

function AALPanelFooter({ panel }: { panel: RecordingPanel }) {
  // The reducer sets `hasCommands` with the first command; until then the footer is in the page
  // with the class `hide`.
  const { footerOne, footerTwo, hasCommands } = panel;
  return (
    <footer class={join('panel-footer', !hasCommands && 'hide')}>
      {hasEntry(footerOne) && (
        <section key="one" class="card-section bg-anchor">
          <CommandBar commands={footerOne} />
        </section>
      )}
      {hasEntry(footerTwo) && (
        <section key="two" class="card-section bg-success">
          <CommandBar commands={footerTwo} />
        </section>
      )}
    </footer>
  );
}

interface RecordingFrameProps {
  panel: RecordingPanel;
  routes?: PanelRoutes;
  /** Gets the fields of the panel. */
  contents?: VNode<any>;
  requests: Requests;
}

/**
 * The reducer keeps the object of a panel that an edit does not concern, so the `panel` prop of
 * the other frames stays the same for `memo`.
 */
const RecordingFrame = memo(function RecordingFrame(props: RecordingFrameProps) {
  const { panel, routes, contents, requests } = props;
  const { id, title, isHidden, isSmall, removeOnClose, detail } = panel;
  const entries = useEntries(panel);
  // Dropping the panel goes through `askFirst`, which gets the removal as a callback, because what
  // the user entered would go with it. Hiding keeps the panel in the store and is requested
  // directly.
  const close = () =>
    removeOnClose ? entries.askFirst(() => requests.removeAALPanel(id)) : requests.closeAALPanel(id);
  const part = { panelId: id, detail, requests };
  return (
    <div
      ref={useFocus<HTMLDivElement>(isHidden, pressCross)}
      id={id}
      tabIndex={-1}
      class={join('panel on-right stack-4', !isSmall && 'width-40')}
      role="dialog"
      aria-label={title || undefined}
      aria-hidden={isHidden ? 'true' : 'false'}
      onInput={entries.note}
      onChange={entries.note}
    >
      <TitleBar panelId={id} title={title} onClose={close} />
      <div class="panel-body">
        <Status {...part} />
        <section class="card-section recording-share">
          <strong class={detail.percentageStyle}>{detail.percentage}</strong>
          of total route
        </section>
        {routes && routes.routes.length > 0 && <Routes panelId={id} own={routes} requests={requests} />}
        <section class={detail.completeButtonStyle}>
          <button type="button" class="button is-main" onClick={() => requests.saveRecording(id)}>
            <i class="fa fa-video-camera" aria-hidden="true" />
            Save Recording
          </button>
        </section>
        <section class="recording-contents">{contents && cloneElement(contents, panel)}</section>
      </div>
      <AALPanelFooter panel={panel} />
    </div>
  );
});

interface RecordingPanelsProps extends Partial<RecordingState> {
  children?: VNode<any>;
  requests: Requests;
}

/** The panels in which the recording along a route is followed. They record nothing themselves. */
function RecordingPanels({ aalPanels = [], routes = {}, children, requests }: RecordingPanelsProps) {
  // Routes are looked up by the id of the panel; without an entry the frame gets undefined and
  // leaves the route part out. The defaults cover a branch that has no state yet.
  return aalPanels.map((panel) => (
    <RecordingFrame
      key={panel.id}
      panel={panel}
      routes={routes[panel.id]}
      contents={children}
      requests={requests}
    />
  ));
}

export const AALPanelContainer = connected<{ children?: VNode<any> }>(
  RecordingPanels,
  RECORDING_BRANCH,
  (dispatch) => {
    // The spread brings in the type constants too, but Redux binds only functions and skips the
    // strings. The casts hide a mismatch from the type check, so an action creator renamed in the
    // actions has to be renamed in `Requests` by hand.
    const requests = bindActionCreators({ ...actions } as any, dispatch) as unknown as Requests;
    return { ...requests, requests };
  },
);
