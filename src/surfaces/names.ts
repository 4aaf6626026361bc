/*
 * Puts the members of the surfaces under public names, with calls that run once as the module
 * loads; it exports nothing, so it has to be imported for that effect. Keys in shorthand take the
 * name of the import, so renaming an import here also changes the name handed to publishAll.
 * Importing PageTransitions has an effect of its own: its module binds the pages and triggers of
 * the document.
 */
import { publish, publishAll, publishGlobal } from '../foundation/names/names.ts';
import { MenuBalloon } from './balloon-menu/menu-balloon.ts';
import { Balloon } from './classic/balloon.ts';
import { ClassicUIDialog } from './classic/dialog.ts';
import { ShowMoreResults } from './classic/more-results.ts';
import { Page } from './classic/page.ts';
import { Summary } from './classic/summary.ts';
import { AddContactCommand } from './commands/add-contact-command.ts';
import { CopyGeometryCommand } from './commands/copy-geometry-command.ts';
import { OpenUrl } from './commands/open-url.ts';
import { ShowInSurfaceCommand } from './commands/show-in-surface.ts';
import { SurfaceContainerFactory } from './container-factory.ts';
import { FieldPickerComponent } from './field-picker/field-picker-component.ts';
import { FieldPickerUI } from './field-picker/field-picker-ui.ts';
import { Help } from './help/help.ts';
import { HelpEnabledControl } from './help/help-control.ts';
import { PageTransitions } from './page-stack/page-transitions.ts';
import { MapCard } from './thumbnails/map-card.ts';
import { ShowLargeThumbnail } from './thumbnails/show-large-thumbnail.ts';
import { ThumbnailMapView } from './thumbnails/thumbnail-map-view.ts';
import { DisambiguationDialog } from './tooltips/disambiguation-dialog.ts';
import { EditTooltipFields } from './tooltips/edit-tooltip-fields.ts';
import { EditTooltipPicker } from './tooltips/edit-tooltip-picker.ts';
import { Tooltip } from './tooltips/tooltip.ts';
import { TooltipList } from './tooltips/tooltip-list.ts';

publishGlobal('MenuBalloon', MenuBalloon);
publishGlobal('PageTransitions', PageTransitions);
publishAll('Qel.Toolkit.UI.Surfaces', {
  Balloon,
  ClassicUIDialog,
  Page,
  ShowMoreResults,
  Summary,
  SurfaceContainerFactory,
});
publish('Qel.Toolkit.Help', Help);
publish('Qel.Toolkit.UI.HelpEnabledControl', HelpEnabledControl);
publishAll('Qel.Toolkit.UI', { DisambiguationDialog, Tooltip, TooltipList });
// ShowInSurfaceCommand and OpenUrl are each entered under two keys. Both keys hold the same class,
// so instanceof and static members agree whichever name a caller uses.
publishAll('Qel.Toolkit.Commands', {
  CopyGeometryCommand,
  DetailsCommand: ShowInSurfaceCommand,
  EditTooltipFields,
  EditTooltipPicker,
  OpenUrl,
  OpenUrlCommand: OpenUrl,
  ShowInSurfaceCommand,
  ShowLargeThumbnail,
  ThumbnailMapView,
});
publish('Qel.Toolkit.MapCard', MapCard);
publish('Qel.Cookbook.Commands.AddContactCommand', AddContactCommand);
// The prefix was already used above, for the tooltips and in the path of HelpEnabledControl. Those
// names stay reachable only if publishAll adds to what a prefix holds.
publishAll('Qel.Toolkit.UI', { FieldPickerComponent, FieldPickerUI });
