/** The commands that a toolbar file names by the id of a button alone, or by their dotted class name. */
import type { RecordAction } from '../../edits/records/edited-records.ts';
import type { TransactionClient } from '../../edits/transaction-client.ts';
import { errorMessage, isOffline, isTimeout } from '../../foundation/connection/types.ts';
import { Qel } from '../../foundation/names/names.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import { RecordMemento, RecordSetModifiedMemento } from '../../foundation/undo/mementos.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import type { NamedStack, OperationGroup } from '../../foundation/undo/operations.ts';
import { error as logError } from '../../foundation/util/log.ts';
import type { ComposedMap } from '../../map/composition/composition.ts';
import { addCallback } from '../../map/facade/callbacks.ts';
import { autoPanning } from '../../map/facade/device-position.ts';
import { setView } from '../../map/facade/view.ts';
import {
  getPosition,
  hasPositionService,
  LONGEST_SEARCH,
  NoPosition,
} from '../../platform/shell/position.ts';
import { showAlert } from '../../platform/widgets/alert.ts';
import { tellWhenSlow } from '../../platform/widgets/slow-notice.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { GeoLocationManager } from '../../position/location-manager.ts';
import { nameChange } from '../../resources/change-words.ts';
import { seenAs } from '../../resources/resource.ts';
import { type CommandContext, remoteConnectionOf } from '../../state/application-context.ts';
import { showAbout } from './about-window.ts';
import { clearCaches } from './clear-caches.ts';
import { exportMapImage } from './export-image.ts';
import { RWKLogout } from './full-logout.ts';
import { logOut } from './log-out.ts';

const POSITION_ZOOM = 17;

const context = (): CommandContext => Qel.CommandContext;
const findMap = (): ComposedMap | undefined =>
  context().applicationObjects.getObjectByName(ApplicationObjectNames.MAP);

/** Undoing a deletion makes the record anew: that is what lies on the way back from it. */
const INVERSE: Record<RecordAction, RecordAction> = { Insert: 'Delete', Delete: 'Insert', Update: 'Update' };

/**
 * What the next step back, or forth again, is about: "new inspection and 2 more". Empty where no record is changed. In an open group
 * that is its newest operation.
 */
function namesIn(stack: NamedStack<OperationGroup>, isRedo = false): string {
  const group = stack.stack.findLast((each) => each.getCount() > 0);
  const operations =
    group && group === OperationManager.getCurrentGroup() ? group.stack.slice(-1) : group?.stack;
  const entries = operations?.flatMap((operation) => operation.stack) ?? [];
  // On the way forth the last change comes first.
  if (isRedo) entries.reverse();
  const names = new Map<string, string>();
  for (const { memento } of entries) {
    if (!(memento instanceof RecordMemento || memento instanceof RecordSetModifiedMemento)) continue;
    const { record, action } = memento;
    const layer = record.getResourceName();
    const key = `${layer} ${record.getKey()}`;
    // What is made and then filled in is new.
    if (names.has(key)) continue;
    const states = 'oldRecord' in memento ? [record, memento.oldRecord] : [record];
    const made = isRedo ? seenAs(states.reverse(), INVERSE[action]) : seenAs(states, action);
    names.set(key, nameChange(made, layer));
  }
  const [first] = names.values();
  return names.size > 1 ? `${first} and ${names.size - 1} more` : (first ?? '');
}

class Undo {
  exec(): void {
    // The menu covers the map, and nobody would see it there.
    const what = namesIn(OperationManager._undoStack);
    if (OperationManager.undo()) showToast(what ? `Undone: ${what}` : 'The last change is undone.');
  }
}

class Redo {
  exec(): void {
    const what = namesIn(OperationManager._redoStack, true);
    if (OperationManager.redo()) showToast(what ? `Done again: ${what}` : 'The change is back.');
  }
}

/** Goes back to the view with which the map composition opens. */
class HomeView {
  exec(): void {
    const map = findMap();
    if (!map?.homeView) return;
    // The next fix would take the map back to the user, and so would a position that is still looked for.
    autoPanning.deactivate();
    isPositionWanted = false;
    map.setView({ center: map.homeView.center, zoom: map.homeView.zoom });
  }
}

