import { type CSSProperties, useEffect, useState } from 'react';

const CAN_BE_TRANSPARENT = /\.(?:png|webp)(?:\?|$)/i;
/** The side length of the copy that is looked at. */
const SIDE = 32;
/** The share of the copy that has to be transparent, so that it counts as a drawing without a ground. */
const LEAST_FREE = 0.1;
/** The average brightness, up to 255, below which a drawing can hardly be seen on the dark interface. */
const DARK = 70;

/** After this time, the next picture is looked at. */
const PATIENCE_MS = 5000;

export const LIGHT_GROUND: CSSProperties = { background: '#e8e8ec' };

/** The pictures that were looked at, and whether they need a light ground. */
const known = new Map<string, boolean>();

/** The looks at pictures that are still to come, the newest last. */
const waiting: (() => Promise<void>)[] = [];
let isLooking = false;

/** Looks at one picture after another, since hundreds may come into view at once. */
async function lookAtAll() {
  if (isLooking) return;
  isLooking = true;
  // A picture that can't be read is shown as it is.
  for (let look = waiting.pop(); look; look = waiting.pop()) await look().catch(() => {});
  isLooking = false;
}

/** Waits for a moment in which the window has nothing else to do, but not for long. */
const idle = () => new Promise((done) => requestIdleCallback(done, { timeout: 500 }));

/**
 * The style of a picture that would otherwise look empty, such as a black logo without a background.
 * Takes the address of a small copy of the picture.
 */
export function useLightGround(address: string | undefined) {
  const [, lookAgain] = useState(false);
  useEffect(() => {
    if (!address || known.has(address) || !CAN_BE_TRANSPARENT.test(address)) return;
    let isShown = true;
    waiting.push(async () => {
      if (!isShown) return;
      await idle();
      const isDark = known.get(address) ?? (await isDarkDrawing(address));
      known.set(address, isDark);
      if (isDark && isShown) lookAgain((before) => !before);
    });
    lookAtAll();
    return () => {
      isShown = false;
    };
  }, [address]);
  return address && known.get(address) ? LIGHT_GROUND : undefined;
}

async function isDarkDrawing(address: string) {
  const file = await (await fetch(address, { signal: AbortSignal.timeout(PATIENCE_MS) })).blob();
  const copy = await createImageBitmap(file, { resizeWidth: SIDE, resizeHeight: SIDE });
  const isDark = isDarkPicture(copy);
  copy.close();
  return isDark;
}

/** Whether a picture without a ground can hardly be seen on the dark interface. */
export function isDarkPicture(picture: ImageBitmap) {
  const context = new OffscreenCanvas(SIDE, SIDE).getContext('2d', { willReadFrequently: true })!;
  context.drawImage(picture, 0, 0, SIDE, SIDE);
  return needsLightGround(context.getImageData(0, 0, SIDE, SIDE).data);
}

/** Takes the picture's points as red, green, blue and alpha. */
export function needsLightGround(points: ArrayLike<number>) {
  let [light, drawn] = [0, 0];
  for (let at = 0; at < points.length; at += 4) {
    const alpha = points[at + 3]! / 255;
    light += alpha * (0.2126 * points[at]! + 0.7152 * points[at + 1]! + 0.0722 * points[at + 2]!);
    drawn += alpha;
  }
  const free = 1 - drawn / (points.length / 4);
  return free > LEAST_FREE && light < DARK * drawn;
}
