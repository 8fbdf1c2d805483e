/*
 * Plays one round for each seed, all in the same window on a canvas that starts empty, and gathers
 * the stories of rounds with findings. One failure reports how many went wrong and tells the first
 * few.
 */
import { expect, test, vi } from 'vitest';
import { preparePage } from './changed-minds/page-side.js';
import { playRound } from './changed-minds/round.ts';
import { openWindow } from './changed-minds/window.ts';
import { openCanvas } from './kit/open-canvas.ts';
import { chooseSeedsAndNew } from './kit/random.ts';

const seeds = chooseSeedsAndNew('MORLAVEX_CHANGED_MINDS', 5);
/**
 * Limits only the stories in the failure message; all failed rounds are counted.
 */
const MOST_TOLD = 5;
/**
 * Two seeds still get 180,000, while five get 300,000.
 */
const TIMEOUT = Math.max(180_000, seeds.length * 60_000);

for (const level of ['log', 'debug', 'warn', 'error'] as const) {
  vi.spyOn(console, level).mockReturnValue();
}
const { page } = await openCanvas('canvas=empty', {
  initScript: `(${preparePage})()`,
  viewport: { width: 900, height: 650 },
});
const window = await openWindow(page);

test(
  'however often somebody changes their mind, what goes out is what the window shows',
  async () => {
    const stories: string[] = [];
    for (const seed of seeds) {
      const { findings, story } = await playRound(seed, window);
      if (findings.length > 0) stories.push(story.join('\n'));
    }
    const told = stories.slice(0, MOST_TOLD).join('\n\n');
    expect(stories.length, `${stories.length} of ${seeds.length} rounds went wrong:\n${told}`).toBe(
      0,
    );
  },
  TIMEOUT,
);
