import { splitDataUrl } from './data-url.ts';
import { openPicture } from './pictures.ts';

/** The side length of the small copy whose brightness is measured. */
const SAMPLE_SIDE = 64;
/** The average brightness (up to 255) from which a drawing would hardly be visible on white. */
const LIGHT = 200;

/**
 * Gives a transparent picture a white background, or a black one if the drawing itself is light.
 * Services without transparency would always make it black. Other pictures are returned unchanged.
 */
export async function makeOpaque(picture: Buffer<ArrayBuffer>): Promise<Buffer<ArrayBuffer>> {
  const background = await chooseGround(picture);
  if (!background) return picture;
  const flat = (await openPicture(picture)).autoOrient().flatten({ background });
  return (await flat.png().toBuffer()) as Buffer<ArrayBuffer>;
}

/** The same for a data URL. A web address is returned unchanged. */
export async function makeOpaqueDataUrl(dataUrl: string) {
  const { type, payload } = splitDataUrl(dataUrl) ?? {};
  if (!type?.startsWith('image/') || !payload) return dataUrl;
  const given = Buffer.from(payload, 'base64');
  const opaque = await makeOpaque(given);
  return opaque === given ? dataUrl : `data:image/png;base64,${opaque.toString('base64')}`;
}

async function chooseGround(picture: Buffer) {
  const { hasAlpha } = await (await openPicture(picture)).metadata();
  if (!hasAlpha) return undefined;
  const points = await (await openPicture(picture))
    .resize(SAMPLE_SIDE, SAMPLE_SIDE, { fit: 'inside', withoutEnlargement: true })
    .toColourspace('srgb')
    .raw()
    .toBuffer();
  let [light, drawn, leastAlpha] = [0, 0, 255];
  for (let at = 0; at < points.length; at += 4) {
    const [red = 0, green = 0, blue = 0, alpha = 0] = points.subarray(at, at + 4);
    light += alpha * (0.2126 * red + 0.7152 * green + 0.0722 * blue);
    drawn += alpha;
    leastAlpha = Math.min(leastAlpha, alpha);
  }
  if (leastAlpha === 255) return undefined;
  return light > LIGHT * drawn ? 'black' : 'white';
}
