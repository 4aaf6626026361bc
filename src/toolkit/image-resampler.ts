export interface ResizedImage {
  /** A JPEG picture as a data address. */
  imageData: string;
  width: number;
  height: number;
}

function loadImage(address: string): Promise<HTMLImageElement> {
  const image = new Image();
  image.src = address;
  return image.decode().then(() => image);
}

function resize(image: HTMLImageElement, width: number, height: number, quality: number): ResizedImage {
  const canvas = document.createElement('canvas');
  Object.assign(canvas, { width, height });
  const pen = canvas.getContext('2d')!;
  pen.drawImage(image, 0, 0, width, height);
  // Down to a quarter and up again: that softens the picture, which then takes less room.
  pen.drawImage(canvas, 0, 0, width / 2, height / 2);
  pen.drawImage(canvas, 0, 0, width / 2, height / 2, 0, 0, width, height);
  return { imageData: canvas.toDataURL('image/jpeg', quality), width, height };
}

export const ImageResampler = {
  /** Resizes a picture that is given as a data address. `scale` is the quality of the new one, from 0 to 1. */
  resizeDataURL(
    address: string,
    width: number,
    height: number,
    success?: (image: ResizedImage) => void,
    options?: { scale?: number } | null,
    error?: (failure: unknown) => void,
  ): void {
    loadImage(address)
      .then((image) => resize(image, width, height, options?.scale ?? 0.1))
      .then(success, error);
  },
};
