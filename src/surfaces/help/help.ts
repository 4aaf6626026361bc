/*
 * Loads the application's help file into a map, answers requests for help icons from it, and shows
 * the text when an icon is tapped. `init` has to run first, as it finds the registry and starts
 * the loading; requests that come earlier than the file wait in a queue and are answered on its
 * arrival. An answer goes out through `onHelpTextFound`, and a tap comes back through
 * `handleHelpClicked`, where the type given in the file decides between window, balloon, dialog
 * and lightbox. Names are looked up in lower case throughout.
 */
import { toElements } from '../../cards/templates/markup.ts';
import { getBestFile } from '../../foundation/connection/files.ts';
import type { IConnection } from '../../foundation/connection/types.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import {
  ApplicationObjectNames,
  type ObjectRegistry,
  registryOf,
} from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { error } from '../../foundation/util/log.ts';
import { isTrue } from '../../foundation/util/texts.ts';
import { getNodeXml, getXmlDom } from '../../foundation/util/xml.ts';
import { openWindow } from '../../platform/shell/windows.ts';
import { Balloon, type BalloonOptions } from '../../platform/widgets/balloon.ts';
import { type Dialog, openDialog } from '../../platform/widgets/dialog.ts';
import { firstElement, type HelpClick, type HelpRequest } from './help-requests.ts';

/** The help name of the help dialog itself, which gets no help of its own. */
const OWN_NAME = 'internal help dialog';

const WINDOW_FEATURES = 'height=800,width=600,scrollbars=yes,resizable=yes,titlebar=no,toolbar=no';

/** One text of the help file. */
interface HelpEntry {
  type: string;
  url: string;
  isDisabled: boolean;
  markup: string;
}

function readEntries(file: XMLDocument): Map<string, HelpEntry> {
  const entries = new Map<string, HelpEntry>();
  for (const prompt of file.getElementsByTagName('Prompt')) {
    const name = prompt.getAttribute('name')?.toLowerCase();
    // A prompt without a name could never be asked for. Of several with the same name the first
    // stays, so "PRINT" after "Print" is ignored.
    if (name === undefined || entries.has(name)) continue;
    entries.set(name, {
      type: prompt.getAttribute('type')?.toLowerCase() ?? '',
      url: prompt.getAttribute('url') ?? '',
      isDisabled: isTrue(prompt.getAttribute('disabled')),
      markup: Array.from(prompt.childNodes, (node) => getNodeXml(node)).join(''),
    });
  }
  return entries;
}

function fileOf(registry: ObjectRegistry, connection: IConnection): string {
  // Without this setting the path is built from the registry: folder "/app" and name "Wren" give
  // "/app/xml/Wren_help.xml".
  const setting = connection.accountSettings?.find(({ Name }) => Name?.toUpperCase() === 'MXDHELPLOCATION');
  const folder = registry.getObjectByName(ApplicationObjectNames.APP_FOLDER);
  return setting?.Property ?? `${folder}/xml/${registry.getObjectByName('appName')}_help.xml`;
}

/** Knows the help texts of the application and shows them. */
class ContextHelp {
  /**
   * Carries the very object that was passed in, with `helpFound` filled in.
   */
  readonly onHelpTextFound = new QelEvent<HelpRequest>();
  private entries: Map<string, HelpEntry> | null = null;
  /** Requests from before the help file had come. */
  private waiting: HelpRequest[] = [];
  /** Whether the service has said that there is no help file: then nobody waits for it. */
  private isMissing = false;
  private registry: ObjectRegistry | undefined;
  /** The element whose content the help dialog shows. */
  private dialogContent: HTMLElement | null = null;
  private dialog: Dialog | undefined;
  /**
   * Keyed by the name in lower case: icons in different places that ask for the same text share
   * one balloon.
   */
  private readonly balloons = new Map<string, Balloon>();

  init(mapName: string, dialogId: string): void {
    this.registry = registryOf(mapName);
    // Where the page has no such element, a detached one serves until a dialog takes it in.
    this.dialogContent = document.getElementById(dialogId) ?? document.createElement('div');
    this.dialogContent.id = dialogId;
    this.dialogContent.hidden = true;
    this.loadFile();
  }

  private loadFile(): void {
    const id = this.registry?.getObjectByName(ApplicationObjectNames.CONNECTION_ID) ?? '';
    const connection = Connections[id];
    if (!this.registry || !connection) {
      error(`Help: there is no connection "${id}" that the help file could come from`);
      return;
    }
    const take = (text?: unknown) => {
      // No text means no file: the queue is dropped, and later requests are not kept either.
      this.isMissing = text === undefined;
      if (this.isMissing) {
        this.waiting = [];
        return;
      }
      // Must be set before the queue is worked off. While `entries` is null, `handleOnHelpAdded`
      // would push each request straight back and the loop would not end.
      this.entries = readEntries(getXmlDom(String(text)));
      // Takes the newest first: A, B, C are answered as C, B, A.
      while (this.waiting.length > 0) this.handleOnHelpAdded(this.waiting.pop()!);
    };
    getBestFile(connection, [fileOf(this.registry, connection)], take, { OutputFormat: 'xml' });
  }

