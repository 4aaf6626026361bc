/*
 * Reads one barcode, with the scanner plugin where there is one and otherwise with the browser's
 * `BarcodeDetector` on a camera stream shown in a dialog. Cancelling is an ordinary result without
 * a code, while a missing ability or a failing scanner or camera rejects the promise.
 */
import { openDialog } from '../widgets/dialog.ts';
import { findPlugin, MissingAbilityError } from './runtime.ts';

export interface ScanResult {
  /** Missing when the user cancelled. */
  code?: string;
  /** The kind of barcode, or "Cancel". */
  type: string;
}

const CANCELLED: ScanResult = { type: 'Cancel' };

export function canScanBarcode(): boolean {
  return Boolean(findPlugin('cordova.plugins.barcodeScanner') ?? findPlugin('BarcodeDetector'));
}

/** Shows the camera until a barcode is read or the user cancels. */
export function scanBarcode(): Promise<ScanResult> {
  const plugin = findPlugin('cordova.plugins.barcodeScanner');
  if (!plugin) return scanWithBrowser();
  return new Promise((resolve, reject) => {
    // Without an orientation the scanner's screen follows the device.
    plugin.scan(
      ({ text, format, cancelled }: any) => resolve(cancelled ? CANCELLED : { code: text, type: format }),
      (failure: unknown) => reject(new Error(String(failure))),
    );
  });
}

/**
 * Milliseconds to wait after a look that found nothing.
 */
const LOOK_EVERY = 200;

async function scanWithBrowser(): Promise<ScanResult> {
  const BarcodeDetector = findPlugin('BarcodeDetector');
  if (!BarcodeDetector) throw new MissingAbilityError('barcode scanner');
  const camera = await navigator.mediaDevices.getUserMedia({ video: { facingMode: 'environment' } });
  const video = document.createElement('video');
  video.srcObject = camera;
  video.playsInline = true;
  video.muted = true;
  video.style.cssText = 'display:block;width:100%;border-radius:var(--radius);background:#000';

  const detector = new BarcodeDetector();
  let result = CANCELLED;
  // Apart from a failure, only this flag ends the loop below, so it has to be set however the
  // dialog is closed.
  let isClosed = false;
  const dialog = openDialog({
    title: 'Scan a barcode',
    content: video,
    buttons: [{ label: 'Cancel' }],
    onClose: () => {
      isClosed = true;
    },
  });
  try {
    await video.play();
    while (!isClosed) {
      const [found] = await detector.detect(video);
      // The dialog may have been closed while the detector was still at work. A code found by then
      // no longer counts, and the result stays `CANCELLED`.
      if (isClosed) break;
      if (found) {
        result = { code: found.rawValue, type: found.format };
        dialog.close();
      } else {
        await new Promise((resolve) => setTimeout(resolve, LOOK_EVERY));
      }
    }
  } catch (failure) {
    // Closing the camera breaks off whatever it was doing.
    if (!isClosed) throw failure;
  } finally {
    // Done after a find, a cancel and a failure alike; with its tracks running the camera would
    // stay on.
    for (const track of camera.getTracks()) track.stop();
    dialog.remove();
  }
  return result;
}
