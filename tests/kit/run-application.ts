import type { Locator } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach } from 'vitest';
import {
  type Application,
  createProfile,
  type Profile,
  signUp,
  startApplication,
  waitForCanvas,
} from './application.ts';
import { type ProviderSandbox, startProviderSandbox } from './provider-sandbox.ts';

interface Options {
  /** All tests of the file use the same application. Otherwise each test starts its own. */
  isShared?: boolean;
  isSignedIn?: boolean;
  /** The account is new and gets the lessons for newcomers. */
  isNewcomer?: boolean;
  /** Starts the stand-ins of all media services, without keys for them. */
  hasProviders?: boolean;
  /** Called with the profile before the application starts. */
  prepare?(profile: Profile): void;
}

interface Running {
  profile: Profile;
  application: Application;
  providers: ProviderSandbox;
  find(testId: string): Locator;
}

/** Runs the application for the tests of a file. A test that closes it must assign a new one. */
export function runApplication(options: Options = {}) {
  const { isShared, isSignedIn, isNewcomer, hasProviders, prepare } = options;
  const running = {
    find: (testId: string) => running.application.window.getByTestId(testId),
  } as Running;
  const [begin, end] = isShared ? [beforeAll, afterAll] : [beforeEach, afterEach];
  begin(async () => {
    // The lessons start with the sign-up, so newcomers can't use a prepared account.
    const isKnown = isSignedIn && !isNewcomer;
    const profile = await createProfile({ isNewcomer, isSignedIn: isKnown });
    running.profile = profile;
    if (hasProviders) {
      running.providers = await startProviderSandbox();
      Object.assign(profile.env, running.providers.settings);
      for (const name of ['OPENAI', 'FAL', 'XAI', 'GEMINI']) delete profile.env[`${name}_API_KEY`];
    }
    prepare?.(profile);
    running.application = await startApplication(profile);
    const { window, log } = running.application;
    if (isKnown) await waitForCanvas(window, log);
    else if (isSignedIn) await signUp(window);
  });
  end(async () => {
    await running.application?.stop('SIGKILL');
    await running.profile?.remove();
    await running.providers?.close();
  });
  return running;
}