  private find(name: string): HelpEntry | undefined {
    return this.entries?.get(String(name).toLowerCase());
  }

  /** Answers whether there is a text. Nothing is answered for one that is switched off. */
  handleOnHelpAdded(request: HelpRequest): void {
    if (request.name === OWN_NAME) return;
    if (!this.entries) {
      if (!this.isMissing) this.waiting.push(request);
      return;
    }
    const entry = this.find(request.name);
    // Leaves without a notice, so no icon is drawn. An unknown name does go out, with `helpFound`
    // false, and the listener decides what to draw.
    if (entry?.isDisabled) return;
    request.helpFound = entry !== undefined;
    this.onHelpTextFound._notify(request);
  }

  handleHelpClicked(click: HelpClick): void {
    const entry = this.find(click.name);
    // An unknown name or a type not listed here does nothing.
    switch (entry?.type) {
      case 'window':
        // A url that begins with "http" in any case, thus also "https", is opened as it stands;
        // others get the prefix.
        openWindow(/^http/i.test(entry.url) ? entry.url : `http://${entry.url}`, '_blank', WINDOW_FEATURES);
        break;
      case 'balloon':
        this.showBalloon(click, entry);
        break;
      case 'dialog':
        this.showDialog(`${click.name} Help`, entry);
        break;
      case 'lightbox':
        this.showLightbox(click, entry);
    }
  }

  private showBalloon({ surface, name, reInit, balloonParams }: HelpClick, entry: HelpEntry): void {
    const holder = firstElement(surface);
    if (!holder) return;
    const key = name.toLowerCase();
    const known = this.balloons.get(key);
    // A second tap closes. This is checked before `reInit`, which would otherwise put a new
    // balloon into the map while the old one still stood open.
    if (known?.isOpen) {
      known.close();
      return;
    }
    // A balloon used again keeps the parameters of the click that made it; `balloonParams` count
    // only when one is built.
    const balloon = (!reInit && known) || makeBalloon(entry, balloonParams);
    this.balloons.set(key, balloon);
    // The anchor is looked up at each opening, because the icon may have been drawn anew since the
    // last one.
    balloon.open(anchorIn(holder, name));
  }

  private showDialog(title: string, entry: HelpEntry): void {
    const content = this.dialogContent ?? document.createElement('div');
    content.replaceChildren(toElements(entry.markup));
    content.hidden = false;
    // Dialogs share one content element, so the former dialog goes before the next one takes it
    // in.
    this.dialog?.remove();
    this.dialog = openDialog({ title, content });
  }

  /** The page around the app may have a lightbox of its own. */
  private showLightbox({ name }: HelpClick, entry: HelpEntry): void {
    const link = firstElement(this.registry?.getObjectByName(ApplicationObjectNames.SURFACE_EDITOR_BOX));
    if (!(link instanceof HTMLElement)) {
      this.showDialog(`${name} Help`, entry);
      return;
    }
    // Built at the first use and found by its id later. The wrapper is what is hidden, so the
    // element that the link points to carries no `hidden` of its own.
    let content = document.getElementById('contextHelp');
    if (!content) {
      const holder = document.createElement('div');
      holder.hidden = true;
      content = document.createElement('div');
      content.id = 'contextHelp';
      holder.append(content);
      document.body.append(holder);
    }
    content.replaceChildren(toElements(entry.markup));
    link.setAttribute('href', '#contextHelp');
    link.className = 'surfaceEditor';
    // The click comes last, when the content is filled and the link already points at it.
    link.click();
  }
}

/** What the balloon points at: an element may hold the icons of several texts. */
function anchorIn(holder: Element, name: string): Element {
  // An image has no children among which an icon could be found.
  if (holder instanceof HTMLImageElement) return holder;
  const icons = [...holder.querySelectorAll<HTMLElement>(':scope > .contextHelp')];
  // Compares with the title that `HelpControl` gives its icons: of "Where Help" and "There Help",
  // the name "There" picks the second. With no match, the first picture inside the holder serves,
  // or else the holder itself.
  const place = icons.find(({ title }) => title === `${name} Help`) ?? holder;
  return place.querySelector('.ui-help-icon') ?? holder;
}

function makeBalloon({ markup }: HelpEntry, params?: Partial<BalloonOptions>): Balloon {
  const content = document.createElement('div');
  content.className = 'context-help-text';
  content.append(toElements(markup));
  // The click's parameters are spread last and so win over the values before them.
  return new Balloon({ content, sides: ['bottom', 'top'], className: 'is-dark', ...params });
}

export const Help = new ContextHelp();
