/*
 * Sets up phone keyboard handling and command tracking for a map. The two command steps meet in
 * the map's object registry: setupCommandEvent stores an event under COMMAND_EVENT, and
 * setupTracker looks it up there and subscribes a logger, so the registry must exist and the event
 * step must run first.
 */
import { COMMAND_EVENT, type CommandNotice } from '../../commands/command-event.ts';
import { CommandLogger } from '../../commands/command-logger.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { registryOf } from '../../foundation/registries/application-objects.ts';
import { showKeyboardBar, watchKeyboardHidden } from '../../platform/shell/screen.ts';
import { isPhoneShell } from '../../toolkit/device-mode.ts';

/** On a phone, no field keeps its cursor when the keyboard has gone. */
export function setupMobileKeyboard(): void {
  if (!isPhoneShell()) return;
  watchKeyboardHidden(() => {
    const focused = document.activeElement;
    // The body is the active element when no field has the focus, so it is left alone.
    if (focused instanceof HTMLElement && focused !== document.body) focused.blur();
  });
  showKeyboardBar();
}

export function setupCommandEvent(mapName: string): void {
  registryOf(mapName)!.addObject(COMMAND_EVENT, new QelEvent<CommandNotice>());
}

/** Tells the data service which commands are used. */
export function setupTracker(mapName: string): void {
  const registry = registryOf(mapName)!;
  const tracker = new CommandLogger('QelTracker', registry);
  const event = registry.getObjectByName(COMMAND_EVENT);
  // Without a registered event nothing is subscribed, and no error tells of it.
  event?.addCallback((notice) => tracker.sendHit(notice));
}
