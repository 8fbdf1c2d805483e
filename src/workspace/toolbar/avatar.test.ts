import { expect, test } from 'vitest';
import { type Brush, drawDitherAvatar, drawMeshAvatar } from './paint-avatar.ts';
import { createSeededRandom, hashAvatarSeed, hslToHex } from './seeded-colors.ts';

// The hue wraps around: 480 is the same as 120, and -60 is 300. Saturation and lightness are
// limited instead, so a lightness of 120 counts as 100 and gives white.
test.each([
  [0, 100, 50, '#FF0000'],
  [120, 100, 25, '#008000'],
  [480, 100, 25, '#008000'],
  [-60, 100, 50, '#FF00FF'],
  [200, 0, 120, '#FFFFFF'],
])('hue %d, saturation %d, lightness %d is %s', (hue, saturation, lightness, hex) => {
  expect(hslToHex(hue, saturation, lightness)).toBe(hex);
});

test('random numbers and hashes are the same on every machine', () => {
  const random = createSeededRandom(1);
  // Exact values, because any change to the generator would change the pictures of all existing
  // seeds.
  expect([random(), random()]).toEqual([0.6270739405881613, 0.002735721180215478]);
  expect(hashAvatarSeed(42)).toBe(42);
  expect(hashAvatarSeed('guest:2026-01-01')).not.toBe(hashAvatarSeed('guest:2026-01-02'));
});

/** The painted rectangles, in order. */
function paint(draw: typeof drawDitherAvatar, seed: string) {
  const painted: string[] = [];
  const brush = {
    fillStyle: '' as unknown,
    createRadialGradient: (...circle: number[]) => {
      const stops: unknown[] = [circle];
      return { addColorStop: (at: number, color: string) => stops.push([at, color]), stops };
    },
    // The fill is turned into text at once, since the brush is changed for later rectangles. A
    // gradient is recorded with its circle and the stops added so far.
    fillRect: (...box: number[]) => painted.push(JSON.stringify([brush.fillStyle, box])),
  };
  draw(brush as unknown as Brush, seed, 256);
  return painted;
}

test.each([
  { draw: drawDitherAvatar, least: 64 * 64, most: 64 * 64 },
  { draw: drawMeshAvatar, least: 10, most: 14 },
])('one seed gives one picture: $draw.name', ({ draw, least, most }) => {
  const painted = paint(draw, 'ada:2026-01-01');
  expect(painted.length).toBeGreaterThanOrEqual(least);
  expect(painted.length).toBeLessThanOrEqual(most);
  expect(paint(draw, 'ada:2026-01-01')).toEqual(painted);
  expect(paint(draw, 'ada:2026-01-02')).not.toEqual(painted);
});

test('a dithered picture runs through all its colours', () => {
  // The first entry of each record is the fill, here a colour.
  const colors = paint(drawDitherAvatar, 'ada').map((cell) => JSON.parse(cell)[0]);
  expect(new Set(colors).size).toBeGreaterThanOrEqual(3);
});
