/*
 * Checks the layout of new pictures by its geometry: none overlap, one view holds the whole set,
 * and a drop at the edge is pushed back inside. The cases place their pictures through one helper
 * and look at the measured boxes.
 */
import { expect, test } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { indexNodes } from '../node-index.ts';
import { getNodeBox } from './node-size.ts';
import { placeInRows } from './place-in-rows.ts';
import { boxesMeet } from './points.ts';

const visible = { left: 0, top: 0, right: 1400, bottom: 900 };
const pictures = (count: number) =>
  Array.from({ length: count }, (_, i) =>
    makeNode(`${i}`, 'Image', { resultUrl: `/${i}.png`, resultAspectRatio: i % 3 ? '3/2' : '2/3' }),
  );
const boxesOf = (count: number, point: { x: number; y: number }) => {
  const placed = placeInRows(pictures(count), point, visible);
  return placed.map((node) => getNodeBox(node, indexNodes(placed)));
};

test.each([
  { count: 2, zoom: 1 },
  { count: 3, zoom: 1 },
  { count: 4, zoom: 0.9 },
  { count: 20, zoom: 0.5 },
  { count: 30, zoom: 0.3 },
])('$count pictures lie side by side, and a view at $zoom shows them all', ({ count, zoom }) => {
  const boxes = boxesOf(count, { x: 700, y: 450 });
  // A box is compared just with those before it, so each pair is tested once and no box meets
  // itself.
  const meeting = boxes.filter((box, i) =>
    boxes.slice(0, i).some((other) => boxesMeet(box, other)),
  );
  expect(meeting).toEqual([]);
  const width =
    Math.max(...boxes.map(({ right }) => right)) - Math.min(...boxes.map(({ left }) => left));
  const height =
    Math.max(...boxes.map(({ bottom }) => bottom)) - Math.min(...boxes.map(({ top }) => top));
  // The smaller ratio is the largest zoom at which both width and height fit into the 1400 by 900
  // view.
  expect(Math.min(1400 / width, 900 / height)).toBeGreaterThanOrEqual(zoom);
  // No row ends out of sight, however many there are.
  expect(width).toBeLessThan(2 * 1400);
});

test('a picture that is dropped at the edge stands in sight', () => {
  expect(boxesOf(1, { x: 1390, y: 5 })).toMatchObject([{ top: 0, right: 1400 }]);
});
