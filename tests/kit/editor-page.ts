/*
 * Opens the image editor in a browser and compares pictures by their raw pixels. Pictures are
 * passed around as PNG data URLs; savedCrop renders one inside the opened page and decodes the
 * result with readPng into four bytes per pixel, the layout that farthest and pixelAt count on.
 */
import type { BrowserContextOptions, Page } from 'playwright-core';
import sharp from 'sharp';
import type { Pixels } from '../fixtures/adjusted-pixels.ts';
import { openPage } from './browser.ts';
import { serveEditorPage } from './canvas-page.ts';

/** Opens a browser with only the image editor. */
export async function openEditorPage(options?: BrowserContextOptions) {
  const server = await serveEditorPage();
  const opened = await openPage(server, { viewport: { width: 1200, height: 900 }, ...options });
  await opened.page.goto(server.url);
  return opened;
}

export async function toPngUrl({ data, ...size }: Pixels) {
  const raw = { ...size, channels: 4 } as const;
  const file = await sharp(Uint8Array.from(data), { raw }).png().toBuffer();
  return `data:image/png;base64,${file.toString('base64')}`;
}

export async function readPng(url: string): Promise<Pixels> {
  const file = Buffer.from(url.slice(url.indexOf(',') + 1), 'base64');
  // Adds an alpha channel to pictures without one, since the index arithmetic below needs four
  // channels.
  const { data, info } = await sharp(file)
    .ensureAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  return { width: info.width, height: info.height, data };
}

/** The largest difference between two pictures. The colour of transparent pixels doesn't count. */
export function farthest(a: Pixels, b: Pixels) {
  // Infinity exceeds every finite tolerance, so pictures of different sizes never pass as similar.
  if (a.width !== b.width || a.height !== b.height) return Number.POSITIVE_INFINITY;
  // Weights a colour by its pixel's alpha: 200 counts as 100 at alpha 128, and as 0 at alpha 0.
  // For i = 5, the alpha is at 5 - 1 + 3 = 7.
  const seen = ({ data }: Pixels, i: number) => {
    const alpha = data[i - (i % 4) + 3]!;
    return i % 4 === 3 ? alpha : Math.round((data[i]! * alpha) / 255);
  };
  let worst = 0;
  for (let i = 0; i < a.data.length; i++)
    worst = Math.max(worst, Math.abs(seen(a, i) - seen(b, i)));
  return worst;
}

export const pixelAt = ({ width, height, data }: Pixels, x: number, y: number) => {
  // x and y are fractions from 0 to below 1. In a 4x2 picture, 0.5 and 0.5 give (1 * 4 + 2) * 4 =
  // 24.
  const i = (Math.floor(y * height) * width + Math.floor(x * width)) * 4;
  return Array.from(data).slice(i, i + 4);
};

/** Saves a picture with these edits, made while it was shown in this size. */
export const savedCrop = async (page: Page, imageUrl: string, edit: object, shownSize: object) =>
  readPng(
    await page.evaluate<string>(`renderEditedCrop({
      ...${JSON.stringify({ imageUrl, shownSize })},
      snapshot: { ...createEditSnapshot(), ...${JSON.stringify(edit)} },
    })`),
  );
