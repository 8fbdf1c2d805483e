/*
 * Checks what is left on the disk when the application is told to close while a picture is still
 * being saved over an earlier one. A local service holds the picture back: `asked` tells the test
 * that the request has come, and `arrival` lets the answer go. `closeWhileSaving` leads up to the
 * question and presses one of its buttons, and each test then decides whether the picture arrives.
 */
import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { startLocalService } from '../shared/testing/local-service.ts';
import { invokeShell } from './kit/ask-shell.ts';
import { runApplication } from './kit/run-application.ts';

/** The picture that is saved comes from here, and arrives only when the test lets it. */
let source: Awaited<ReturnType<typeof startLocalService>>;
let asked: PromiseWithResolvers<void>;
let arrival: PromiseWithResolvers<void>;

beforeAll(async () => {
  source = await startLocalService(async () => {
    asked.resolve();
    await arrival.promise;
    return { body: 'the new picture' };
  });
});
afterAll(() => source[Symbol.asyncDispose]());
// A promise settles only once, so with the pair of the first test the picture of the second would
// arrive at once.
beforeEach(() => {
  asked = Promise.withResolvers();
  arrival = Promise.withResolvers();
});

const running = runApplication({
  isSignedIn: true,
  // Reads the address of the service, which therefore has to be running before this is called.
  prepare({ env, folder }) {
    env.MORLAVEX_SANDBOX_URL = source.url;
    env.MORLAVEX_SANDBOX_DIALOGS = join(folder, 'dialogs');
  },
});

/** Saves a picture over an earlier one, and closes the application while it is still coming. */
async function closeWhileSaving(button: string) {
  const { profile, application } = running;
  const folder = join(profile.folder, 'exports');
  const filePath = join(folder, 'fox.png');
  mkdirSync(folder);
  writeFileSync(filePath, 'the earlier picture');
  writeFileSync(join(profile.folder, 'dialogs'), JSON.stringify({ filePath }));
  const { window, process } = application;
  const sourceUrl = `${source.url}/fox.png`;
  // Not awaited, because the picture comes only later or not at all. A failure during closing must
  // not count as an unhandled one.
  invokeShell(window, 'save-media-to-device', { sourceUrl }).catch(() => {});
  await asked.promise;

  // Waiting starts before the signal, or the dialog could open unnoticed.
  const question = window.context().waitForEvent('page');
  process.kill('SIGTERM');
  const dialog = await question;
  await dialog.getByText('Files are still on their way').waitFor();
  const ended = once(process, 'exit');
  await dialog.getByRole('button', { name: button }).click();
  // `ended` is wrapped in an object, since an async function that returned the promise itself
  // would wait for the exit, which in the first test needs `arrival` first.
  return {
    ended,
    // Reads the whole folder when called, so a partial file beside the picture would show up too.
    saved: () =>
      readdirSync(folder).map((name) => [name, readFileSync(join(folder, name), 'utf8')]),
  };
}

test('who closes while a file is being saved can wait until it is complete', async () => {
  const { ended, saved } = await closeWhileSaving('Save first, then close');
  const notice = running.application.window.getByTestId('closing-notice');
  await notice.getByText('Closes when your files are saved').waitFor();
  arrival.resolve();
  await ended;
  expect(saved()).toEqual([['fox.png', 'the new picture']]);
});

test('who closes at once keeps the earlier file, and finds no half one beside it', async () => {
  const { ended, saved } = await closeWhileSaving('Close now');
  // Nobody resolves `arrival` here, so the exit can't have waited for the picture.
  await ended;
  expect(saved()).toEqual([['fox.png', 'the earlier picture']]);
});
