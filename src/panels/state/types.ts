import type { SharedAnswers } from '../../state/open-entries.ts';

/** A button of a panel. Its owner finds it in the page by its id, and attaches what a tap does. */
export interface PanelCommand {
  location: 'left' | 'center' | 'right';
  id: string;
  /** The label. */
  name?: string;
  /** Name in the icon font, without "fa-". */
  icon?: string;
}

export type CommandBarName = 'footerOne' | 'footerTwo';
export type CommandSet = Partial<Record<PanelCommand['location'], PanelCommand>>;

export interface PanelPage extends Partial<Record<CommandBarName, CommandSet>> {
  wfsId: string;
}

/** What the store knows of a panel: everything but its contents. */
export interface SurfacePanel {
  /** Also the panel's id in the page. */
  id: string;
  /** Tells apart panels of the same id; unique for each one that is created. */
  panelKey?: string;
  name?: string;
  title?: string;
  isHidden?: boolean;
  /** Whether the user's closing drops the panel; otherwise it hides. */
  removeOnClose?: boolean;
  pages: PanelPage[];
  /** The page whose commands are shown. */
  currentPage: string;
  /** What the owner of several panels knows of the entries in all of them. */
  answers?: SharedAnswers;
  /** Id of the hidden element in which the contents wait for their panel. */
  domId?: string;
  hasCommands?: boolean;
  /** "true" adds a bar with the button "Finished". */
  showFinishButton?: string;
  isMap?: boolean;
  /** Further classes of the body (modals) or of each part (full-screen panels). */
  containerClass?: string;
  panelClasses?: string;
  headerClasses?: string;
  bodyClasses?: string;
  footerClasses?: string;
  hideHeader?: boolean;
  hideFooter?: boolean;
  width?: string;
  height?: string;
  text?: string;
  /** Of the kinds that may show several panels; the others keep one for the whole branch. */
  onCloseCallback?: OnClose;
}

export type OnClose = (() => void) | null;

/** The branch of one kind; its panels stand under the name of the kind's list. */
export interface PanelBranch {
  isOpen?: boolean;
  onCloseCallback?: OnClose;
  preventOutsideClose?: boolean;
  [list: string]: SurfacePanel[] | boolean | OnClose | undefined;
}
