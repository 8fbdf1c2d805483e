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

test.each([2, 3, 4, 30])('%i pictures lie side by side, none upon another', (count) => {
  const boxes = boxesOf(count, { x: 700, y: 450 });
  const meeting = boxes.filter((box, i) =>
    boxes.slice(0, i).some((other) => boxesMeet(box, other)),
  );
  expect(meeting).toEqual([]);
  const left = Math.min(...boxes.map((box) => box.left));
  const right = Math.max(...boxes.map((box) => box.right));
  expect(right - left).toBeLessThan(count === 30 ? 2400 : 1400);
});

test('a picture that is dropped at the edge stands in sight, and so does its name', () => {
  expect(boxesOf(1, { x: 1390, y: 5 })).toMatchObject([{ top: 32, right: 1388 }]);
});
