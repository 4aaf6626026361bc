import { SurfaceTransformer } from '../../cards/transformer/first-transformer.ts';
import { SurfaceTransformerV2 } from '../../cards/transformer/record-transformer.ts';
import { StencilClassWidgetList } from '../../cards/widgets/stencil-list.ts';
import { StencilClassWidget } from '../../cards/widgets/stencil-widget.ts';
import { Qel } from '../../foundation/names/names.ts';
import {
  ApplicationObjectNames,
  type ObjectRegistry,
} from '../../foundation/registries/application-objects.ts';
import { error } from '../../foundation/util/log.ts';
import { fieldReplace } from '../../foundation/util/texts.ts';
import { getNodeValue } from '../../foundation/util/xml.ts';
import {
  CommandMenuPanelSurface,
  FullScreenPanelSurface,
  ModalSurface,
  WorkflowPanelSurface,
} from '../../panels/surfaces.ts';
import { SurfaceContainerFactory } from '../../surfaces/container-factory.ts';

/** The surfaces that the store draws, by the type names under which they are asked for. */
const STORE_SURFACES = {
  fullscreenpanel: FullScreenPanelSurface,
  workflowpanel: WorkflowPanelSurface,
  modal: ModalSurface,
  commandmenupanel: CommandMenuPanelSurface,
};

/** Tells the templates where their files are, after every load of a map composition, and offers the surfaces. */
export function setupSurfaceTransformers(applicationObjects: ObjectRegistry): void {
  const names = ApplicationObjectNames;
  const loader = applicationObjects.getObjectByName(names.MAP_VIEW);
  if (!loader?.mapCompositionLoaded) {
    error('MapViewComponent is not ready!');
    return;
  }
  loader.mapCompositionLoaded.addCallback((isLoaded) => {
    if (!isLoaded) return;
    const settings = applicationObjects.getObjectByName(names.APP_SETTINGS);
    const folders = applicationObjects.getObjectByName(names.KNOWN_FOLDER_LOCATIONS);
    const configured = Array.from(settings?.getElementsByTagName('SurfaceTransformer') ?? [], (element) =>
      fieldReplace(getNodeValue(element), folders),
    );
    const own = applicationObjects.getObjectByName('transformerPaths') ?? [];

    SurfaceTransformer.setTransformerLocations([...configured, ...own]);
    SurfaceTransformer.setApplicationName(applicationObjects.getObjectByName(names.APP_NAME));
    SurfaceTransformerV2.init(applicationObjects, configured, own, Qel.CommandContext);
  });
  Object.assign(SurfaceContainerFactory.surfaceContainers, STORE_SURFACES);
}

const COLLAPSED = 'is-collapsed';

/** What folds the card around it, and what folds the details panel. */
const CARD_TOGGLES = '.card_list-block.toggle-display .card_list-title, .floating-section .id-more-list';
const DETAILS_TOGGLES = '.js-toggle-details';

/** What has its toggle already: a card within a list is announced by both. */
const withToggle = new WeakSet<Element>();

function onTap(elements: Iterable<Element>, run: (element: Element) => void): void {
  for (const element of elements) {
    if (withToggle.has(element)) continue;
    withToggle.add(element);
    element.addEventListener('click', () => run(element));
  }
}

/** A title that folds its card is no button by itself. */
function openToKeyboard(title: HTMLElement): void {
  if (title.matches('button, a, [tabindex]')) return;
  title.tabIndex = 0;
  title.setAttribute('role', 'button');
  title.addEventListener('keydown', (event) => {
    if (event.target !== title || (event.key !== 'Enter' && event.key !== ' ')) return;
    event.preventDefault();
    title.click();
  });
}

const cardOf = (title: Element) => title.parentElement?.closest('.card_list-block');

function tellFold(title: Element): void {
  title.setAttribute('aria-expanded', String(!cardOf(title)?.classList.contains(COLLAPSED)));
}

function addToggles({ htmlDom }: { htmlDom?: Element | null }): void {
  if (!htmlDom) return;
  const titles = htmlDom.querySelectorAll<HTMLElement>(CARD_TOGGLES);
  for (const title of titles) {
    openToKeyboard(title);
    tellFold(title);
  }
  onTap(titles, (title) => {
    const card = cardOf(title);
    const isFolded = card?.classList.toggle(COLLAPSED);
    tellFold(title);
    // At the end of the list it would open out of sight.
    if (isFolded === false) card!.scrollIntoView({ block: 'nearest' });
  });
  onTap(htmlDom.querySelectorAll(DETAILS_TOGGLES), () =>
    document.getElementById('panel-details')?.classList.toggle(COLLAPSED),
  );
}

/** Lets the cards that templates draw be folded, and the page's dialogs be closed. */
export function setupCssToggler(): void {
  for (const { Events } of [StencilClassWidget, StencilClassWidgetList]) {
    Events.renderComplete.addCallback(addToggles);
  }
  onTap(document.querySelectorAll('.close-reveal-modal'), () => {
    for (const dialog of document.querySelectorAll<HTMLElement>('.reveal-modal')) {
      Object.assign(dialog.style, { visibility: 'hidden', opacity: '0' });
      dialog.setAttribute('aria-hidden', 'true');
    }
  });
}
