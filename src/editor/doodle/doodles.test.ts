/*
 * Checks the geometry of drawings without a browser view: pen widths, erasing, lasso and hit
 * tests, turning, scaling, moving and stacking. Small builders make strokes and texts with plain
 * default values, and each test overrides just what matters to it. Nearly all of the geometry runs
 * on a picture that is not square, so that mixing up shares of the width and of the height gives
 * wrong numbers.
 */
import { expect, test } from 'vitest';
import type { DoodleObject, DoodleStroke, DoodleText } from '../model/doodles.ts';
import type { Point } from '../view-layout.ts';
import { selectStrokesInLasso, strokeHitsPoint } from './hit-tests.ts';
import { samplePenPoint } from './pen.ts';
import { longSideUnits } from './picture-space.ts';
import {
  copyDoodleSelection,
  hitTestTextObject,
  type LayerMove,
  moveDoodleSelection,
  placesIn,
  reorderDoodleObjects,
  type SelectionFrame,
  selectionFrameOf,
  transformDoodleSelection,
} from './selection.ts';
import { splitStrokesAtPoint } from './split-strokes.ts';

/**
 * A step of 0.1 is 80 pixels across but only 40 down.
 */
const WIDE = { width: 800, height: 400 };
/**
 * A share of the longer side, so 16 pixels here.
 */
const THICKNESS = 0.02;

const stroke = (id: string, places: [x: number, y: number][], more = {}): DoodleStroke => ({
  id,
  kind: 'stroke',
  brush: 'ink',
  color: '#fff',
  size: THICKNESS,
  smoothing: 0,
  velocityResponse: 0,
  points: places.map(([x, y]) => ({ x, y, time: 0, pressure: 0.5, width: THICKNESS })),
  ...more,
});

const text = (id: string, more: Partial<DoodleText> = {}): DoodleText => ({
  id,
  kind: 'text',
  text: id,
  x: 0.5,
  y: 0.5,
  width: 0.2,
  height: 0.1,
  rotation: 0,
  color: '#fff',
  fontSize: 0.05,
  size: 'medium',
  family: 'sans',
  align: 'left',
  autoSize: true,
  ...more,
});

// The pen's size is 1 in this test, so the last column is the factor by which time, distance and
// pressure change the width.
test.each([
  ['slow, with a mouse', 60_000, 0, 1.455],
  ['fast, with a mouse', 1, 0.5, 0.8635],
  ['slow, with a pen pressed hard', 60_000, 1, 1.65],
  ['slow, with a light pen', 60_000, 0.01, 1.3022],
])('ink drawn %s has its own width', (_, time, pressure, width) => {
  // The first point has no point before it to measure a speed from, and gets exactly the pen's
  // size.
  const before = samplePenPoint({ x: 0.4, y: 0.5, time: 0, pressure: 0.5 }, undefined, 1, 70, WIDE);
  expect(before.width).toBe(1);
  // The fast rows cover 0.4001 of the width in one millisecond, the slow ones 0.0001 in a minute.
  const sample = { x: 0.4001 + (time === 1 ? 0.4 : 0), y: 0.5, time, pressure };
  expect(samplePenPoint(sample, before, 1, 70, WIDE).width).toBeCloseTo(width, 3);
});

