/** Numbers in [0, 1) that only the seed decides. */
export function createSeededRandom(seed: number) {
  let state = seed >>> 0;
  return () => {
    state = (state + 0x6d2b79f5) >>> 0;
    let n = Math.imul(state ^ (state >>> 15), state | 1);
    n ^= n + Math.imul(n ^ (n >>> 7), n | 61);
    return ((n ^ (n >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** Spreads texts that differ by one letter over the whole range of seeds. */
export function hashAvatarSeed(seed: number | string) {
  if (typeof seed === 'number') return seed;
  let hash = 2166136261;
  for (let i = 0; i < seed.length; i++) hash = Math.imul(hash ^ seed.charCodeAt(i), 16777619);
  hash = Math.imul(hash ^ (hash >>> 16), 0x7feb352d);
  hash = Math.imul(hash ^ (hash >>> 15), 0x846ca68b);
  return (hash ^ (hash >>> 16)) >>> 0;
}

/** In degrees from the base hue. */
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

/** Degrees and two percentages to "#RRGGBB". */
export function hslToHex(hue: number, saturation: number, lightness: number) {
  const sector = (((hue % 360) + 360) % 360) / 60;
  const [s, l] = [saturation, lightness].map((part) => Math.min(100, Math.max(0, part)) / 100) as [
    number,
    number,
  ];
  const chroma = (1 - Math.abs(2 * l - 1)) * s;
  const x = chroma * (1 - Math.abs((sector % 2) - 1));
  const sectors = [
    [chroma, x, 0],
    [x, chroma, 0],
    [0, chroma, x],
    [0, x, chroma],
    [x, 0, chroma],
    [chroma, 0, x],
  ];
  const channels = sectors[Math.floor(sector)] ?? [];
  const hex = channels.map((value) =>
    Math.round((value + l - chroma / 2) * 255)
      .toString(16)
      .padStart(2, '0'),
  );
  return `#${hex.join('')}`.toUpperCase();
}
