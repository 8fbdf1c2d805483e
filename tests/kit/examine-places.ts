import type { Page } from 'playwright-core';
import { afterEach, expect, test } from 'vitest';
import { findBarriers } from './axe.ts';
import { runApplication } from './run-application.ts';

/** Runs the application, with a function that tests the accessibility of each of its places. */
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

  /** Returns a function that clicks all elements but the last, and waits for the last. */
  const open =
    (...testIds: string[]) =>
    async () => {
      for (const testId of testIds.slice(0, -1)) await press(testId);
      await find(testIds.at(-1) as string).waitFor();
    };

  // Closes everything, because each test starts from a window without open menus or panels.
  afterEach(async () => {
    if (await find('api-provider-close').isVisible()) await press('api-provider-close');
    // Leaves the text field, closes the menu around it, and clears the selection.
    for (const name of ['Escape', 'Escape', 'Escape']) await key(name);
  });

  function examine(places: Record<string, () => Promise<unknown>>) {
    for (const [place, go] of Object.entries(places)) {
      test(place, async () => {
        const { window } = running.application;
        await go();
        await waitForAnimations(window);
        expect(await findBarriers(window)).toEqual([]);
      });
    }
  }

  return { running, find, press, key, open, examine };
}

export type Places = ReturnType<typeof examinePlaces>;

/** Waits until elements have faded in, because their colours count. Endless animations are ignored. */
const waitForAnimations = (window: Page) =>
  window.evaluate(`{
    const passing = document.getAnimations().filter(
      ({ playState, effect }) =>
        playState === 'running' && effect.getComputedTiming().endTime < Infinity,
    );
    Promise.allSettled(passing.map(({ finished }) => finished)).then(() => {});
  }`);
