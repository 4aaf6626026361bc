import './help-control.css';
import { QelEvent } from '../../foundation/events/event.ts';
import { registryOf } from '../../foundation/registries/application-objects.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { firstElement, type HelpClick, type HelpRequest } from './help-requests.ts';

const DEFAULTS: HelpRequest = {
  defaultPosition: true,
  customClasses: '',
  surfaceId: '',
  surface: null,
  name: '',
  reInit: false,
  value: '',
  type: '',
};

/**
 * The application's own pictures, and where it has none a sign of the icon font. The element around them stays the same,
 * because an open balloon points at it.
 */
function makePicture(address: string): HTMLElement {
  const icon = document.createElement('i');
  icon.className = 'ui-help-icon';
  const picture = icon.appendChild(document.createElement('img'));
  picture.alt = '';
  picture.addEventListener('error', () => {
    picture.remove();
    icon.classList.add('fa', 'fa-question-circle');
  });
  picture.src = address;
  return icon;
}

/** Draws help icons on surfaces that ask for them. Nobody gets one until `init` has named the map. */
class HelpControl {
  readonly onHelpAdded = new QelEvent<HelpRequest>();
  readonly onclick = new QelEvent<HelpClick>();
  private mapName: string | undefined;
  private last: { icon: HTMLElement; click: HelpClick } | undefined;

  init(mapName: string): void {
    this.mapName = mapName;
  }

  addHelp(params: Partial<HelpRequest>): void {
    if (this.mapName) this.onHelpAdded._notify({ ...DEFAULTS, ...params });
  }

  handleOnHelpTextFound(request: HelpRequest): void {
    const registry = registryOf(this.mapName);
    if (!request.helpFound && registry?.getObjectByName('debugMode') === 'false') return;
    const holder = request.surfaceId
      ? document.getElementById(request.surfaceId)
      : firstElement(request.surface);
    if (!holder) return;

    const icon = document.createElement('button');
    icon.type = 'button';
    icon.id = `${getGuid()}_helpEnabledControl`;
    icon.title = `${request.name} Help`;
    icon.ariaLabel = icon.title;
    icon.className =
      `icon-button ui-corner-all contextHelp borderPlaceholder ${request.customClasses}`.trim();
    icon.classList.toggle('contextHelpPosition', request.defaultPosition);
    icon.classList.toggle('is-missing', !request.helpFound);
    const folder = registry?.getObjectByName('appLocation') ?? '';
    icon.append(makePicture(`${folder}/Images/${request.helpFound ? 'Help' : 'noHelp'}.png`));
    // A frame that is filled again asks again.
    for (const former of holder.querySelectorAll<HTMLElement>(':scope > .contextHelp')) {
      if (former.title === icon.title) former.remove();
    }
    holder.append(icon);
    const { name, reInit } = request;
    this.last = { icon, click: { sender: this, surface: holder, name, reInit } };
    this.refresh();
  }

  /** Binds the newest icon again, for whoever has taken its listeners away. */
  refresh(): void {
    if (!this.last) return;
    const { icon, click } = this.last;
    icon.onclick = (event) => {
      event.stopPropagation();
      this.onclick._notify(click);
    };
  }
}

export const HelpEnabledControl = new HelpControl();
