/*
 * Checks where the panel of a card is placed on the screen, with plain boxes in pixels instead of
 * a rendered page. The shared `panel`, `surface` and `room` describe an empty window, and a test
 * overrides only the bars, neighbours or sizes that it is about. Some tests expect exact
 * coordinates, while others only check a rule, such as what must stay uncovered, so that the costs
 * in `placePanel` can be tuned without breaking them.
 */
import { expect, test } from 'vitest';
import { boxesMeet } from '../../document/places/points.ts';
import { getControlZoomScale, placePanel, type Side } from './place-panel.ts';

const box = (left: number, top: number, width: number, height: number) => ({
  left,
  top,
  right: left + width,
  bottom: top + height,
});
/**
 * A panel that has to be narrower than 600 px is 180 px high instead of 120, as if its controls
 * wrapped.
 */
const panel = { width: 600, height: 120, heightAt: () => 180 };
const surface = box(0, 0, 1440, 900);
const room = { surface, overlays: [], visible: surface, neighbours: [] };
const card = (left: number, top: number, width = 400, height = 300) => ({
  ...box(left, top, width, height),
  zoom: 1,
});

// At zoom 1 the gap to the card is 12 px and the name takes 28 px. Below the first card, y is 100
// + 300 + 12 = 412; above the fourth, it is 550 - 28 - 12 - 120 = 390. Beside a card, 92 px are
// left for the connector, so x is 800 - 92 - 600 = 108. A card out of sight takes its panel along
// instead of leaving it at the edge of the window.
test.each([
  ['under the middle of its card', card(500, 100), { x: 400, y: 412 }],
  ['inside the left edge', card(70, 100), { x: 12, y: 412 }],
  ['inside the right edge', card(1000, 100), { x: 828, y: 412 }],
  ['over its name where nothing is free below', card(500, 550), { x: 400, y: 390 }],
  ['beside a card as high as the window', card(800, 60, 400, 800), { x: 108, y: 60 }],
  ['narrower where there is little space', card(400, 0, 640, 900), { x: 1132, width: 296 }],
  ['out of sight with a card above the window', card(500, -700), { x: 400, y: -388 }],
  ['out of sight with a card below it', card(500, 1200), { x: 400, y: 1040 }],
  ['out of sight with a card on its left', card(-450, 100), { x: -650, y: 412 }],
  ['out of sight with a card on its right', card(1450, 100), { x: 1450, y: 412 }],
])('the panel lies %s', (_where, at, expected) => {
  expect(placePanel(at, panel, room)).toMatchObject(expected);
});

test.each([
  ['a clip below', [box(500, 460, 400, 300)]],
  ['clips below and above', [box(500, 460, 400, 300), box(500, -100, 400, 160)]],
  ['a tall clip beside it', [box(920, 100, 400, 700)]],
  [
    'the cards of a grid whose last row is short',
    [
      ...[40, 940].map((left) => box(left, 100, 400, 300)),
      ...[40, 500].map((left) => box(left, 440, 400, 300)),
      box(40, -240, 1300, 300),
    ],
  ],
  ['clips on both sides', [box(920, 100, 400, 700), box(-60, 100, 400, 700)]],
])('the panel covers neither its card nor %s', (_what, neighbours) => {
  const at = card(500, 100);
  const { x, y, width = panel.width } = placePanel(at, panel, { ...room, neighbours });
  // `placePanel` returns a width only where the panel is narrowed, and the height must follow it,
  // or the box checked here would be too low.
  const height = width < panel.width ? panel.heightAt() : panel.height;
  const place = box(x, y, width, height);
  expect([at, ...neighbours].filter((other) => boxesMeet(other, place))).toEqual([]);
});

test.each([
  { columns: 1, distance: 100 },
  { columns: 2, distance: 100 },
  { columns: 3, distance: 175 },
])('in $columns columns of clips, each panel is seen to belong to its own clip', (grid) => {
  const surface = box(0, 0, 1920, 1080);
  const clips = Array.from({ length: 3 * grid.columns }, (_, index) => {
    // The index runs down a column first, three clips in each. The 48 px between rows and the 100
    // or 175 px between columns are too small for any panel, so this test doesn't ask that nothing
    // is covered.
    const left = 120 + Math.floor(index / 3) * (385 + grid.distance);
    return box(left, 100 + (index % 3) * 265, 385, 217);
  });
  for (const clip of clips) {
    const neighbours = clips.filter((other) => other !== clip);
    const others = { ...room, surface, visible: surface, neighbours };
    const { x, side, width = panel.width } = placePanel({ ...clip, zoom: 1 }, panel, others);
    // A panel below or above must share some of the clip's width; one at its side belongs to it by
    // its height.
    const isInLine = x < clip.right && x + width > clip.left;
    expect(isInLine || side === 'right' || side === 'left').toBe(true);
  }
});

test('the panel lies between the bars of the window, not under them', () => {
  const overlays = [box(0, 0, 1440, 60), box(0, 840, 80, 60)];
  const bars = { ...room, overlays, visible: box(0, 60, 1440, 780) };
  // The card ends at 760, so the panel would start at 772, but it must end 12 px above the lower
  // edge: 900 - 12 - 120 = 768. The lower bar is only 80 px wide and doesn't reach the panel.
  expect(placePanel(card(500, 460), panel, bars)).toMatchObject({ side: 'below', y: 768 });
  const { y } = placePanel(card(0, -100, 1440, 1200), panel, bars);
  expect(y).toBeGreaterThanOrEqual(60);
});

