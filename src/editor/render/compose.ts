import type { Size } from '../model/geometry.ts';

/** How the adjusted picture is turned, cut and covered for the saved file. */
export interface Composition {
  size: Size;
  /** Moves the picture's pixels to their place in the file. */
  transform: DOMMatrix2DInit;
  /** The radius of the corners in pixels. */
  radius: number;
  /** Opaque where the picture stays, transparent where it was erased. */
  mask?: ImageBitmap;
  /** The drawings above the picture. */
  drawing?: ImageBitmap;
}

export async function composePng(
  image: ImageBitmap,
  { size: { width, height }, transform, radius, mask, drawing }: Composition,
) {
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d', { willReadFrequently: true });
  if (!context) throw new Error('Canvas is unavailable.');
  context.imageSmoothingQuality = 'high';
  context.setTransform(transform);
  context.drawImage(image, 0, 0);
  context.resetTransform();
  if (mask) {
    context.globalCompositeOperation = 'destination-in';
    context.drawImage(mask, 0, 0);
    context.globalCompositeOperation = 'source-over';
  }
  if (drawing) context.drawImage(drawing, 0, 0);
  if (radius > 0) {
    // Cut out at the end, since clipping would leave stair-steps.
    context.globalCompositeOperation = 'destination-in';
    context.roundRect(0, 0, width, height, radius);
    context.fill();
  }
  return canvas.convertToBlob().catch(() => {
    throw new Error('Could not export the edited image.');
  });
}