test('an eraser leaves what lies beside it, and strokes that it misses as they are', () => {
  const { distance } = longSideUnits(WIDE);
  const [center, radius] = [{ x: 0.5, y: 0.5 }, 0.05];
  // Lies 0.3 of the height below the centre, which is 0.15 of the longer side and well beyond the
  // eraser's 0.05.
  const missed = stroke('missed', [
    [0.1, 0.8],
    [0.9, 0.8],
  ]);
  for (const brush of ['ink', 'smooth'] as const) {
    const crossed = stroke(
      'crossed',
      [
        [0.1, 0.4],
        [0.5, 0.5],
        [0.9, 0.4],
      ],
      { brush },
    );
    const left = splitStrokesAtPoint([crossed, missed], center, radius, WIDE);
    // Two pieces of the crossed stroke and the missed one, which has to be the very same object.
    // The pieces need ids of their own.
    expect(left).toHaveLength(3);
    expect(left.at(-1)).toBe(missed);
    expect(new Set(left.map(({ id }) => id)).size).toBe(3);
    const nearest = left.flatMap(({ points }) => points).map((point) => distance(point, center));
    // The cut keeps half the thickness as extra distance, 0.05 + 0.01 = 0.06, because the round
    // ends reach that much further than their points.
    expect(Math.min(...nearest)).toBeCloseTo(radius + THICKNESS / 2, 3);
    // A slightly smaller disc no longer touches the pieces.
    expect(splitStrokesAtPoint(left, center, radius * 0.99, WIDE)).toEqual(left);
  }
  // A dot 0.02 from the centre goes completely and leaves no stroke without points.
  const dot = stroke('dot', [[0.52, 0.5]]);
  expect(splitStrokesAtPoint([dot], center, radius, WIDE)).toEqual([]);
});

test('a lasso catches what it holds, crosses or nearly touches', () => {
  const strokes = [
    stroke('inside', [
      [0.4, 0.4],
      [0.5, 0.5],
    ]),
    stroke('crossing', [
      [0.1, 0.5],
      [0.9, 0.5],
    ]),
    stroke('near', [
      [0.72, 0.3],
      [0.72, 0.6],
    ]),
    stroke('far', [
      [0.8, 0.1],
      [0.9, 0.1],
    ]),
    stroke('dot', [[0.5, 0.3]]),
  ];
  const lasso = [
    { x: 0.3, y: 0.2 },
    { x: 0.7, y: 0.2 },
    { x: 0.7, y: 0.8 },
    { x: 0.3, y: 0.8 },
  ];
  // The near stroke is 0.02 beside the lasso's edge, and half its thickness takes away 0.01. The
  // remaining gap of 0.01 lies between the two tolerances.
  const select = (tolerance: number) => selectStrokesInLasso(strokes, lasso, tolerance, WIDE);
  expect(select(0.011)).toEqual(['inside', 'crossing', 'near', 'dot']);
  expect(select(0.009)).toEqual(['inside', 'crossing', 'dot']);
  // Two corners enclose nothing, so even a wide tolerance catches nothing.
  expect(selectStrokesInLasso(strokes, lasso.slice(0, 2), 0.1, WIDE)).toEqual([]);
  // The disc is round on the screen, although the picture is twice as wide as it is high.
  const [line] = strokes.slice(1) as [DoodleStroke];
  // 0.07 of the height is 28 pixels, or 0.035 of the longer side. Less half the thickness, 0.025
  // is left, between the two radii.
  expect(strokeHitsPoint(line, { x: 0.5, y: 0.57 }, 0.026, WIDE)).toBe(true);
  expect(strokeHitsPoint(line, { x: 0.5, y: 0.57 }, 0.024, WIDE)).toBe(false);
});

test('what is selected turns without losing its shape, on a wide picture too', () => {
  const objects = [
    stroke('line', [
      [0.4, 0.5],
      [0.6, 0.5],
    ]),
    text('word', { x: 0.6 }),
    text('other'),
  ];
  const turned = transformDoodleSelection(
    objects,
    ['line', 'word'],
    { origin: { x: 0.5, y: 0.5 }, rotation: 90 },
    WIDE,
  );
  const [line, word, other] = turned as [DoodleStroke, DoodleText, DoodleText];
  // Half the line is 0.1 of the width, 80 pixels, which is 0.2 of the height once it stands
  // upright.
  expect(line.points.map(({ x, y }) => [x, y])).toEqual([
    [0.5, 0.3],
    [0.5, 0.7],
  ]);
  expect([word.x, word.y, word.rotation]).toEqual([0.5, 0.7, 90]);
  expect(other).toBe(objects[2]);
  // The text is turned by a quarter, so it reaches further down.
  expect(hitTestTextObject(word, { x: 0.5, y: 0.85 }, WIDE)).toBe(true);
  // This place is 56 pixels to the right of the centre. The text would hold it if it still lay
  // flat, as it then reaches 80 pixels to each side.
  expect(hitTestTextObject(word, { x: 0.57, y: 0.7 }, WIDE)).toBe(false);
});

