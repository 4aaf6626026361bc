/*
 * Paints a small page of overlapping coloured layers with `takePicture` and compares single pixels
 * of the result, then makes one image unreadable and expects it to be counted.
 */
import { expect, test, vi } from 'vitest';
import { takePicture } from './picture.ts';

const colour = (name: string) =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" width="20" height="20"><rect width="20" height="20" fill="${name}"/></svg>`)}`;

test('a picture of the map shows its layers as they lie on the screen, and counts what it may not read', async () => {
  const root = document.body.appendChild(document.createElement('div'));
  root.style.cssText = 'position: relative; width: 60px; height: 20px; background: white; overflow: hidden';
  const place = (left: number, more = '') => `style="position: absolute; top: 0; left: ${left}px; ${more}"`;
  // Red stands before blue in the source but above it by z-index, so painting in source order
  // would give blue at the left.
  root.innerHTML = `
    <div ${place(0, 'z-index: 2')}><img src="${colour('red')}"></div>
    <div ${place(0, 'z-index: 1')}><img src="${colour('blue')}"><img ${place(20)} src="${colour('blue')}"></div>
    <div ${place(20, 'z-index: 3; opacity: 0')}><img src="${colour('red')}"></div>
    <svg ${place(40)} width="20" height="20"><rect width="20" height="20" fill="lime"/></svg>`;
  const images = [...root.querySelectorAll('img')];
  // Images that are not loaded yet are left out of the picture without being counted.
  await Promise.all(images.map((image) => image.decode()));
  const { picture, missing } = await takePicture(root);

  const bitmap = await createImageBitmap(picture);
  const pen = new OffscreenCanvas(bitmap.width, bitmap.height).getContext('2d')!;
  pen.drawImage(bitmap, 0, 0);
  // The picture has device pixels, so positions in the page are multiplied by the same ratio.
  const at = (x: number) =>
    [...pen.getImageData(x * devicePixelRatio, 10 * devicePixelRatio, 1, 1).data].slice(0, 3);
  expect([at(10), at(30), at(50), missing]).toEqual([[255, 0, 0], [0, 0, 255], [0, 255, 0], 0]);

  // A foreign address on an image without `crossOrigin` forces a fetch, and that fails because
  // names under `.invalid` never resolve.
  vi.spyOn(images[0], 'currentSrc', 'get').mockReturnValue('https://imagery.invalid/1.png');
  expect((await takePicture(root)).missing).toBe(1);
  root.remove();
});
