import { createHash } from 'node:crypto';
import type { Sharp, SharpOptions } from 'sharp';

export interface Size {
  width: number;
  height: number;
}
export interface Caption {
  model: string;
  prompt: string;
}

/** Loaded with the first picture, so that the server starts at once. */
async function sharp(input: Buffer, options?: SharpOptions): Promise<Sharp> {
  const { default: load } = await import('sharp');
  return load(input, options);
}

/** A landscape that only the prompt decides: the same words give the same picture. */
export async function drawScene({ width, height }: Size, prompt: string) {
  const random = [...createHash('sha256').update(prompt).digest()].map((byte) => byte / 255);
  const hue = Math.round((random[0] ?? 0) * 360);
  const colour = (turn: number, saturation: number, lightness: number) =>
    `hsl(${(hue + turn) % 360} ${saturation}% ${lightness}%)`;

  const sun = {
    x: width * (0.2 + 0.6 * (random[1] ?? 0)),
    y: height * (0.25 + 0.2 * (random[2] ?? 0)),
  };
  const ridges = [0, 1, 2, 3].map((layer) => {
    const base = height * (0.5 + layer * 0.13);
    const [waves = 0, shift = 0, steepness = 0] = random.slice(3 + layer * 3);
    const points = Array.from({ length: 41 }, (_, step) => {
      const turn = (step / 40) * Math.PI * 2 * (1 + waves * 2) + shift * 9;
      const rise = Math.sin(turn) + 0.35 * Math.sin(turn * 2.7 + layer);
      return `${(width * step) / 40},${base - rise * height * (0.03 + 0.05 * steepness)}`;
    });
    const fill = colour(20 + layer * 8, 38, 34 - layer * 8);
    return `<polygon fill="${fill}" points="0,${height} ${points.join(' ')} ${width},${height}"/>`;
  });
  return render(
    { width, height },
    `<defs>
      <linearGradient id="sky" x2="0" y2="1"><stop stop-color="${colour(0, 45, 18)}"/>
        <stop offset=".55" stop-color="${colour(40, 60, 62)}"/></linearGradient>
      <radialGradient id="glow"><stop stop-color="#fff" stop-opacity=".75"/>
        <stop offset="1" stop-color="#fff" stop-opacity="0"/></radialGradient>
    </defs>
    <rect width="100%" height="100%" fill="url(#sky)"/>
    <circle cx="${sun.x}" cy="${sun.y}" r="${height * 0.3}" fill="url(#glow)"/>
    <circle cx="${sun.x}" cy="${sun.y}" r="${height * 0.06}" fill="#fff8e7"/>
    ${ridges.join('')}`,
  );
}

const CAPTION_LINES = 2;

/** The words that every made picture carries. Their bar hides those of a picture made before. */
export function drawCaption({ width, height }: Size, { model, prompt }: Caption) {
  const font = Math.max(10, Math.round(Math.min(width, height) / 30));
  const room = Math.max(8, Math.floor((width - font * 3) / (font * 0.56)));
  const all = wrap(prompt, room);
  const lines = all.slice(0, CAPTION_LINES);
  if (all.length > lines.length) lines[lines.length - 1] += ' …';
  const top = height - font * (CAPTION_LINES * 1.35 + 2.4);
  const text = lines.map(
    (line, index) =>
      `<text x="${font * 1.5}" y="${top + font * (1.35 * index + 1)}">${escapeXml(line)}</text>`,
  );
  const details = `sandbox · ${model} · ${width} × ${height}`;
  return render(
    { width, height },
    `<rect y="${top - font}" width="100%" height="100%" fill="#0b0b0c"/>
    <g fill="#fff" font-family="Geist, Helvetica, Arial, sans-serif" font-size="${font}">${text.join('')}
      <text x="${font * 1.5}" y="${height - font * 1.3}" font-size="${font * 0.75}"
        fill-opacity=".75">${escapeXml(details)}</text></g>`,
  );
}

export async function drawPicture(size: Size, caption: Caption, sources: readonly Buffer[] = []) {
  const scene = sources.length
    ? await arrange(size, sources)
    : await drawScene(size, caption.prompt);
  return (await sharp(scene))
    .composite([{ input: await drawCaption(size, caption) }])
    .png()
    .toBuffer();
}

/** The given pictures side by side, filling the size. */
export async function arrange({ width, height }: Size, sources: readonly Buffer[]) {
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

export async function sizeOf(picture: Buffer): Promise<Size> {
  const { autoOrient } = await (await sharp(picture)).metadata();
  return autoOrient;
}

/** Keeps an oval in the middle and makes the rest transparent. */
export async function cutOut(picture: Buffer) {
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

/** The whole picture in the middle of a wider or taller one, continued by its own colours. */
export async function extend(picture: Buffer, ratio: number) {
  const { width, height } = await sizeOf(picture);
  const size = {
    width: Math.max(width, Math.round(height * ratio)),
    height: Math.max(height, Math.round(width / ratio)),
  };
  const around = (await sharp(await arrange(size, [picture]))).blur(24);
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

function wrap(text: string, room: number) {
  const lines = [''];
  for (const word of text.split(/\s+/)) {
    const line = `${lines.at(-1)} ${word}`.trim();
    if (line.length <= room) lines[lines.length - 1] = line;
    else lines.push(word.slice(0, room));
  }
  return lines.filter(Boolean);
}

const escapeXml = (text: string) =>
  text
    .toWellFormed()
    .replace(/\p{Cc}/gu, ' ')
    .replace(/[&<>]/g, (character) => `&#${character.charCodeAt(0)};`);