/** Whether the device is looking for its position, and whether the map is to go there. */
let isLocating = false;
let isPositionWanted = false;

const isDrawing = () => StoreManager.get('QEL.OVV.DrawingBar.isShown');

/** What the user works with on the map: a drawing, or the record of the card that is open. */
const atWork = () => isDrawing() || StoreManager.get('QEL.OVV.DetailPanel.recordSet');

/** Shows the place where the user stands, once. */
class GeoLocate {
  exec(): void {
    if (!hasPositionService()) {
      showAlert('Your browser does not support this function.');
      return;
    }
    isPositionWanted = true;
    const map = findMap();
    // Who draws on meanwhile needs the map where it is.
    const stay = () => {
      if (isDrawing()) isPositionWanted = false;
    };
    if (map && isDrawing()) addCallback(map, 'mousedown', stay, true);
    if (isLocating) return;
    isLocating = true;
    const former = atWork();
    const endSlowNotice = tellWhenSlow('Finding your position…');
    const endNotice = () => {
      isLocating = false;
      endSlowNotice();
    };
    getPosition(
      ({ coords }) => {
        endNotice();
        GeoLocationManager.followAgain();
        // Indoors it takes long, and what was begun since must not move away.
        if (!isPositionWanted || (atWork() && atWork() !== former)) return;
        setView(findMap(), { center: { x: coords.longitude, y: coords.latitude }, zoom: POSITION_ZOOM });
      },
      (failure) => {
        endNotice();
        showAlert(new NoPosition(failure).message);
      },
      { timeout: LONGEST_SEARCH },
    );
  }
}

function reasonOf(failure: unknown): string {
  if (isOffline(failure)) return 'There is no network.';
  return isTimeout(failure) ? 'There was no answer.' : errorMessage(failure);
}

/** While the service publishes a version, there is none. */
let isPublishing = false;

/** Sends the edits that wait, publishes everything that was edited, and opens a new edit version. */
class CheckIn {
  exec(): void {
    const { applicationObjects, appName } = context();
    const client: TransactionClient | null = remoteConnectionOf(applicationObjects).getTransactionClient();
    const endNotice = tellWhenSlow('Sending your changes…');
    const showResult = (text: string, isDone = false) => {
      endNotice();
      showToast(text, { isDone });
    };
    OperationManager.dequeue((isEmpty, notAccepted) => {
      if (!isEmpty) {
        showResult('Your changes could not be sent yet. They wait on this device.');
        return;
      }
      // An earlier tap will tell.
      if (isPublishing) {
        endNotice();
        return;
      }
      const rest = notAccepted > 0 ? ` Not accepted, and kept on this device: ${notAccepted}.` : '';
      // The first edit that misses a version opens one, so that there has been none.
      if (!client?.hasActiveVersion()) {
        showResult(`There is nothing to publish.${rest}`);
        return;
      }
      isPublishing = true;
      client.publishVersion(
        () => {
          isPublishing = false;
          client.createVersion(appName, undefined, undefined, logError);
          showResult(`Successfully published this version.${rest}`, notAccepted === 0);
        },
        (failure: unknown) => {
          isPublishing = false;
          showResult(`Failed to publish the version. ${reasonOf(failure)}`);
        },
      );
    });
  }
}

class ShowAbout {
  exec(): void {
    showAbout();
  }
}

/** Saves a picture of the map, once no drawing tool is at work on it. */
class ExportImage {
  exec(): void {
    exportMapImage();
  }
}

/** Forgets who the user is; the page that loads then asks for it. */
class Logout {
  exec(): void {
    logOut();
  }
}

/** Deletes the files and answers that are kept on the device. Edits and the user's own tables stay. */
class ClearCache {
  exec(): void {
    clearCaches();
  }
}

export const DefaultCommands = {
  Undo,
  Redo,
  ExportImage,
  HomeView,
  GeoLocate,
  ShowAbout,
  CheckIn,
  Logout,
  RWKLogout,
  ClearCache,
};
