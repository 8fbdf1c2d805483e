import type { Page } from 'playwright-core';
import { beforeAll, describe, expect, test } from 'vitest';
import type { WorkflowNode } from '../shared/workflow-node.ts';
import { canvases } from './fixtures/canvases.ts';
import { openCanvas } from './kit/open-canvas.ts';
import { openProject } from './kit/open-project.ts';
import { chooseSeeds, createRandom } from './kit/random.ts';
import { runApplication } from './kit/run-application.ts';
import { fillPanels } from './random-hands/fill-panels.ts';
import { playRound } from './random-hands/round.ts';

const seeds = chooseSeeds('MORLAVEX_RANDOM_HANDS', 3);
const TIMEOUT = Math.max(180_000, seeds.length * 60_000);

/** The sizes of the windows in which most people work. */
const WINDOWS = [
  { width: 1280, height: 800 },
  { width: 1366, height: 768 },
  { width: 1440, height: 900 },
  { width: 1920, height: 1080 },
];

/** A canvas with cards in every state, and from where a window shows it. */
function chooseScene(seed: number) {
  const random = createRandom(seed);
  const { empty: _, pictures: __, ...scenes } = canvases;
  const name = random.pick(Object.keys(scenes) as (keyof typeof scenes)[]);
  const zoom = random.pick([0.4, 1, 2]);
  const size = random.pick(WINDOWS);
  const card = random.pick<WorkflowNode>(canvases[name]());
  // Some card is near the window's middle.
  const x = Math.round(size.width * random.between(0.2, 0.6) - card.x * zoom);
  const y = Math.round(size.height * random.between(0.2, 0.6) - card.y * zoom);
  const title = `Seed ${seed}: ${name} at ${zoom * 100} %, ${size.width} × ${size.height}`;
  return { name, size, x, y, zoom, title };
}

/** Lets the hand work once for each seed, and tells the stories that went wrong. */
async function play(openScene: (scene: ReturnType<typeof chooseScene>) => Promise<Page>) {
  const stories: string[] = [];
  for (const seed of seeds) {
    const scene = chooseScene(seed);
    const page = await openScene(scene);
    await page.setViewportSize(scene.size);
    // Most people see cards and views move, and clips play under the pointer.
    await page.emulateMedia({ reducedMotion: 'no-preference' });
    const { story, faults } = await playRound(page, seed);
    if (faults.length > 0) stories.push([scene.title, ...story].join('\n'));
  }
  expect(stories.length, stories.join('\n\n')).toBe(0);
}

const { page, open } = await openCanvas('canvas=empty');

describe('on the canvas alone', () => {
  test(
    'whatever a hand does, it does that and nothing else',
    () =>
      play(async ({ name, x, y, zoom }) => {
        await open(`canvas=${name}&view=${x},${y},${zoom}`);
        return page;
      }),
    TIMEOUT,
  );
});

describe('in the whole window', () => {
  const running = runApplication({ isShared: true, isSignedIn: true });
  beforeAll(() => fillPanels(running.profile.libraryDir));

  test(
    'the same holds beside open panels, wherever the cursor was',
    () =>
      play(async ({ name, title, size: _, ...viewport }) => {
        const { window } = running.application;
        await openProject(window, running.profile, { title, nodes: canvases[name](), viewport });
        return window;
      }),
    TIMEOUT,
  );
});
