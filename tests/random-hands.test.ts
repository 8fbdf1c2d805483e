import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { canvases } from './fixtures/canvases.ts';
import { openCanvas } from './kit/open-canvas.ts';
import { openProject } from './kit/open-project.ts';
import { chooseSeeds, createRandom } from './kit/random.ts';
import { runApplication } from './kit/run-application.ts';
import { playRound } from './random-hands/round.ts';

const seeds = chooseSeeds('MORLAVEX_RANDOM_HANDS', 3);
const TIMEOUT = Math.max(180_000, seeds.length * 60_000);

/** A canvas with cards in every state, and from where the window shows it. */
function chooseScene(seed: number) {
  const random = createRandom(seed);
  const { empty: _, pictures: __, ...scenes } = canvases;
  const name = random.pick(Object.keys(scenes) as (keyof typeof scenes)[]);
  const zoom = random.pick([0.4, 1, 2]);
  const x = Math.round(random.between(-800, 100) * zoom);
  const y = Math.round(random.between(-500, 100) * zoom);
  return { name, x, y, zoom, title: `Seed ${seed}: ${name} at ${zoom * 100} %` };
}

/** Lets the hand work once for each seed, and tells the stories that went wrong. */
async function play(openScene: (scene: ReturnType<typeof chooseScene>) => Promise<Page>) {
  const stories: string[] = [];
  for (const seed of seeds) {
    const scene = chooseScene(seed);
    const { story, faults } = await playRound(await openScene(scene), seed);
    if (faults.length > 0) stories.push([scene.title, ...story].join('\n'));
  }
  expect(stories.length, stories.join('\n\n')).toBe(0);
}

const { page, open } = await openCanvas('canvas=empty', { viewport: { width: 1440, height: 900 } });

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

  test(
    'the same holds beside open panels, wherever the cursor was',
    () =>
      play(async ({ name, title, ...viewport }) => {
        const { window } = running.application;
        await openProject(window, running.profile, { title, nodes: canvases[name](), viewport });
        return window;
      }),
    TIMEOUT,
  );
});