test('a turned text grows along its own lines', () => {
  const words = text('words', { rotation: 90 });
  const frame = selectionFrameOf([words], ['words'], WIDE) as SelectionFrame;
  const { onPicture, inFrame } = placesIn(frame, WIDE);
  const origin = onPicture({ x: 0, y: 0 });
  // The scale works along axes turned by 90 degrees, like the text. So scaleX lengthens its lines,
  // although they run down the picture, and neither the height nor the font size changes.
  const scale = { origin, scaleX: 2, scaleY: 1, lie: 90 };
  const [longer] = transformDoodleSelection([words], ['words'], scale, WIDE) as [DoodleText];
  expect(longer).toMatchObject({ width: 0.4, height: 0.1, fontSize: 0.05, rotation: 90 });
  // The text's first corner stays in place, and the last one moves down.
  const grown = selectionFrameOf([longer], ['words'], WIDE) as SelectionFrame;
  const first = placesIn(grown, WIDE).onPicture({ x: 0, y: 0 });
  expect([first.x, first.y]).toEqual([expect.closeTo(origin.x), expect.closeTo(origin.y)]);
  // Measured in the frame from before the change, where the old last corner was at 1, 1.
  const last = inFrame(placesIn(grown, WIDE).onPicture({ x: 1, y: 1 }));
  expect([last.x, last.y]).toEqual([expect.closeTo(2), expect.closeTo(1)]);
});

test('nothing that is moved, copied or enlarged leaves the picture', () => {
  const objects: DoodleObject[] = [
    stroke('line', [
      [0.5, 0.5],
      [0.99, 0.9],
    ]),
    text('word'),
  ];
  const ids = ['line', 'word'];
  // A text counts with its centre only, a stroke with all of its points.
  const all = (changed: readonly DoodleObject[]) =>
    changed.flatMap((object): readonly Point[] =>
      object.kind === 'stroke' ? object.points : [object],
    );
  // The line already touches the right edge, 0.99 plus half its thickness, so the expected copy is
  // shifted down only.
  const [line] = copyDoodleSelection(objects, ids, WIDE) as [DoodleStroke];
  expect(line.points.map(({ x, y }) => [x, y])).toEqual([
    [0.5, 0.52],
    [0.99, 0.92],
  ]);
  // Without a limit, the line's end would go from 0.99 to 0.5 + 3 * 0.49 = 1.97.
  const enlarge = { origin: { x: 0.5, y: 0.5 }, scaleX: 3, scaleY: 3 };
  for (const changed of [
    moveDoodleSelection(objects, ids, { x: -2, y: 2 }, WIDE),
    transformDoodleSelection(objects, ids, enlarge, WIDE),
  ]) {
    for (const { x, y } of all(changed)) {
      expect([x, y].every((place) => place >= 0 && place <= 1)).toBe(true);
    }
  }
  // A move by nothing returns the same array, so callers can tell that nothing has changed.
  expect(moveDoodleSelection(objects, ids, { x: 0, y: 0 }, WIDE)).toBe(objects);
});

// The first letter is at the back. Selected objects keep their order among themselves and pass a
// neighbour together; those already at the end stay there.
test.each<[LayerMove, string, string]>([
  ['send-to-back', 'BD', 'BDAC'],
  ['send-backward', 'BC', 'BCAD'],
  ['send-backward', 'AB', 'ABCD'],
  ['bring-forward', 'BC', 'ADBC'],
  ['bring-forward', 'D', 'ABCD'],
  ['bring-to-front', 'AC', 'BDAC'],
])('%s of %s makes %s of ABCD', (move, selected, order) => {
  const objects = [...'ABCD'].map((id) => text(id));
  expect(
    reorderDoodleObjects(objects, [...selected], move)
      .map(({ id }) => id)
      .join(''),
  ).toBe(order);
});
