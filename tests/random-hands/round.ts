import type { Page } from 'playwright-core';
import { messageOf } from '../../shared/failure.ts';
import { createRandom } from '../kit/random.ts';
import { deeds } from './deeds.ts';
import { compare } from './expected.ts';
import { see } from './seen.ts';

/** Longer than a double click, so that two deeds at the same spot aren't taken for one. */
const BREATH_MS = 350;

/** Lets a hand work at random on the canvas that the page shows. Returns the story, and what went wrong. */
export async function playRound(page: Page, seed: number, length = 15) {
  const random = createRandom(seed);
  const story: string[] = [];
  const faults: string[] = [];
  const names = Object.keys(deeds);
  for (let tries = 0; story.length < length && tries < length * 3; tries += 1) {
    const before = await see(page);
    const deed = await deeds[random.pick(names)]?.({ page, random, before });
    if (!deed) continue;
    let wrong: string[];
    try {
      await deed.act();
      const after = await see(page);
      const { expected } = deed;
      wrong = compare(
        before,
        after,
        typeof expected === 'function' ? await expected(after) : expected,
      );
    } catch (error) {
      wrong = [messageOf(error).split('\nCall log')[0] as string];
    }
    story.push(`${story.length + 1}. ${deed.told}${wrong.map((fault) => ` ✗ ${fault}`).join('')}`);
    faults.push(...wrong.map((fault) => `${deed.told}: ${fault}`));
    if ((await see(page)).isCovered) await page.keyboard.press('Escape');
    await page.waitForTimeout(BREATH_MS);
  }
  return { story, faults };
}
