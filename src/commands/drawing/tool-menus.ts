/*
 * Builds the menus for drawing and measuring and starts the tool that the user picks. A menu finds
 * the map and shows its choices as buttons in a dialog; pressing one closes the dialog and runs
 * the choice on that map. Drawings first get a target from the drawings layer and then start in
 * the map's session, while measures start there with null as target. Text asks for its words
 * before that, and a plan needs a picture from the listing of a folder.
 */
import '../../platform/look/cards.css';
import '../../platform/look/forms.css';
import { listingKeyOf } from '../../foundation/connection/query-proxy.ts';
import { listOf } from '../../foundation/connection/types.ts';
import { Qel } from '../../foundation/names/names.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { dispatch, StoreManager } from '../../foundation/store/store-manager.ts';
import { fieldReplace } from '../../foundation/util/texts.ts';
import type { QelMap } from '../../map/object/types.ts';
import { deviceCache } from '../../offline/kept-files/device-cache.ts';
import { type Dialog, openDialog } from '../../platform/widgets/dialog.ts';
import { tellWhenSlow } from '../../platform/widgets/slow-notice.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { remoteConnectionOf } from '../../state/application-context.ts';
import { toggleSlideMenu } from '../../state/branches/main-container.ts';
import { type Drawing, drawingSessionOf, type Target } from './drawing-session.ts';
import { withDrawingsLayer } from './drawings-layer.ts';
import area from './pictures/area.svg?inline';
import box from './pictures/box.svg?inline';
import byHand from './pictures/by-hand.svg?inline';
import circle from './pictures/circle.svg?inline';
import line from './pictures/line.svg?inline';
import plan from './pictures/plan.svg?inline';
import symbol from './pictures/symbol.svg?inline';
import text from './pictures/text.svg?inline';

interface Choice {
  label: string;
  picture?: string;
  run(map: QelMap): void;
}

/**
 * Returns the function that a choice runs, so the layer is not asked for until the button is
 * pressed.
 */
const draw = (drawing: Drawing) => (map: QelMap) =>
  withDrawingsLayer(map, (target) => drawingSessionOf(map).start(drawing, target));

const measure = (drawing: Drawing) => (map: QelMap) => drawingSessionOf(map).start(drawing, null);

/**
 * The table calls draw while the module loads, so draw has to stand above it. The functions
 * askForText and choosePlan are hoisted and may follow below.
 */
const DRAWINGS: Choice[] = [
  { label: 'Area', picture: area, run: draw('area') },
  { label: 'Line', picture: line, run: draw('line') },
  { label: 'Circle', picture: circle, run: draw('circle') },
  { label: 'Box', picture: box, run: draw('box') },
  { label: 'By hand', picture: byHand, run: draw('byHand') },
  { label: 'Symbol', picture: symbol, run: draw('symbol') },
  { label: 'Text', picture: text, run: askForText },
  { label: 'Plan', picture: plan, run: choosePlan },
];

const MEASURES: Choice[] = [
  { label: 'Line', picture: line, run: measure('measureLine') },
  { label: 'Area', picture: area, run: measure('measureArea') },
];

function buttonOf({ label, picture }: Choice, onPress: () => void): HTMLButtonElement {
  const button = document.createElement('button');
  // A button without a type would submit a form around it.
  button.type = 'button';
  button.className = 'button';
  if (picture) {
    const image = document.createElement('img');
    image.src = picture;
    // The label beside the picture already says what it is, so the empty text lets screen readers
    // pass over it.
    image.alt = '';
    button.append(image);
  }
  // A string is appended as plain text, so a file name that contains markup characters is shown as
  // it is written.
  button.append(label);
  button.addEventListener('click', onPress);
  return button;
}

/** Offers some choices, each a button under the thumb. A touch beside them leads back. */
function choose(title: string, choices: readonly Choice[], map: QelMap): void {
  const content = document.createElement('div');
  content.className = 'card-commands';
  const dialog = openDialog({ title, content });
  content.append(
    ...choices.map((choice) =>
      buttonOf(choice, () => {
        // Closes first, because the choice may open a dialog of its own, as the text and the plans
        // do.
        dialog.close();
        choice.run(map);
      }),
    ),
  );
  // Clicks on the buttons bubble up to here as well, but with another target. Just a click on the
  // dialog element itself closes it.
  dialog.element.addEventListener('click', ({ target }) => {
    if (target === dialog.element) dialog.close();
  });
}

