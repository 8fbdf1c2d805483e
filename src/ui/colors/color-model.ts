/*
 * Converts colours between RGB, HSV, HSL, Oklab and Oklch, and writes them as hex. The functions
 * are pure and share only constant matrices. HSV and HSL both build their channels through one hue
 * function and read them back through one measuring function. Oklch takes a longer path: channels
 * become linear light, then cone values, then Oklab, whose last two axes are turned into an angle
 * and a distance.
 */
import { clamp } from '../../../shared/clamp.ts';

/**
 * Red, green and blue go from 0 to 255 and are not rounded between conversions. Hues are in degrees, all
 * other values go from 0 to 1.
 */
export interface Rgb {
  r: number;
  g: number;
  b: number;
}
export interface Rgba extends Rgb {
  a: number;
}

export const clampUnit = (value: number) => clamp(value, 0, 1);
export const clampChannel = (value: number) => clamp(value, 0, 255);

const toChannels = ([r = 0, g = 0, b = 0]: readonly number[]): Rgb => ({ r, g, b });

/** The channels of a hue, from their smallest value and the range between smallest and largest. */
function fromHue(hue: number, range: number, lowest: number) {
  // Adding 360 after the first remainder brings negative hues into range: -240 becomes 120, so
  // `sixth` is 2. With a range of 1 and a lowest value of 0, the third row then gives 0, 255, 0.
  const sixth = (((hue % 360) + 360) % 360) / 60;
  const between = range * (1 - Math.abs((sixth % 2) - 1));
  const parts = [
    [range, between, 0],
    [between, range, 0],
    [0, range, between],
    [0, between, range],
    [between, 0, range],
    [range, 0, between],
  ][Math.floor(sixth)];
  // A hue that is not a finite number finds no row, and the result is black.
  return toChannels((parts ?? []).map((part) => (part + lowest) * 255));
}

export function hsvToRgb(h: number, s: number, v: number) {
  const range = v * s;
  return fromHue(h, range, v - range);
}

export function hslToRgb(h: number, s: number, l: number) {
  // The range is widest at half lightness and shrinks to 0 towards black and white. A lightness of
  // 0.75 with full saturation leaves 0.5, so the channels run from 0.5 to 1.
  const range = (1 - Math.abs(2 * l - 1)) * s;
  return fromHue(h, range, l - range / 2);
}

function measure(color: Rgb) {
  const [r, g, b] = [color.r / 255, color.g / 255, color.b / 255];
  const max = Math.max(r, g, b);
  const min = Math.min(r, g, b);
  const range = max - min;
  // Greys have no hue, and the divisions below would be 0 / 0.
  if (range === 0) return { max, min, range, h: 0 };
  // When red is largest and blue exceeds green, this is negative: 255, 0, 127.5 gives -0.5, which
  // the next line turns into 330 degrees.
  const sixth = max === r ? (g - b) / range : max === g ? (b - r) / range + 2 : (r - g) / range + 4;
  return { max, min, range, h: sixth * 60 + (sixth < 0 ? 360 : 0) };
}

export function rgbToHsv(color: Rgb) {
  const { max, range, h } = measure(color);
  // Black has a `max` of 0, which is returned as its saturation instead of dividing by it.
  return { h, s: max && range / max, v: max };
}

export function rgbToHsl(color: Rgb) {
  const { max, min, range, h } = measure(color);
  const l = (max + min) / 2;
  return { h, s: range && range / (l > 0.5 ? 2 - max - min : max + min), l };
}

export function srgbToLinear(channel: number) {
  const c = channel / 255;
  return c <= 0.04045 ? c / 12.92 : ((c + 0.055) / 1.055) ** 2.4;
}

/**
 * Negative light, from colours outside sRGB, takes the straight branch, since a fractional power
 * of it would be NaN. The clamp then cuts it to 0.
 */
export const linearToSrgb = (light: number) =>
  255 * clampUnit(light <= 0.0031308 ? 12.92 * light : 1.055 * light ** (1 / 2.4) - 0.055);

type Matrix = readonly (readonly [number, number, number])[];
const LINEAR_TO_CONES: Matrix = [
  [0.4122214708, 0.5363325363, 0.0514459929],
  [0.2119034982, 0.6806995451, 0.1073969566],
  [0.0883024619, 0.2817188376, 0.6299787005],
];
const CONES_TO_LAB: Matrix = [
  [0.2104542553, 0.793617785, -0.0040720468],
  [1.9779984951, -2.428592205, 0.4505937099],
  [0.0259040371, 0.7827717662, -0.808675766],
];
const LAB_TO_CONES: Matrix = [
  [1, 0.3963377774, 0.2158037573],
  [1, -0.1055613458, -0.0638541728],
  [1, -0.0894841775, -1.291485548],
];
const CONES_TO_LINEAR: Matrix = [
  [4.0767416621, -3.3077115913, 0.2309699292],
  [-1.2684380046, 2.6097574011, -0.3413193965],
  [-0.0041960863, -0.7034186147, 1.707614701],
];
const times = (matrix: Matrix, [x = 0, y = 0, z = 0]: readonly number[]) =>
  matrix.map(([a, b, c]) => a * x + b * y + c * z);

/** Converts linear light into Oklab, in which equal distances look equal. */
export const linearSrgbToOklab = (light: readonly number[]) =>
  times(CONES_TO_LAB, times(LINEAR_TO_CONES, light).map(Math.cbrt));

export const oklabToLinearSrgb = (lab: readonly number[]) => {
  // Cubing undoes the cube root taken on the way into Oklab.
  const cones = times(LAB_TO_CONES, lab).map((cone) => cone ** 3);
  return times(CONES_TO_LINEAR, cones);
};

const DEGREE = Math.PI / 180;

export function rgbToOklch({ r, g, b }: Rgb) {
  const [l = 0, x = 0, y = 0] = linearSrgbToOklab([r, g, b].map(srgbToLinear));
  // `atan2` answers from -180 to 180 degrees, so negative angles are moved up by 360 below.
  const h = Math.atan2(y, x) / DEGREE;
  return { l, c: Math.hypot(x, y), h: h < 0 ? h + 360 : h };
}

export function oklchToRgb(l: number, c: number, h: number) {
  const lab = [l, c * Math.cos(h * DEGREE), c * Math.sin(h * DEGREE)];
  return toChannels(oklabToLinearSrgb(lab).map(linearToSrgb));
}

export const channelToHex = (channel: number) =>
  Math.round(clampChannel(channel)).toString(16).padStart(2, '0');

/**
 * Alpha is written only below 1: 0.5 becomes 127.5, is rounded to 128 and ends as "80".
 */
export const rgbaToHex = ({ r, g, b, a = 1 }: Rgb & { a?: number }) =>
  `#${[r, g, b, ...(a < 1 ? [a * 255] : [])].map(channelToHex).join('')}`;