test('behind the assistant, a card still has all of its panel in sight', () => {
  const besideAssistant = { overlays: [box(1000, 0, 440, 900)], visible: box(0, 0, 1000, 900) };
  // The card lies wholly behind the overlay, which starts at 1000. The place on its left ends at
  // 1046 - 92 = 954 and is therefore free.
  const { x } = placePanel(card(1046, 300, 370), panel, { ...room, ...besideAssistant });
  expect(x + panel.width).toBeLessThanOrEqual(1000);
});

// These ends are 68 * zoom for the connector's middle plus the button's half of 20 px, which
// shrinks only below zoom 0.5. At 0.47 that is 32 + 18.8, about 51; the panel keeps another 4 px
// away.
test.each([
  [0.47, 51],
  [0.7, 68],
  [1, 88],
])(
  'at zoom %s the panel beside a card leaves its connector free, which ends after %s px',
  (zoom, end) => {
    const at = { ...card(100, 60, 400, 800), zoom };
    expect(placePanel(at, panel, room).x - at.right).toBeGreaterThan(end);
  },
);

test.each([200, 240, 280])(
  'in a small window, a panel of %s px leaves the name of its card in sight',
  (height) => {
    const small = box(0, 0, 1024, 700);
    const overlays = [box(16, 12, 200, 44), box(800, 12, 208, 44), box(16, 250, 44, 200)];
    const window = { surface: small, overlays, visible: box(72, 60, 940, 570), neighbours: [] };
    for (const top of [180, 220, 260, 300]) {
      const at = card(330, top, 365, 274);
      const { y } = placePanel(at, { ...panel, height, heightAt: () => height }, window);
      // The panel may cover part of the picture, but not the 28 px above it, where the name is: it
      // ends above them or starts at the card's top or lower.
      expect(y + height <= top - 28 || y >= top).toBe(true);
    }
  },
);

test('in the upper row of a grid, the panel leaves the name and the buttons of its card free', () => {
  const rows = [140, 395, 650].flatMap((top) =>
    [225, 522, 819].map((left) => box(left, top, 234, 175)),
  );
  const [, at, ...others] = rows;
  const bars = { overlays: [box(24, 8, 200, 40), box(1230, 8, 186, 40)], visible: surface };
  // `placePanel` adds the height of the name only to its own card, so the boxes of the neighbours
  // must include theirs: 28 * 0.64 is about 18 px.
  const neighbours = [rows[0]!, ...others].map((other) => ({ ...other, top: other.top - 18 }));
  const tall = { width: 480, height: 124, heightAt: () => 124 };
  const { y } = placePanel({ ...at!, zoom: 0.64 }, tall, { surface, ...bars, neighbours });
  expect(y).toBeGreaterThanOrEqual(at!.bottom);
});

test('between close cards, the panel gets narrower rather than lie under a button', () => {
  // Between the bar that ends at 64 and this button at 427, with 12 px kept from both, 339 px are
  // free. That is less than the panel's 600 but more than the 260 it needs at least.
  const button = box(427, 288, 113, 39);
  const small = box(0, 0, 550, 350);
  const { x, width = panel.width } = placePanel(card(293, 53, 250, 170), panel, {
    surface: small,
    overlays: [box(16, 72, 48, 206), button],
    visible: small,
    neighbours: [box(13, 33, 250, 190), box(13, 235, 250, 190), box(293, 235, 250, 190)],
  });
  expect(x + width).toBeLessThanOrEqual(button.left);
});

test('the panel is no wider than the window, wherever its card is', () => {
  const small = { ...room, surface: box(0, 0, 550, 350), visible: box(64, 50, 486, 300) };
  for (const left of [-200, 70, 230, 500]) {
    const { x, width = panel.width } = placePanel(card(left, 212), panel, small);
    expect(x).toBeGreaterThanOrEqual(0);
    expect(x + width).toBeLessThanOrEqual(550);
  }
});

test('a card that fills the window loses none of its player', () => {
  // The card covers the whole window, so the panel has to lie on it. The player's 72 px at the
  // lower edge cost extra, which drives the panel to the upper part.
  const clip = { ...card(0, -100, 1440, 990), hasPlayer: true };
  const { y } = placePanel(clip, panel, room);
  expect(y + panel.height).toBeLessThanOrEqual(clip.bottom - 72);
});

// A steady panel may cover a quarter of its card, here 75 of 300 px in height. From below it
// covers 32 px with the card at 500, but 92 px at 560, and so it changes sides. From above it
// covers 32 px at 100 and 112 px at 20.
test('while the view moves, the panel stays on its side until it covers much of the card', () => {
  const sideAt = (top: number, before: Side) =>
    placePanel(card(500, top), panel, room, before, true).side;
  expect([400, 500, 560].map((top) => sideAt(top, 'below'))).toEqual(['below', 'below', 'above']);
  expect([400, 100, 20].map((top) => sideAt(top, 'above'))).toEqual(['above', 'above', 'below']);
});

// Scale times zoom is the size on the screen, kept between 0.8 and 1: 1.6 * 0.5 = 0.8 and 0.5 * 2
// = 1.
test.each([
  [0.5, 1.6],
  [0.9, 1],
  [2, 0.5],
])('at zoom %s a control is drawn %s times its size', (zoom, scale) => {
  expect(getControlZoomScale(zoom)).toBe(scale);
});
