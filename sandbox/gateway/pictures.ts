import { join } from 'node:path';
import type { Sharp, SharpOptions } from 'sharp';
import { paintScene, type Size } from './scene.ts';

export interface Caption {
  model: string;
  prompt: string;
}

let loading: ReturnType<typeof loadSharp> | undefined;

async function sharp(input: Buffer, options?: SharpOptions): Promise<Sharp> {
  // Loaded with the first picture, so that the server starts at once.
  loading ??= loadSharp();
  return (await loading)(input, options);
}

/**
 * Loads the picture library with our font. A font file must be used once before pictures find the
 * font by its name, and nothing else may be drawn until then, since the list of fonts isn't safe
 * for two threads.
 */
async function loadSharp() {
  const { default: load } = await import('sharp');
  const fonts = join(import.meta.dirname, '../../node_modules/geist/dist/fonts');
  const fontfile = join(fonts, 'geist-sans/Geist-Regular.ttf');
  await load({ text: { text: '.', font: 'Geist', fontfile } }).toBuffer();
  return load;
}

const takes = new Map<string, number>();

/**
 * Counts how often the same picture was ordered, so that each one differs, as with real services.
 */
export function nextTake(prompt: string, sources: readonly unknown[]) {
  const order = `${sources.length} ${prompt}`;
  const take = (takes.get(order) ?? 0) + 1;
  takes.set(order, take);
  return take;
}

export const drawScene = (size: Size, prompt: string, take: number) =>
  render(size, paintScene(size, prompt, `${prompt} ${take}`));

/**
 * The bar with the prompt, model and size on every picture. It covers the bar of a source picture.
 */
export function drawCaption({ width, height }: Size, { model, prompt }: Caption) {
  // All cards have the same width, so the font size depends on the picture's width.
  const font = Math.max(10, Math.round(width / 42));
  const room = Math.max(8, Math.floor((width - font * 3) / (font * 0.5)));
  const words = [...prompt.trim().replace(/\s+/g, ' ')];
  const text = words.length > room ? `${words.slice(0, room - 1).join('')}…` : words.join('');
  const details = `sandbox · ${model} · ${width} × ${height}`;
  return render(
    { width, height },
    `<rect y="${height - font * 4}" width="100%" height="100%" fill="#0b0b0c"/>
    <g fill="#ededee" font-family="Geist, Helvetica, Arial, sans-serif" font-size="${font}">
      <text x="${font * 1.5}" y="${height - font * 2.2}">${escapeXml(text)}</text>
      <text x="${font * 1.5}" y="${height - font * 1}" font-size="${font * 0.75}"
        fill="#9a9aa0">${escapeXml(details)}</text></g>`,
  );
}

export async function drawPicture(size: Size, caption: Caption, sources: readonly Buffer[] = []) {
  const take = nextTake(caption.prompt, sources);
  const scene = sources.length
    ? await inOtherLight(await placeSideBySide(size, sources), take)
    : await drawScene(size, caption.prompt, take);
  return (await sharp(scene))
    .composite([{ input: await drawCaption(size, caption) }])
    .png()
    .toBuffer();
}

/** Places the pictures side by side and fills the size with them. */
export async function placeSideBySide({ width, height }: Size, sources: readonly Buffer[]) {
  const share = Math.floor(width / sources.length);
  const columns = await Promise.all(
    sources.map(async (source, index) => {
      const last = index === sources.length - 1;
      const columnWidth = last ? width - share * index : share;
      const input = await (await sharp(source))
        .rotate()
        .resize(columnWidth, height)
        .png()
        .toBuffer();
      return { input, left: share * index, top: 0 };
    }),
  );
  return (await sharp(await render({ width, height }, ''))).composite(columns).png().toBuffer();
}

/** Changes the colours from the second edit on, so that repeated edits differ. */
const inOtherLight = async (picture: Buffer, take: number) =>
  take === 1
    ? picture
    : (await sharp(picture))
        .modulate({ hue: (take - 1) * 50 })
        .png()
        .toBuffer();

export async function sizeOf(picture: Buffer): Promise<Size> {
  const { autoOrient } = await (await sharp(picture)).metadata();
  return autoOrient;
}

export const toJpeg = async (picture: Buffer) => (await sharp(picture)).jpeg().toBuffer();

/**
 * Keeps an oval in the middle and makes the rest transparent, as if the background were removed.
 */
export async function removeBackground(picture: Buffer) {
  const size = await sizeOf(picture);
  const oval = await render(size, '<ellipse cx="50%" cy="50%" rx="42%" ry="46%"/>');
  return (await sharp(picture))
    .rotate()
    .ensureAlpha()
    .composite([{ input: oval, blend: 'dest-in' }])
    .png()
    .toBuffer();
}

const LARGEST_SIDE = 4096;

export async function enlarge(picture: Buffer) {
  const { width, height } = await sizeOf(picture);
  const factor = Math.min(2, LARGEST_SIDE / Math.max(width, height));
  return (await sharp(picture))
    .rotate()
    .resize(Math.round(width * factor))
    .png()
    .toBuffer();
}

/** Extends a picture to another shape: the picture in the middle, with blurred edges around it. */
export async function extendToRatio(picture: Buffer, ratio: number) {
  const { width, height } = await sizeOf(picture);
  const size = {
    width: Math.max(width, Math.round(height * ratio)),
    height: Math.max(height, Math.round(width / ratio)),
  };
  const around = (await sharp(await placeSideBySide(size, [picture]))).blur(24);
  const middle = await (await sharp(picture)).rotate().png().toBuffer();
  return around
    .composite([{ input: middle }])
    .png()
    .toBuffer();
}

async function render({ width, height }: Size, content: string) {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${content}</svg>`;
  return (await sharp(Buffer.from(svg))).png().toBuffer();
}

const escapeXml = (text: string) =>
  text
    .toWellFormed()
    .replace(/\p{Cc}/gu, ' ')
    .replace(/[&<>]/g, (character) => `&#${character.charCodeAt(0)};`);
