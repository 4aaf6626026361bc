/** Whether the device has a network, as far as it knows. */
import { isOnline } from '../../platform/shell/network.ts';
import { namespace } from '../names/names.ts';

/** The page-wide values of all connections; `isOnline` is a switch that anyone may turn off. */
export const connectionValues = namespace('Qel.Conn') as {
  OfflineMessage?: string;
  isOnline?: boolean;
  NumberOfConnections?: number;
};

/** The page-wide switch `Qel.Conn.isOnline`. */
export function isSwitchedOnline(): boolean {
  return connectionValues.isOnline !== false;
}

/** The device counts as online only when both say so. */
export function isDeviceOnline(): boolean {
  return isSwitchedOnline() && isOnline();
}

/** Turns that switch. While it is off, nothing is sent, and every request fails at once as it does without a network. */
export function switchOnline(isOn: boolean): void {
  connectionValues.isOnline = isOn;
}
