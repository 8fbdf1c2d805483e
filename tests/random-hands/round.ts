import type { Page } from 'playwright-core';
import { messageOf } from '../../shared/failure.ts';
import { createRandom } from '../kit/random.ts';
import { deeds } from './deeds.ts';
import { compare } from './expected.ts';
import { type Seen, see } from './seen.ts';

/** Longer than a double click, so that two deeds at the same spot aren't taken for one. */
const BREATH_MS = 350;

/** Lets a hand work at random on the canvas that the page shows. Returns the story, and what went wrong. */
export async function playRound(page: Page, seed: number, length = 10) {
  const random = createRandom(seed);
  const story: string[] = [];
  const faults: string[] = [];
  const names = Object.keys(deeds);
  const errors: string[] = [];
  const onError = ({ message }: Error) => errors.push(`an error of the page: ${message}`);
  page.on('pageerror', onError);
  for (let tries = 0; story.length < length && tries < length * 3; tries += 1) {
    const before = await see(page);
    const deed = await deeds[random.pick(names)]?.({ page, random, before });
    if (!deed) continue;
    let wrong: string[];
    let after: Seen | undefined;
    try {
      await deed.act();
      after = await see(page);
      const { expected } = deed;
      wrong = compare(
        before,
        after,
        typeof expected === 'function' ? await expected(after) : expected,
      );
    } catch (error) {
      wrong = [messageOf(error).split('\nCall log')[0] as string];
    }
    wrong.push(...errors.splice(0));
    story.push(`${story.length + 1}. ${deed.told}${wrong.map((fault) => ` ✗ ${fault}`).join('')}`);
    faults.push(...wrong.map((fault) => `${deed.told}: ${fault}`));
    if ((after ?? (await see(page))).isCovered) await page.keyboard.press('Escape');
    await page.waitForTimeout(BREATH_MS);
  }
  page.off('pageerror', onError);
  return { story, faults };
}
