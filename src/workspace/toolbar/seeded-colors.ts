import { hashText } from '../../../shared/hash-text.ts';
import { clampUnit, hslToRgb, rgbaToHex } from '../../ui/colors/color-model.ts';

/** Random numbers from 0 to 1, which are always the same for the same seed. */
export function createSeededRandom(seed: number) {
  let state = seed >>> 0;
  return () => {
    state = (state + 0x6d2b79f5) >>> 0;
    let n = Math.imul(state ^ (state >>> 15), state | 1);
    n ^= n + Math.imul(n ^ (n >>> 7), n | 61);
    return ((n ^ (n >>> 14)) >>> 0) / 2 ** 32;
  };
}

export const hashAvatarSeed = (seed: number | string) =>
  typeof seed === 'number' ? seed : hashText(seed);

/** The hues of each colour scheme, in degrees from the base hue. */
const harmonies = {
  analogous: [0, 30, 60, -30],
  triadic: [0, 120, 240],
  splitComplementary: [0, 150, 210],
  tetradic: [0, 90, 180, 270],
  complementary: [0, 180, 20, 200],
};
type Harmony = keyof typeof harmonies;

/** Three or four strong colours that go well together. */
export function buildHarmonyPalette(seed: number) {
  const random = createSeededRandom(seed);
  const hue = (seed * 137.5) % 360;
  const names = Object.keys(harmonies) as Harmony[];
  const harmony = names[Math.floor(random() * names.length)] as Harmony;
  const colors = harmonies[harmony].map((turn) => {
    const saturation = 75 + random() * 25;
    return hslToHex(hue + turn, saturation, 50 + random() * 20);
  });
  return { seed, colors, harmony };
}

/** Converts a hue in degrees and two percentages to "#RRGGBB". */
export const hslToHex = (hue: number, saturation: number, lightness: number) =>
  rgbaToHex(hslToRgb(hue, clampUnit(saturation / 100), clampUnit(lightness / 100))).toUpperCase();
