/*
 * Puts HTML elements into a panel that lives in the store, each element as one section. The
 * constructor adds the panel, render parks the element in the document until a view fetches it by
 * id, and show and hide only change whether the panel is closed. A watch on the store tells when
 * none of the sections put here is left; then, or on remove, the surface lets go of its holder and
 * notifies its listeners.
 */
import { QelEvent } from '../../../foundation/events/event.ts';
import { dispatch } from '../../../foundation/store/store-manager.ts';
import { getGuid } from '../../../foundation/util/basics.ts';
import { callSafely } from '../../../foundation/util/call-safely.ts';
import { debug } from '../../../foundation/util/log.ts';
import type { SurfaceContainer, SurfaceContainerParameters } from '../../../surfaces/container.ts';
import { park, whenGone } from '../../parking.ts';
import {
  addPanel,
  addSection,
  closePanel,
  removePanel,
  removeSection,
  toggleActiveSection,
} from './actions.ts';
import { SECTIONS_BRANCH, type Section, type SectionPanel } from './reducer.ts';

const DEFAULTS: Record<string, any> = {
  location: 'details',
  activeSection: '',
  panelId: 'DetailPanel',
  panelProperty: 'full-height on-right is-translucent has-subpanel-bottom hide2',
  toolBarProperty: '',
  sectionProperty: 'content_section',
  isCollapsed: true,
  sections: [],
};

/** What was given for a parameter, unless it is empty: then the default holds. */
function given(params: SurfaceContainerParameters | undefined): Record<string, any> {
  // Empty values drop out, but a boolean isCollapsed is put back: { location: 0, isCollapsed:
  // false } yields { isCollapsed: false }, so the location stays 'details'.
  const { isCollapsed } = params ?? {};
  const filled = Object.entries(params ?? {}).filter(([, value]) => value);
  return { ...Object.fromEntries(filled), ...(typeof isCollapsed === 'boolean' && { isCollapsed }) };
}

const sectionIdOf = (contents: Element) => `${contents.id}_section`;

/** Shows elements as sections of a panel. The next one that names the same panel takes its place. */
export class SectionSurface implements SurfaceContainer {
  /** Heard once, when the contents are gone, whoever took them away. */
  readonly onDisposeListener = new QelEvent<void>();
  private readonly panelId: string;
  /** What this surface has put into the panel, by the ids of the sections. */
  private readonly sections = new Map<string, Section>();
  private holder: Element | undefined;
  private endWatching: (() => void) | undefined;
  private isDisposed = false;

  constructor(params?: SurfaceContainerParameters) {
    debug('Summary: Constructing "panel" surface container.');
    const { panelId, ...others } = { ...DEFAULTS, ...given(params) };
    // Parameters that DEFAULTS does not name never reach the store.
    const names = Object.keys(DEFAULTS).filter((name) => name !== 'panelId');
    const panel = Object.fromEntries(names.map((name) => [name, others[name]]));
    this.panelId = panelId;
    dispatch(addPanel(panelId, { ...panel, id: panelId } as SectionPanel));
  }

  render(contents: HTMLElement, callback?: () => void): void {
    debug(`Panel: ${contents}`);
    const { panelId } = this;
    contents.id ||= getGuid();
    const id = sectionIdOf(contents);
    // The watch must end first: removing the only section would otherwise count as the end of this
    // surface and notify its listeners in the middle of a render.
    this.endWatching?.();
    dispatch(removeSection(panelId, id));
    this.holder?.remove();
    this.holder = park(contents, `${id}_holder`);
    const title = contents.querySelector('.title')?.innerHTML ?? '';
    const section: Section = { id, legacyId: contents.id, name: title, title };
    dispatch(addSection(panelId, section));
    this.sections.set(id, section);
    this.disposeWithSections();
    // Where no view has taken them, the contents go on waiting.
    if (this.holder.childElementCount === 0) this.holder.remove();
    this.show(callback);
    dispatch(toggleActiveSection(panelId, id));
  }

  show(callback?: () => void): void {
    dispatch(closePanel(this.panelId, false));
    callSafely(callback);
  }

  hide(): void {
    dispatch(closePanel(this.panelId, true));
  }

  remove(callback?: () => void): void {
    debug('Panel: remove');
    this.endWatching?.();
    // Once this surface is disposed, the panel of this name may belong to a later one, so it is
    // left alone.
    if (!this.isDisposed) dispatch(removePanel(this.panelId));
    callSafely(callback);
    this.dispose();
  }

  private disposeWithSections(): void {
    this.isDisposed = false;
    // Compares the objects, not just the ids, since a later surface may bring a section with the
    // same id.
    const hasOwn = ({ sections }: SectionPanel) =>
      sections.some((section) => this.sections.get(section.id) === section);
    this.endWatching = whenGone(`${SECTIONS_BRANCH}.panels`, hasOwn, () => this.dispose());
  }

  private dispose(): void {
    if (this.isDisposed) return;
    // Set before the listeners run, so that one which calls remove does not start this over.
    this.isDisposed = true;
    this.holder?.remove();
    this.sections.clear();
    this.onDisposeListener._notify();
  }
}
