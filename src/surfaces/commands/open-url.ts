/*
 * Builds an address from a template, parameters, the map and a record, and opens it in another
 * app, a lightbox or a window. A run takes the first record passed, has the template filled in
 * with the help of the connection, and then chooses the way by scheme and parameters. An error
 * thrown while the address is built or opened is logged and shown as a toast instead of reaching
 * the caller. The check for missing values serves menus as well as the configuration control
 * before it saves.
 */
import { AbstractCommand } from '../../commands/base/abstract-command.ts';
import { type CommandParameters, expressionsBehind } from '../../commands/base/parameters.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { error } from '../../foundation/util/log.ts';
import { canNavigate, navigateTo } from '../../platform/shell/navigation.ts';
import { isShellPresent } from '../../platform/shell/runtime.ts';
import { openOutside, openWindow } from '../../platform/shell/windows.ts';
import { type Dialog, openDialog } from '../../platform/widgets/dialog.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { RecordSet } from '../../records/record-set.ts';
import type { CommandContext } from '../../state/application-context.ts';
import { type AddressSource, buildAddress, hasAllValues } from './address-template.ts';
import { OpenUrlControl } from './open-url-control.ts';

/**
 * Takes 51.5 and -0.1 out of "geo:51.5,-0.1?z=3"; what follows the two numbers is ignored.
 */
const PLACE = /^geo:(-?[\d.]+),(-?[\d.]+)/i;

/** Milliseconds in which another app comes up. */
const APP_PATIENCE = 2500;

interface OpenUrlParameters extends CommandParameters {
  /** The template of the address. */
  Url?: string;
  /**
   * 'FALSE' puts parameter values in as they are, so that a&b does not become a%26b.
   */
  UrlEncodeParameters?: string;
  /** "lightbox" opens the page in a frame over this one. */
  UrlSurface?: string;
  /**
   * Has no effect on a lightbox or on addresses for other apps, which are dealt with first.
   */
  UrlWindowFeatures?: string;
  target: string;
}

/** Opens the page, or the other app, whose address a template gives for a record. */
export class OpenUrl extends AbstractCommand<OpenUrlParameters> {
  /**
   * Static, so that all commands of this class share one lightbox and a new one replaces the last.
   */
  private static lightbox: Dialog | undefined;
  readonly commandLabel: string | undefined;
  readonly templateName = 'OpenUrlDTC';
  private readonly control: OpenUrlControl;

  constructor(params?: CommandParameters | null, context?: CommandContext | null, label?: string) {
    super(params, context, label);
    this.commandLabel = label;
    this.control = new OpenUrlControl(this);
  }

  protected override getDefaultParameters(): OpenUrlParameters {
    return { target: '_blank' };
  }

  /** Tells menus that leave out what is not meant for phones. What runs all the same, runs there too. */
  override isEnabled(params: CommandParameters = this.params): boolean {
    return this.context.appVersion !== 'mobile' && this.isConfigured(params);
  }

  override isConfigured(params: CommandParameters): boolean {
    // 'a$(Q)' counts as configured once the parameters hold a Q.
    return Boolean(params.Url) && hasAllValues(String(params.Url), params);
  }

  override getDTC(): OpenUrlControl {
    return this.control;
  }

  override exec(recordSet?: unknown): void {
    const record = recordSet instanceof RecordSet ? recordSet.getByIndex(0) : undefined;
    // A record among the parameters goes before the one passed. The passed one is added to a copy:
    // kept in this.params, it would win over the record of each later run.
    this.rtcCallback(this.params.record || !record ? this.params : { ...this.params, record });
  }

  rtcCallback(params: CommandParameters): void {
    try {
      // The parameter's connection comes first, then the application's own. With neither, the
      // lookup gives undefined, which is enough for a full address.
      const id =
        params.ConnectionId ||
        this.context.applicationObjects?.getObjectByName(ApplicationObjectNames.CONNECTION_ID);
      const connection: AddressSource | undefined = Connections[id ?? ''];
      const address = buildAddress(
        String(params.Url ?? ''),
        params,
        this.context.map,
        connection,
        expressionsBehind(this.params),
      );
      this.open(address, params);
    } catch (failure) {
      error(`OpenUrl: ${(failure as Error).message}`);
      showToast('This address can’t be opened.', { header: this.label });
    }
  }

  private open(address: string, { UrlSurface, UrlWindowFeatures, target }: CommandParameters): void {
    if (!/^https?:/i.test(address) && /^[a-z][a-z\d+.-]*:/i.test(address)) this.openApp(address);
    else if (String(UrlSurface).toLowerCase() === 'lightbox') this.openLightbox(address);
    else if (UrlWindowFeatures) {
      // Within the shell, "width=400" becomes "width=400,location=no". The target counts here and
      // in the next branch, but not in the plain call at the end.
      openWindow(address, target, isShellPresent() ? `${UrlWindowFeatures},location=no` : UrlWindowFeatures);
    } else if (isShellPresent()) openWindow(address, target, 'location=no');
    else openWindow(address);
  }

  /** A place goes to the phone's navigation, where there is one. */
  private openApp(address: string): void {
    const [, latitude, longitude] = PLACE.exec(address) ?? [];
    // The latitude is still text here, so "0" on the equator passes the check.
    if (latitude && canNavigate()) {
      navigateTo([Number(latitude), Number(longitude)]).catch((failure) => {
        error(`OpenUrl: ${failure.message}`);
        // A failed navigation falls back to the way that is taken without one.
        this.openOtherApp(address);
      });
    } else this.openOtherApp(address);
  }

  /** Nobody tells whether an app has taken the address. It would lie over this one. */
  private openOtherApp(address: string): void {
    // One abort takes both listeners away, whether an app has come up or the time has run out.
    const watch = new AbortController();
    const waiting = setTimeout(() => {
      watch.abort();
      showToast('If nothing has opened, there is no app for this on the device.', { header: this.label });
    }, APP_PATIENCE);
    const end = () => {
      watch.abort();
      clearTimeout(waiting);
    };
    // Losing the focus or a change of visibility is taken as the sign that an app has come up. The
    // listeners are added before openOutside, so that an early sign is not missed.
    addEventListener('blur', end, { signal: watch.signal });
    document.addEventListener('visibilitychange', end, { signal: watch.signal });
    openOutside(address);
  }

  private openLightbox(address: string): void {
    OpenUrl.lightbox?.close();
    const frame = document.createElement('iframe');
    frame.style.cssText = 'display: block; width: 100%; height: 70dvh; border: 0';
    // The page may do its work, but not take the place of the app.
    frame.setAttribute('sandbox', 'allow-scripts allow-same-origin allow-forms allow-popups allow-downloads');
    // Set after the sandbox attribute, whose restrictions hold for pages loaded once it is there.
    frame.src = address;
    OpenUrl.lightbox = openDialog({ title: this.label, content: frame, width: '92vw' });
  }
}
