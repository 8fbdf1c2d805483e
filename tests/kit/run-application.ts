import { afterAll, afterEach, beforeAll, beforeEach } from 'vitest';
import {
  type Application,
  createProfile,
  type Profile,
  signUp,
  startApplication,
} from './application.ts';
import { type ProviderSandbox, startProviderSandbox } from './provider-sandbox.ts';

interface Options {
  /** One for all tests of the file; otherwise each test has its own. */
  isShared?: boolean;
  isSignedIn?: boolean;
  /** The account was made just now, and is led by the hand. */
  isNewcomer?: boolean;
  /** With the stand-ins of all media services, and no key for any of them yet. */
  hasProviders?: boolean;
  /** Sets the profile up before the application starts on it. */
  prepare?(profile: Profile): void;
}

/** The application that a file's tests use. A test that ends it puts the next one in its place. */
export function runApplication(options: Options = {}) {
  const { isShared, isSignedIn, isNewcomer, hasProviders, prepare } = options;
  const running = {} as {
    profile: Profile;
    application: Application;
    providers: ProviderSandbox;
  };
  const [begin, end] = isShared ? [beforeAll, afterAll] : [beforeEach, afterEach];
  begin(async () => {
    // Newcomers are led by the hand from the first moment, so they sign up each time.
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
    const { window } = running.application;
    if (isKnown) await window.getByTestId('canvas').waitFor();
    else if (isSignedIn) await signUp(window);
  }, 120_000);
  end(async () => {
    await running.application?.stop('SIGKILL');
    await running.profile?.remove();
    await running.providers?.close();
  });
  return running;
}
