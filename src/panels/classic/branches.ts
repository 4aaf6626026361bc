import type { PanelBranch } from '../state/types.ts';
import type { ConfirmState } from './confirmation/reducer.ts';
import type { DetailsState } from './details/reducer.ts';
import type { RecordingState } from './recording/reducer.ts';
import type { SectionPanelState } from './sections/reducer.ts';

/** Branches below `QEL.GC` for which the app's own store has no reducer: a page around the app may add them. */
export interface ClassicBranches {
  AALPanel: RecordingState;
  Confirm: ConfirmState;
  DetailPanel: DetailsState;
  ModalV2: PanelBranch;
  SectionPanel: SectionPanelState;
  QuarroConfig: { ConnectionId?: string; maxDropTableRetries?: number };
}
