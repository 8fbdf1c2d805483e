/*
 * Turns colours into text and text back into colours. Writing starts from HSV and fills in all
 * notations at once, so that choosing a format is a mere lookup. Reading tries the function
 * notations first, then hex, and only for CSS colours asks the browser through a small canvas.
 * That canvas context is kept between calls, and each reading sets its fill colour anew. Text that
 * can't be read gives undefined instead of an error.
 */
import {
  clampChannel,
  clampUnit,
  hslToRgb,
  hsvToRgb,
  oklchToRgb,
  type Rgb,
  type Rgba,
  rgbaToHex,
  rgbToHsl,
  rgbToOklch,
} from './color-model.ts';

/** A colour in all notations. */
export interface ColorValue extends Rgba {
  h: number;
  s: number;
  v: number;
  hex: string;
  rgb: string;
  hsl: string;
  oklch: string;
}
export type ColorFormat = 'hex' | 'rgb' | 'hsl' | 'oklch';

export function buildColorValue(h: number, s: number, v: number, a: number): ColorValue {
  // The unrounded colour feeds HSL, Oklch and hex, so the rounding of r, g and b doesn't add up in
  // them. The given h, s and v are returned untouched, which keeps the hue of a grey or black that
  // RGB would lose.
  const color = hsvToRgb(h, s, v);
  const [r, g, b] = [color.r, color.g, color.b].map(Math.round) as [number, number, number];
  const hsl = rgbToHsl(color);
  const oklch = rgbToOklch(color);
  const percent = (part: number) => `${Math.round(part * 100)}%`;
  const lch = `${(oklch.l * 100).toFixed(1)}% ${oklch.c.toFixed(3)} ${oklch.h.toFixed(1)}`;
  const alpha = Number(a.toFixed(3));
  const written = (name: string, ...parts: (string | number)[]) =>
    a < 1 ? `${name}a(${[...parts, alpha].join(', ')})` : `${name}(${parts.join(', ')})`;
  return {
    h,
    s,
    v,
    a,
    r,
    g,
    b,
    hex: rgbaToHex({ ...color, a }),
    rgb: written('rgb', r, g, b),
    hsl: written('hsl', Math.round(hsl.h), percent(hsl.s), percent(hsl.l)),
    oklch: a < 1 ? `oklch(${lch} / ${alpha})` : `oklch(${lch})`,
  };
}

export const formatColorValue = (color: ColorValue, format: ColorFormat) => color[format];

/**
 * Doubles each digit, so "f80c" becomes "ff8800cc".
 */
export const expandShortHex = (digits: string) => digits.replace(/./g, '$&$&');

export function parseHexColor(text: string): Rgba | undefined {
  const [, digits] = /^#?([\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/i.exec(text.trim()) ?? [];
  if (!digits) return undefined;
  const pairs = (digits.length < 6 ? expandShortHex(digits) : digits).match(/../g) ?? [];
  // Without a fourth pair alpha is 255, which the division below turns into 1.
  const [r = 0, g = 0, b = 0, a = 255] = pairs.map((pair) => Number.parseInt(pair, 16));
  return { r, g, b, a: a / 255 };
}

/**
 * "50%" and "0.5" both give 0.5. A bare "50" stays 50, and the callers clamp it to 1.
 */
const partOf = (piece: string) => Number.parseFloat(piece) / (piece.endsWith('%') ? 100 : 1);

type Notation = (first: string, second: string, third: string) => Rgb;
// A percent sign is ignored here: "50%" counts as 50 of 255.
const fromRgb: Notation = (...pieces) => {
  const [r = 0, g = 0, b = 0] = pieces.map(Number.parseFloat).map(clampChannel);
  return { r, g, b };
};
const fromHsl: Notation = (h, s, l) =>
  hslToRgb(Number.parseFloat(h), clampUnit(partOf(s)), clampUnit(partOf(l)));
const fromOklch: Notation = (l, c, h) =>
  oklchToRgb(clampUnit(partOf(l)), Math.max(0, Number.parseFloat(c)), Number.parseFloat(h));
/**
 * In a Map, a name such as "constructor" finds nothing, while a plain object would return an
 * inherited function.
 */
const NOTATIONS = new Map([
  ['rgb', fromRgb],
  ['rgba', fromRgb],
  ['hsl', fromHsl],
  ['hsla', fromHsl],
  ['oklch', fromOklch],
]);

/** Reads a colour in one of our notations; undefined for any other text. */
export function parseColorString(text: string): Rgba | undefined {
  const trimmed = text.trim();
  const [, name = '', inside = ''] = /^([a-z]+)\((.*)\)$/i.exec(trimmed) ?? [];
  const read = NOTATIONS.get(name.toLowerCase());
  if (!read) return parseHexColor(trimmed);
  // Commas, spaces and slashes all separate, so the old and new spellings are read alike. The
  // filter drops the empty piece that a space after the bracket leaves.
  const [first, second, third, alpha = '1'] = inside.split(/[\s,/]+/).filter(Boolean);
  if (!first || !second || !third) return undefined;
  const numbers = [first, second, third, alpha].map(Number.parseFloat);
  // Tested before converting, because the clamps would turn Infinity into an ordinary value. Units
  // after a number, as in "-240deg", pass.
  if (!numbers.every(Number.isFinite)) return undefined;
  return { ...read(first, second, third), a: clampUnit(partOf(alpha)) };
}

let probe: OffscreenCanvasRenderingContext2D | null | undefined;

/** Reads a colour in any notation that the browser knows, such as "tomato". */
export function parseCssColor(text: string): Rgba | undefined {
  const known = parseColorString(text);
  if (known || !text.trim()) return known;
  probe ??= new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true });
  const context = probe;
  if (!context) return undefined;
  // Refused text leaves the previous fill in place, so the two readings differ, black and white. A
  // real colour gives the same reading twice, even if it is black itself.
  const [reading, again] = ['#000000', '#ffffff'].map((before) => {
    context.fillStyle = before;
    // The browser ignores text that is no colour.
    context.fillStyle = text;
    return String(context.fillStyle);
  });
  if (reading === undefined || reading !== again) return undefined;
  // The fill is still set to the text here, and painting the pixel relies on that.
  return parseColorString(reading) ?? paintedColor(context);
}

/**
 * Reads the colour of a painted pixel. Colours outside of sRGB are returned in another notation, which
 * we can't read.
 */
function paintedColor(context: OffscreenCanvasRenderingContext2D): Rgba {
  // Without clearing, a translucent colour would mix with the one painted before.
  context.clearRect(0, 0, 1, 1);
  context.fillRect(0, 0, 1, 1);
  const [r = 0, g = 0, b = 0, a = 0] = context.getImageData(0, 0, 1, 1).data;
  return { r, g, b, a: a / 255 };
}
