import { buildHarmonyPalette, createSeededRandom, hashAvatarSeed } from './seeded-colors.ts';

export type Seed = number | string;

/** The parts of a 2D context that are used here, so that tests can replace it. */
export type Brush = Pick<
  CanvasRenderingContext2D,
  'fillStyle' | 'fillRect' | 'createRadialGradient'
>;

/** Paints soft areas of colour that blend into each other. */
export function drawMeshAvatar(brush: Brush, seed: Seed, size: number) {
  const number = hashAvatarSeed(seed);
  const { colors } = buildHarmonyPalette(number);
  const random = createSeededRandom((number * 12345) % 2 ** 32);
  const glow = (x: number, y: number, radius: number, stops: readonly [number, string][]) => {
    const gradient = brush.createRadialGradient(x, y, 0, x, y, radius);
    for (const [at, color] of stops) gradient.addColorStop(at, color);
    brush.fillStyle = gradient;
    brush.fillRect(0, 0, size, size);
  };

  brush.fillStyle = colors[0] as string;
  brush.fillRect(0, 0, size, size);
  const blobs = Array.from({ length: 8 + Math.floor(random() * 5) }, (_, i) => {
    const angle = random() * 2 * Math.PI;
    const distance = random() * size * 0.4;
    return {
      x: size / 2 + Math.cos(angle) * distance + (random() - 0.5) * size * 0.3,
      y: size / 2 + Math.sin(angle) * distance + (random() - 0.5) * size * 0.3,
      radius: size * (0.3 + random() * 0.4),
      color: colors[i % colors.length],
    };
  });
  for (const { x, y, radius, color } of blobs.sort((a, b) => b.radius - a.radius)) {
    glow(x, y, radius, [
      [0, `${color}FF`],
      [0.3, `${color}DD`],
      [0.6, `${color}88`],
      [1, `${color}00`],
    ]);
  }
  const [x, y] = [size * 0.3 + random() * size * 0.2, size * 0.3 + random() * size * 0.2];
  glow(x, y, size * 0.3, [
    [0, 'rgb(255 255 255 / 15%)'],
    [1, 'rgb(255 255 255 / 0%)'],
  ]);
}

/** Paints bands of colour at any angle, with dots where one band changes into the next. */
export function drawDitherAvatar(brush: Brush, seed: Seed, size: number) {
  const number = hashAvatarSeed(seed);
  const { colors } = buildHarmonyPalette(number);
  const random = createSeededRandom((number ^ 2654435769) >>> 0);
  const cell = Math.max(2, Math.round(size / 72));
  const cells = Math.ceil(size / cell);
  const angle = random() * 2 * Math.PI;
  const [u, v] = [Math.cos(angle), Math.sin(angle)];
  const offset = Math.min(0, u) + Math.min(0, v);
  const span = Math.abs(u) + Math.abs(v) || 1;
  for (let row = 0; row < cells; row++) {
    for (let column = 0; column < cells; column++) {
      const along = ((column + 0.5) / cells) * u + ((row + 0.5) / cells) * v - offset;
      const place = (along / span) * (colors.length - 1);
      const band = Math.floor(place);
      const isNext = place - band > (thresholds[row % 8]?.[column % 8] ?? 1);
      brush.fillStyle = colors[Math.min(isNext ? band + 1 : band, colors.length - 1)] as string;
      // The cells overlap by a pixel, so that no gaps are visible when the picture is scaled.
      brush.fillRect(column * cell, row * cell, cell + 1, cell + 1);
    }
  }
}

/** The 8 × 8 matrix for ordered dithering, built by doubling a smaller one. */
const thresholds = doubled(doubled(doubled([[0]]))).map((row) => row.map((v) => (v + 0.5) / 64));

function doubled(matrix: readonly number[][]) {
  const quarter = (offset: number) => matrix.map((row) => row.map((v) => 4 * v + offset));
  const beside = (left: number[][], right: number[][]) =>
    left.map((row, i) => [...row, ...(right[i] ?? [])]);
  return [...beside(quarter(0), quarter(2)), ...beside(quarter(3), quarter(1))];
}
