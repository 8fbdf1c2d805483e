import { setTimeout as pause } from 'node:timers/promises';
import { chromium } from 'playwright-core';
import { expect } from 'vitest';
import { hashText } from '../../shared/hash-text.ts';
import { findSpot, lookAfterPress, rememberMeant, rememberPress } from './hands-page-side.js';
import { createRandom } from './random.ts';

/** How long a person keeps a button pressed, and how long they pause within a double click. */
const PRESS_MS = 80;
const PAUSE_MS = 60;
/** Two presses on one spot are a double click unless there is so much time between them. */
const APART_MS = 350;
const SAME_SPOT = 30;
/** A page that doesn't answer for so long can't be looked at. */
const LOOK_MS = 2000;
const FAULT = 'After this press on the canvas,';

interface Point {
  x: number;
  y: number;
}
type Box = Point & { width: number; height: number };

// The parts of the browser driver that are used here. Its own types don't tell them.
interface Progress {
  setAllowConcurrentOrNestedRaces(isAllowed: boolean): void;
}
type Button = 'left' | 'middle' | 'right' | 'none';
type Pointer<Last> = (
  progress: Progress,
  x: number,
  y: number,
  button: Button,
  buttons: Set<Button>,
  modifiers: Set<string>,
  last: Last,
) => Promise<void>;
interface RawMouse {
  move: Pointer<boolean>;
  down: Pointer<number>;
  up: Pointer<number>;
  /** The driver calls this for each click, if it is there. */
  click?(
    progress: Progress,
    x: number,
    y: number,
    how: { fromX: number; fromY: number; delay: number; button: Button; clickCount: number },
    buttons: Set<Button>,
    modifiers: Set<string>,
  ): Promise<void>;
}
type PressStart = readonly [Progress, number, number, ...unknown[]];
type Press = Parameters<NonNullable<RawMouse['click']>>;
type Look<Given> = (given: Given) => unknown;
interface DrivenPage {
  mouse: { _raw: RawMouse };
  mainFrame(): {
    utilityContext(): Promise<{
      evaluate<Given>(look: Look<Given>, given: Given): Promise<unknown>;
    }>;
  };
}
interface DrivenElement {
  evaluateInUtility?<Given>(
    find: (given: [unknown, unknown, Given]) => unknown,
    given: Given,
  ): Promise<unknown>;
}
interface Listener {
  onPageOpen(page: DrivenPage): void;
  onBeforeInputAction(
    progress: Progress,
    element: DrivenElement,
    point?: Point,
    box?: Box,
  ): Promise<void>;
}
interface Driver {
  instrumentation: { addListener(listener: Listener, context: null): void };
}

const driverOf = (chromium as unknown as { _connection: { toImpl(object: unknown): Driver } })
  ._connection;

/** Gives a person's hand to the pointer of every page that the tests of this process open. */
driverOf.toImpl(chromium).instrumentation.addListener(
  {
    onPageOpen(page) {
      const { _raw: raw } = page.mouse;
      const hand = { move: raw.move.bind(raw), down: raw.down.bind(raw), up: raw.up.bind(raw) };
      raw.click = (...press) => pressAndLook(page, hand, press);
      // The driver and the tests use these for all that is dragged.
      raw.down = async (...press) => {
        await lookBefore(page, press);
        await hand.down(...press);
      };
      raw.up = async (...release) => {
        await hand.up(...release);
        await lookAfter(page, release, release[3]);
      };
    },
    async onBeforeInputAction(_progress, element, point, box) {
      if (!point || !box || !element.evaluateInUtility) return;
      await element.evaluateInUtility(rememberMeant, undefined);
      // A test that names a spot means it.
      const isMiddle =
        Math.abs(point.x - box.x - box.width / 2) <= 1 &&
        Math.abs(point.y - box.y - box.height / 2) <= 1;
      const spot = isMiddle && (await element.evaluateInUtility(findSpot, chooseSpots(box)));
      if (typeof spot === 'object') Object.assign(point, spot);
    },
  },
  null,
);

/** Some spots in a box, which are the same in each run of the test. */
function chooseSpots({ x, y, width, height }: Box): Point[] {
  const { currentTestName = '' } = expect.getState();
  const random = createRandom(hashText(`${currentTestName} ${width} ${height}`));
  return Array.from({ length: 6 }, () => ({
    x: Math.round(x + width * random.between(0.15, 0.85)),
    y: Math.round(y + height * random.between(0.15, 0.85)),
  }));
}

const lastPresses = new WeakMap<DrivenPage, Point & { endedAt: number }>();

async function pressAndLook(page: DrivenPage, hand: RawMouse, press: Press) {
  const [, x, y] = press;
  const last = lastPresses.get(page);
  const isSameSpot = last && Math.hypot(last.x - x, last.y - y) < SAME_SPOT;
  if (isSameSpot) await pause(Math.max(0, last.endedAt + APART_MS - Date.now()));
  await lookBefore(page, press);
  await pressAsPerson(hand, ...press);
  lastPresses.set(page, { x, y, endedAt: Date.now() });
  await lookAfter(page, press, press[3].button);
}

const lookBefore = (page: DrivenPage, [, x, y]: PressStart) => look(page, rememberPress, { x, y });
const lookAfter = (page: DrivenPage, [, x, y]: PressStart, button: Button) =>
  look(page, lookAfterPress, { fault: FAULT, x, y, button });

/** Undefined if the press has closed the page, or opened a question of the browser. */
const look = <Given>(page: DrivenPage, see: Look<Given>, given: Given) =>
  Promise.race([
    page
      .mainFrame()
      .utilityContext()
      .then((context) => context.evaluate(see, given))
      .catch((error) => {
        // The driver would press again after any error but those of the page.
        if (String(error).includes(FAULT)) throw error;
      }),
    pause(LOOK_MS, undefined, { ref: false }),
  ]);

/** The pointer comes from where it was, presses for a moment, and isn't quite steady. */
async function pressAsPerson(raw: RawMouse, ...[progress, x, y, how, buttons, modifiers]: Press) {
  const { fromX, fromY, delay, button, clickCount } = how;
  // A menu opens where the right button goes down, everything else happens where the left one comes up.
  const start = button === 'right' ? x : x - 1;
  const pressed = new Set([...buttons, button]);
  for (const way of [0.6, 0.95, 1]) {
    const [wayX, wayY] = [fromX + (start - fromX) * way, fromY + (y - fromY) * way];
    await raw.move(progress, wayX, wayY, 'none', buttons, modifiers, true);
  }
  // Nobody waits for the page within a press, so that a double click is one on a busy machine, too.
  progress.setAllowConcurrentOrNestedRaces(true);
  const answers: Promise<void>[] = [];
  for (let count = 1; count <= clickCount; count += 1) {
    if (count > 1) await pause(delay || PAUSE_MS);
    answers.push(raw.down(progress, start, y, button, pressed, modifiers, count));
    await pause(delay || PRESS_MS);
    answers.push(
      raw.move(progress, x, y, button, pressed, modifiers, true),
      raw.up(progress, x, y, button, buttons, modifiers, count),
    );
  }
  await Promise.all(answers);
  progress.setAllowConcurrentOrNestedRaces(false);
}
