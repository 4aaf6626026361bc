import { EditCommand } from '../../drawing/editing/edit-command.ts';
import type { SelectionSet } from '../../drawing/editing/selection-set.ts';
import { CommandController } from '../../drawing/tools/command-controller.ts';
import { Qel, resolveName } from '../../foundation/names/names.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { takePicture } from '../../map/facade/picture.ts';
import { sharePicture } from '../../platform/shell/sharing.ts';
import { showAlert } from '../../platform/widgets/alert.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { writeDateTime } from '../../records/answers/date-texts.ts';

const STILL_DRAWING =
  'Error: cannot print screen while drawing/editing is in progress. Please finish editing the current record and try again.';

/** Saves a picture of the map as it is on the screen. */
async function saveMapImage(): Promise<void> {
  const { applicationObjects, mapName } = Qel.CommandContext;
  const map = applicationObjects.getObjectByName(ApplicationObjectNames.MAP);
  if (!map) return;
  try {
    showToast('Taking a picture of the map…', { duration: 1500 });
    const { picture, missing } = await takePicture(map.getRootElement());
    const [day] = writeDateTime(new Date()).split('T');
    const isShared = await sharePicture(picture, `Map ${day}.png`);
    if (isShared && missing > 0) {
      showToast('Some images are missing in the picture: their service does not let them be saved.');
    }
  } catch (failure) {
    logError(`${mapName}: ${(failure as Error).message}`);
    showAlert(`The map could not be saved as a picture. ${(failure as Error).message}`);
  }
}

/** Shows the record that was edited last as selected. Kept to take the one before it off the map. */
let selection: { execute(): void; destroy?(): void } | undefined;

/** The record on which the editing tool has worked stays shown when the tool has ended. */
function keepSelection(): void {
  const { editComplete } = EditCommand;
  const finished = editComplete.addCallback((selectionSet: SelectionSet) => {
    editComplete.removeCallback(finished);
    const { applicationObjects } = Qel.CommandContext;
    const DisplayMapSelect = resolveName('Qel.Toolkit.Commands.DisplayMapSelect');
    selection?.destroy?.();
    selection = undefined;
    if (!DisplayMapSelect) return;
    const shown = {
      Record: selectionSet.getEditRecord() ?? undefined,
      Resource: selectionSet.getEditLayer()?.getResource(),
      BalloonDisplay: false,
      StyleOverrides: applicationObjects.getObjectByName('selectStyleOverrides'),
    };
    selection = new DisplayMapSelect(shown, Qel.CommandContext);
    selection!.execute();
  });
}

/** Ends any drawing or editing tool, and then saves a picture of the map. */
export function exportMapImage(): void {
  const tool = CommandController.getActiveCommand('drawing');
  if (!tool) {
    saveMapImage();
    return;
  }
  if (tool === EditCommand) keepSelection();
  tool.cancel((isCancelled) => {
    if (isCancelled) saveMapImage();
    else showAlert(STILL_DRAWING);
  });
}