function askForText(map: QelMap): void {
  const content = document.createElement('div');
  content.className = 'js-text-input';
  const field = document.createElement('input');
  field.type = 'text';
  field.maxLength = 200;
  field.ariaLabel = 'Text';
  field.autofocus = true;
  content.append(field);
  // Shared by the main button and the Enter key. It takes the dialog as a parameter, since it is
  // defined before the dialog is opened.
  const place = (dialog: Dialog) => {
    const words = field.value.trim();
    // Blank words would leave nothing to place, so the dialog stays open and the field gets the
    // focus back.
    if (!words) {
      field.focus();
      return;
    }
    dialog.close();
    withDrawingsLayer(map, (target) => drawingSessionOf(map).start('text', target, words));
  };
  const dialog = openDialog({
    title: 'What is to be written?',
    content,
    buttons: [{ label: 'Place it', isMain: true, onPress: place }, { label: 'Cancel' }],
  });
  field.addEventListener('keydown', ({ key }) => {
    if (key === 'Enter') place(dialog);
  });
  field.focus();
}

/**
 * Picks the pictures out of a listing and also cuts the ending off for the label:
 * "Ground.floor.PNG" passes and is shown as "Ground.floor".
 */
const PICTURE = /\.(png|jpe?g|svg)$/i;

/** A plan is a picture in the user's folder of drawings. */
function choosePlan(map: QelMap): void {
  // The target comes before the search, so the folder is not listed unless there is a layer to lay
  // a plan on.
  withDrawingsLayer(map, (target) => {
    const { applicationObjects } = Qel.CommandContext;
    const folders = applicationObjects.getObjectByName(ApplicationObjectNames.KNOWN_FOLDER_LOCATIONS);
    const folder = String(fieldReplace('$(DRAWINGS)', folders));
    const endNotice = tellWhenSlow('Looking for your plans…');
    // Taken before the request goes out and checked when the answer arrives. An answer that is no
    // longer wanted is neither kept nor shown.
    const isWanted = drawingSessionOf(map).ask();
    const take = (answer: any) => {
      endNotice();
      if (!isWanted()) return;
      // Plans that have been seen can also be laid without a network.
      deviceCache.set('browsepath', listingKeyOf({ search_pattern: `${folder}/*` }), answer);
      const files: { name: string }[] = listOf(answer?.Files?.File);
      const pictures = files.map(({ name }) => name).filter((name) => PICTURE.test(name));
      // A listing of "a.png" and "notes.txt" leaves one picture, which is laid without a question.
      // Two or more lead to a second menu, and none to a hint.
      if (pictures.length === 0) {
        showToast('There is no plan yet. Put a picture of it into your folder of drawings.');
      } else if (pictures.length === 1) layPlan(map, target, `${folder}/${pictures[0]}`);
      else {
        // The label loses its ending, but the path keeps the full name, as the file is found by
        // it.
        const choices = pictures.map((name) => ({
          label: name.replace(PICTURE, ''),
          run: () => layPlan(map, target, `${folder}/${name}`),
        }));
        choose('Plans', choices, map);
      }
    };
    // Asks for all files; take sorts out the pictures afterwards. Both callbacks end the slow
    // notice, so it cannot outlast the request.
    remoteConnectionOf(applicationObjects).getJson(
      'BrowsePath.aspx',
      { folder_name: folder, search_pattern: '*' },
      take,
      () => {
        endNotice();
        showToast('Your plans could not be found. Check the connection and try again.');
      },
    );
  });
}

function layPlan(map: QelMap, target: Target, picture: string): void {
  drawingSessionOf(map).startPlan(picture, target);
}

/** The map on which the work is, with nothing over it. */
function findMap(): QelMap | undefined {
  // The action is a toggle: sent while the menu is hidden, it would open it instead.
  if (StoreManager.get('QEL.OVV.MainContainer.menuIsShown')) dispatch(toggleSlideMenu());
  return Qel.CommandContext.applicationObjects.getObjectByName(ApplicationObjectNames.MAP);
}

/** Offers everything that can be drawn on the map. */
export class DrawMenu {
  exec(): void {
    const map = findMap();
    if (map) choose('Draw', DRAWINGS, map);
  }
}

/** Offers what can be measured on the map. Nothing of it is stored. */
export class MeasureMenu {
  exec(): void {
    const map = findMap();
    if (map) choose('Measure', MEASURES, map);
  }
}
