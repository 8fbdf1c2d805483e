import { setTimeout as pause } from 'node:timers/promises';
import type { Locator, Page } from 'playwright-core';

type Point = { x: number; y: number };

/** A spot of an element, by default its middle. */
export async function spotOf(element: Locator, x = 0.5, y = 0.5): Promise<Point> {
  const box = await element.boundingBox();
  if (!box) throw new Error(`${element} can't be seen`);
  return { x: box.x + x * box.width, y: box.y + y * box.height };
}

/** Presses, goes there and lets go, as fast or as slowly as the hand happens to be. */
export async function drag({ mouse }: Page, from: Point, dx: number, dy: number, heldFor = 0) {
  await mouse.move(from.x, from.y);
  await mouse.down();
  await mouse.move(from.x + dx, from.y + dy, { steps: 5 });
  await pause(heldFor);
  await mouse.up();
}
