/** Milliseconds that one image may take when it has to be fetched again. */
const LONGEST_FETCH = 10_000;

interface Picture {
  pen: CanvasRenderingContext2D;
  /** Where the picture lies in the page. */
  frame: DOMRect;
  /** Images that their servers don't let the page read. */
  left: number;
}

const isOwn = (address: string): boolean => {
  const { protocol, origin } = new URL(address, document.baseURI);
  return protocol === 'data:' || protocol === 'blob:' || origin === location.origin;
};

/** An image that the page may read: the element itself, or its contents fetched with the server's leave. */
async function readable(image: HTMLImageElement): Promise<CanvasImageSource> {
  if (image.crossOrigin !== null || isOwn(image.currentSrc)) return image;
  const answer = await fetch(image.currentSrc, { mode: 'cors', signal: AbortSignal.timeout(LONGEST_FETCH) });
  if (!answer.ok) throw new Error(`The image ${image.currentSrc} can not be read (status ${answer.status}).`);
  return createImageBitmap(await answer.blob());
}

async function imageOf(drawing: SVGSVGElement): Promise<HTMLImageElement> {
  const copy = drawing.cloneNode(true) as SVGSVGElement;
  const { width, height } = drawing.getBoundingClientRect();
  // Its place in the page means nothing in a picture of its own.
  Object.assign(copy.style, { position: 'static', inset: 'auto', margin: '0', transform: 'none' });
  copy.setAttribute('width', String(width));
  copy.setAttribute('height', String(height));
  const image = new Image();
  image.src = `data:image/svg+xml,${encodeURIComponent(new XMLSerializer().serializeToString(copy))}`;
  await image.decode();
  return image;
}

async function contentsOf(element: Element): Promise<CanvasImageSource | null> {
  if (element instanceof HTMLCanvasElement) return element.width && element.height ? element : null;
  if (element instanceof SVGSVGElement) return imageOf(element);
  if (!(element instanceof HTMLImageElement) || !element.complete || !element.naturalWidth) return null;
  return readable(element);
}

/** The children in the order in which the page paints them. */
function paintOrder(element: Element): Element[] {
  const levelOf = (child: Element) => Number.parseInt(getComputedStyle(child).zIndex, 10) || 0;
  const levels = [...element.children].map((child) => ({ child, level: levelOf(child) }));
  return levels.sort((one, other) => one.level - other.level).map(({ child }) => child);
}

async function draw(element: Element, picture: Picture, opacity: number): Promise<void> {
  const style = getComputedStyle(element);
  const shown = opacity * Number(style.opacity);
  if (style.display === 'none' || shown === 0) return;
  const isPicture = /^(img|canvas|svg)$/i.test(element.tagName);
  if (!isPicture) {
    for (const child of paintOrder(element)) await draw(child, picture, shown);
    return;
  }
  const { pen, frame } = picture;
  const { left, top, width, height } = element.getBoundingClientRect();
  const isInSight =
    left < frame.right && top < frame.bottom && left + width > frame.left && top + height > frame.top;
  if (style.visibility === 'hidden' || !isInSight || width === 0 || height === 0) return;
  try {
    const contents = await contentsOf(element);
    if (!contents) return;
    pen.globalAlpha = shown;
    pen.drawImage(contents, left - frame.left, top - frame.top, width, height);
  } catch {
    picture.left += 1;
  }
}

/** Whoever the imagery belongs to is named on it. */
function writeCredits(root: HTMLElement, { pen, frame }: Picture): void {
  const credits = root.querySelector('.leaflet-control-attribution')?.textContent?.trim();
  if (!credits) return;
  pen.globalAlpha = 1;
  pen.font = '12px sans-serif';
  const width = pen.measureText(credits).width + 12;
  pen.fillStyle = 'rgb(255 255 255 / 80%)';
  pen.fillRect(frame.width - width, frame.height - 20, width, 20);
  pen.fillStyle = '#12211d';
  pen.fillText(credits, frame.width - width + 6, frame.height - 6);
}

/**
 * The visible map with all its layers as a picture, as sharp as the screen. Images that may not be read are missing in it, and
 * counted.
 */
export async function takePicture(root: HTMLElement): Promise<{ picture: Blob; missing: number }> {
  const frame = root.getBoundingClientRect();
  const canvas = document.createElement('canvas');
  const scale = devicePixelRatio || 1;
  canvas.width = Math.round(frame.width * scale);
  canvas.height = Math.round(frame.height * scale);
  const pen = canvas.getContext('2d')!;
  pen.scale(scale, scale);
  pen.fillStyle = getComputedStyle(root).backgroundColor;
  pen.fillRect(0, 0, frame.width, frame.height);
  const state: Picture = { pen, frame, left: 0 };
  await draw(root, state, 1);
  writeCredits(root, state);
  const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'));
  canvas.width = canvas.height = 0;
  if (!picture) throw new Error('The map is too large for a picture.');
  return { picture, missing: state.left };
}
