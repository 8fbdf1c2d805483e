/*
 * Runs flights on a fake clock and compares the stored viewport with the announced target, both on
 * the way and after the end.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { canvas } from '../../document/store.ts';
import { flightTarget, flyTo } from './fly-to.ts';

const FIRST = { x: -100, y: 0, zoom: 1 };
const SECOND = { x: -900, y: 50, zoom: 0.5 };
const view = () => canvas.getState().viewport;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'performance'] });
  // Frames become timeouts of 16 ms on the same fake clock that flyTo reads, so advancing the
  // timers moves the flight.
  const draw = (step: (now: number) => void) => setTimeout(() => step(performance.now()), 16);
  vi.stubGlobal('requestAnimationFrame', draw);
  vi.stubGlobal('matchMedia', () => ({ matches: false }));
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a second flight takes over from the first, and the view is known before it arrives', () => {
  flyTo(FIRST);
  // The last frame by then is at 96 of 320 ms, so the flight is still under way.
  vi.advanceTimersByTime(100);
  expect(view()).not.toEqual(FIRST);
  expect(flightTarget()).toEqual(FIRST);
  flyTo(SECOND);
  expect(flightTarget()).toEqual(SECOND);
  vi.advanceTimersByTime(1000);
  expect(view()).toEqual(SECOND);
});

test('a hand on the canvas ends the flight', () => {
  flyTo(FIRST);
  vi.advanceTimersByTime(100);
  const byHand = { x: 7, y: 7, zoom: 1 };
  // This stores another viewport object than the flight's own, which makes its next step return
  // early.
  canvas.edit({ kind: 'viewport', viewport: byHand });
  vi.advanceTimersByTime(1000);
  expect(view()).toEqual(byHand);
  expect(flightTarget()).toEqual(byHand);
});
