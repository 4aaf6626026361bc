import {
  ADD_PANEL,
  ADD_SECTION,
  CLOSE_PANEL,
  REMOVE_PANEL,
  REMOVE_SECTION,
  TOGGLE_ACTIVE_SECTION,
} from './actions.ts';

/** One of the contents of a panel. */
export interface Section {
  id: string;
  /** Id of the element that the section shows. */
  legacyId: string;
  name: string;
  /** Markup. */
  title: string;
}

/** A panel with several contents, of which one is shown. */
export interface SectionPanel {
  id: string;
  location: string;
  /** Id of the section that is shown. */
  activeSection: string;
  /** Classes of the panel, its title bar and its sections. */
  panelProperty: string;
  toolBarProperty: string;
  sectionProperty: string;
  isCollapsed: boolean;
  sections: Section[];
}

export const SECTIONS_BRANCH = 'QEL.GC.SectionPanel';

export interface SectionPanelState {
  panels: SectionPanel[];
}

export function sectionPanelReducer(
  state: SectionPanelState = { panels: [] },
  action: any,
): SectionPanelState {
  const others = () => state.panels.filter(({ id }) => id !== action.panelId);
  const change = (edit: (panel: SectionPanel) => Partial<SectionPanel>): SectionPanelState => ({
    panels: state.panels.map((panel) => (panel.id === action.panelId ? { ...panel, ...edit(panel) } : panel)),
  });
  switch (action.type) {
    case ADD_PANEL:
      return { panels: [...others(), action.panel] };
    case REMOVE_PANEL:
      return { panels: others() };
    case CLOSE_PANEL:
      return change(() => ({ isCollapsed: action.isClosed }));
    case ADD_SECTION:
      return change(({ sections }) => ({ sections: [...sections, action.section] }));
    case REMOVE_SECTION:
      return change(({ sections }) => ({ sections: sections.filter(({ id }) => id !== action.sectionId) }));
    case TOGGLE_ACTIVE_SECTION:
      return change(() => ({ activeSection: action.sectionId }));
    default:
      return state;
  }
}
