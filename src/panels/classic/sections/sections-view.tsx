/*
 * Draws the section panels of the store and fills each section with an element made outside the
 * view. The connected container hands the panels down, a panel looks up its active section for the
 * title, and ForeignElements fetches the element of a section by its legacyId. Closing goes back
 * to the store as an action and comes round again as isCollapsed.
 */
import './sections.css';
import { toElements } from '../../../cards/templates/markup.ts';
import { connected } from '../../../foundation/store/connected.tsx';
import { ForeignElements } from '../../../foundation/store/foreign-elements.tsx';
import { memo } from '../../../foundation/store/memo.tsx';
import { join } from '../../views/command-bar.tsx';
import { useFocus } from '../../views/focus.ts';
import { TitleBar } from '../../views/panel-parts.tsx';
import { closePanel } from './actions.ts';
import { SECTIONS_BRANCH, type SectionPanel, type SectionPanelState } from './reducer.ts';

/**
 * The element must be in the document by then; if it is not, the section gets an empty list.
 */
function takeElement(id: string): Element[] {
  const element = document.getElementById(id);
  return element ? [element] : [];
}

const PanelWithSections = memo(function PanelWithSections(props: {
  panel: SectionPanel;
  close(panelId: string): void;
}) {
  const { panel, close } = props;
  const { id, isCollapsed, activeSection, sections, panelProperty, toolBarProperty, sectionProperty } = panel;
  const active = sections.find((section) => section.id === activeSection);
  // Titles are kept as markup, so entities and tags are resolved here to plain text; with no
  // active section there is no title.
  const title = active && (toElements(active.title).textContent ?? '');
  return (
    <div
      ref={useFocus<HTMLDivElement>(isCollapsed)}
      id={id}
      tabIndex={-1}
      class={join('panel stack-4 section-panel width-40', panelProperty)}
      role="dialog"
      aria-label={title || undefined}
      aria-hidden={isCollapsed ? 'true' : 'false'}
    >
      <TitleBar panelId={id} title={title} className={toolBarProperty} onClose={() => close(id)} />
      <div class="panel-body">
        {sections.map((section) => (
          <section
            key={section.id}
            id={section.id}
            class={join(sectionProperty, section.id !== activeSection && 'hide')}
          >
            <ForeignElements take={() => takeElement(section.legacyId)} />
          </section>
        ))}
      </div>
    </div>
  );
});

/** The panels with sections, each over the map until it is closed. */
function SectionPanels({ panels = [], close }: Partial<SectionPanelState> & { close(id: string): void }) {
  return panels.map((panel) => <PanelWithSections key={panel.id} panel={panel} close={close} />);
}

export const SectionPanelContainer = connected(SectionPanels, SECTIONS_BRANCH, (dispatch) => ({
  // Closing only collapses the panel; it stays in the list with its sections.
  close: (panelId: string) => dispatch(closePanel(panelId, true)),
}));
