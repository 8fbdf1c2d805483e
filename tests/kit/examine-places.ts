import type { Page } from 'playwright-core';
import { afterEach, expect, test } from 'vitest';
import { findBarriers } from './axe.ts';
import { runApplication } from './run-application.ts';

/** The application, and tests that each look whether anything would stop somebody at one of its places. */
export function examinePlaces({ isSignedIn = true, settings = {} } = {}) {
  const running = runApplication({
    isShared: true,
    isSignedIn,
    hasProviders: true,
    prepare: ({ env }) => {
      Object.assign(env, { MORLAVEX_SANDBOX_MICROPHONE: '1' }, settings);
    },
  });
  const find = (testId: string) => running.application.window.getByTestId(testId).first();
  const press = (testId: string) => find(testId).click();
  const key = (name: string) => running.application.window.keyboard.press(name);

  /** Presses one after the other, and waits for the last to be there. */
  const open =
    (...testIds: string[]) =>
    async () => {
      for (const testId of testIds.slice(0, -1)) await press(testId);
      await find(testIds.at(-1) as string).waitFor();
    };

  // Each place is reached from a window in which nothing is open.
  afterEach(async () => {
    if (await find('api-provider-close').isVisible()) await press('api-provider-close');
    // What is written, the menu around it, and what is selected.
    for (const name of ['Escape', 'Escape', 'Escape']) await key(name);
  });

  function examine(places: Record<string, () => Promise<unknown>>) {
    for (const [place, go] of Object.entries(places)) {
      test(place, async () => {
        const { window } = running.application;
        await go();
        await comeToRest(window);
        expect(await findBarriers(window)).toEqual([]);
      });
    }
  }

  return { running, find, press, key, open, examine };
}

export type Places = ReturnType<typeof examinePlaces>;

/** What still fades in has not its colours yet. Some things move for ever. */
const comeToRest = (window: Page) =>
  window.evaluate(`{
    const passing = document.getAnimations().filter(
      ({ playState, effect }) =>
        playState === 'running' && effect.getComputedTiming().endTime < Infinity,
    );
    Promise.allSettled(passing.map(({ finished }) => finished)).then(() => {});
  }`);
