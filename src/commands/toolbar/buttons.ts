import { DrawMenu, MeasureMenu } from '../drawing/tool-menus.ts';
import { DefaultCommands } from './default-commands.ts';

export interface Command {
  /** Missing where the button only shows something. */
  exec?(): void;
  isEnabled?(): boolean;
}

export interface CommandClass {
  new (parameters: object, context: unknown, label?: string): Command;
  /** Called when a button of the command comes on show: what a tap will need can be fetched by then. */
  prepare?(resource: null, parameters: object): void;
}

/** What a toolbar file gets for the id of a button alone. */
interface DefaultButton {
  Command: CommandClass;
  cssClass?: string;
  /** A tap is announced although no command runs. */
  isCounted?: boolean;
}

/** Only an icon; a part of the page may bind itself to it. */
class Placeholder {}

class EmptyCommand {
  exec(): void {}
}

export const DEFAULT_BUTTONS: ReadonlyMap<string, DefaultButton> = new Map<string, DefaultButton>([
  ['filterIcon', { Command: Placeholder, isCounted: true }],
  ['legendIcon', { Command: Placeholder, isCounted: true }],
  ['resultsListIcon', { Command: Placeholder, isCounted: true }],
  ['drawIcon', { Command: DrawMenu, cssClass: 'toolbar-draw' }],
  ['measureIcon', { Command: MeasureMenu }],
  ['homeViewIcon', { Command: DefaultCommands.HomeView }],
  ['exportImageIcon', { Command: Placeholder }],
  ['printIcon', { Command: EmptyCommand }],
  ['mapViewIcon', { Command: Placeholder }],
  ['MapViewList', { Command: Placeholder }],
  ['bookmarkIcon', { Command: EmptyCommand }],
  ['fullscreenIcon', { Command: Placeholder }],
  ['undoIcon', { Command: DefaultCommands.Undo }],
  ['redoIcon', { Command: DefaultCommands.Redo }],
  ['advancedIcon', { Command: Placeholder }],
  ['helpIcon', { Command: Placeholder }],
  ['geolocate', { Command: DefaultCommands.GeoLocate }],
  ['showAbout', { Command: DefaultCommands.ShowAbout }],
  ['checkIn', { Command: DefaultCommands.CheckIn }],
  ['clearCache', { Command: DefaultCommands.ClearCache }],
  ['logout', { Command: DefaultCommands.RWKLogout }],
]);

/** Files of the icons that a toolbar file names without a path. */
const ICONS = new Map([
  ['Geolocate', 'Geolocate.png'],
  ['Filters', 'search.png'],
  ['ShowList', 'List.png'],
  ['FieldDataCollection', 'DataCollection.png'],
  ['HomeView', 'ZoomToBounds.png'],
  ['Legend', 'layerlist.png'],
  ['ExportImage', 'ExportImage.png'],
  ['AddPolygonRecord', 'ThematicMapper.png'],
  ['AddLineRecord', 'DrawLine.png'],
  ['AddSymbolRecord', 'ShapeLoader.png'],
  ['AddLabelRecord', 'LabelLayer.png'],
  ['Measure', 'Measure.png'],
  ['Undo', 'Undo.png'],
  ['Redo', 'Redo.png'],
  ['Bookmarks', 'Bookmarks.png'],
  ['About', 'Help.png'],
  ['ChangeTargetLayer', 'ChangeTargetLayer.png'],
  ['NewLayer', 'NewLayer.png'],
  ['Save', 'Save.png'],
]);

/** The address of a button's icon, which a toolbar file gives by name or by path; empty when it gives none. */
export function iconAddress(icon: string | undefined, imageLocation: string): string {
  if (icon === undefined) return '';
  const file = ICONS.get(icon);
  const path = file ? `$(IMAGE_LOCATION)Toolbar/Mobile/${file}` : icon;
  return path.replace('$(IMAGE_LOCATION)', () => imageLocation);
}
