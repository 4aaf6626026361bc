/*
 * Sends made-up photos through the file chooser path of `takePicture` and checks the size,
 * orientation and colour of what comes back.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { takePicture } from './camera.ts';

afterEach(() => void vi.restoreAllMocks());

/** A red picture, as the camera of a phone writes it: lying on its side, with a note on how to turn it. */
async function photo(width: number, height: number): Promise<File> {
  const canvas = new OffscreenCanvas(width, height);
  const pen = canvas.getContext('2d')!;
  pen.fillStyle = '#ff0000';
  pen.fillRect(0, 0, width, height);
  const jpeg = await canvas.convertToBlob({ type: 'image/jpeg' });
  const quarterTurn = [0x01, 0x12, 0, 3, 0, 0, 0, 1, 0, 6, 0, 0];
  const tags = [0x4d, 0x4d, 0, 42, 0, 0, 0, 8, 0, 1, ...quarterTurn, 0, 0, 0, 0];
  // The length counts its own two bytes, the four of "Exif" and two zeros besides the tags: 26 + 8
  // = 34.
  const note = [0xff, 0xe1, 0, tags.length + 8, ...new TextEncoder().encode('Exif'), 0, 0, ...tags];
  return new File([jpeg.slice(0, 2), new Uint8Array(note), jpeg.slice(2)], 'photo.jpg');
}

// 8192 × 2304 is more than the 4096 × 4096 pixels allowed, so both sides shrink by about 0.943,
// rounded down: 2304 becomes 2172 and 8192 becomes 7723.
test.each([
  ['a usual photo keeps its size', [300, 200], [200, 300]],
  ['one that is too large for the canvas of an iPhone becomes smaller', [8192, 2304], [2172, 7723]],
])('%s, and stands upright', async (_what, [width, height], expected) => {
  const file = await photo(width, height);
  // Stands in for the user: no chooser opens, and the file is there before `change` is heard.
  vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementation(function (this: HTMLInputElement) {
    const files = new DataTransfer();
    files.items.add(file);
    this.files = files.files;
    this.dispatchEvent(new Event('change'));
  });
  const picture = new Image();
  picture.src = await takePicture({ source: 'album', quality: 80 });
  await picture.decode();
  expect([picture.naturalWidth, picture.naturalHeight]).toEqual(expected);
  const pen = new OffscreenCanvas(1, 1).getContext('2d')!;
  pen.drawImage(picture, 0, 0, 1, 1);
  // A canvas left blank would come out black in a JPEG, with a red value near 0.
  expect(pen.getImageData(0, 0, 1, 1).data[0]).toBeGreaterThan(250);
});
