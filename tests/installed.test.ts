/*
 * Installs the application into a profile of its own and uses the installed copy from its first
 * start to its replacement by a newer version. `beforeAll` sets up the feed, the profile and the
 * installation, which the tests share. Their order counts: the first leaves the application
 * running, and the last stops it and packs the same folder into the image that gets updated.
 */
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import {
  type Application,
  createProfile,
  openWindowOf,
  type Profile,
  portFileOf,
  signInLink,
  signUp,
  startApplication,
  startShell,
  waitForBrowsersToEnd,
} from './kit/application.ts';
import { askShell, invokeShell } from './kit/ask-shell.ts';
import { imageOf, installApplication, makeNewerVersion } from './kit/install-application.ts';
import { startUpdateFeed } from './kit/update-feed.ts';

/** These tests replace Electron's program, which only works on Linux. */
const onLinux = test.runIf(process.platform === 'linux');

/**
 * One text stands in for several secrets, so a single search of the installed folder finds a leak
 * of whichever it was.
 */
const SECRET = 'a-secret-of-the-build';

let profile: Profile;
/**
 * Replaced at each start, so `afterAll` ends the latest one. The updated version of the last test
 * isn't kept here and has its own clean-up.
 */
let application: Application;
let folder: string;
let feed: Awaited<ReturnType<typeof startUpdateFeed>>;

beforeAll(async () => {
  // The feed comes first because its address is a setting of the installation.
  feed = await startUpdateFeed();
  profile = await createProfile();
  folder = await installApplication(profile, {
    OPENAI_API_KEY: SECRET,
    APP_DEVELOPMENT_PASSWORD: SECRET,
    CSC_KEY_PASSWORD: SECRET,
    APP_UPDATE_BASE_URL: feed.url,
  });
});
afterAll(async () => {
  // The optional calls let the clean-up run when the set-up stopped halfway. The application ends
  // before the profile that it uses is removed.
  await application?.stop('SIGKILL');
  await profile?.remove();
  feed?.close();
});

onLinux('an icon opens it, a picture is there again, and a sign-in link arrives', async () => {
  application = await startApplication(profile);
  await signUp(application.window);
  await application.window
    .getByTestId('canvas-background')
    .dblclick({ position: { x: 400, y: 300 } });
  await application.window.getByTestId('context-menu-item-image').click();
  await application.window.getByTestId('node-prompt-input').fill('A fox in the snow');
  await application.window.getByTestId('node-generate-button').click();
  await application.window.getByRole('img', { name: 'Generated' }).waitFor();
  // The application has found FFmpeg without the PATH of a terminal. Otherwise the error would say that
  // it is missing.
  const frame = { videoUrl: '/library/videos/none.mp4', timeSeconds: 0 };
  expect(await invokeShell(application.window, 'freeze-frame', frame)).toMatchObject({
    ok: false,
    message: expect.stringContaining('not found'),
  });
  await application.stop();

  // Nothing is generated in this second run, so the picture must come from what the first one
  // stored.
  application = await startApplication(profile);
  await application.window.getByRole('img', { name: 'Generated' }).waitFor();
  const { link } = await signInLink(profile, 'grace@example.com', 'morlavex');
  // Starts the program a second time with the link, while the first is running. The question has
  // to appear in the window that is already open.
  startShell(profile, link);
  await application.window.getByText('Sign in as grace@example.com?').waitFor();
});

onLinux('it brings the public settings along, and no secret of the build', () => {
  // Lists the files that contain the text, through all folders. `-F` takes it literally, so the
  // dots of an address match nothing but dots.
  const search = (text: string) =>
    spawnSync('grep', ['-rlF', text, folder], { encoding: 'utf8' }).stdout;
  expect(search(profile.cloud.url)).toContain('.env.production');
  expect(search(SECRET)).toBe('');
});

onLinux(
  'a newer version takes its place, and brings back the canvas with its last words',
  async () => {
    await application.stop();
    const image = join(profile.folder, 'Morlavex.AppImage');
    writeFileSync(image, imageOf(folder), { mode: 0o755 });
    // Later starts of this profile run the image instead of the installed folder.
    profile.command = [image];
    feed.offer('9.8.7', imageOf(makeNewerVersion(folder, '9.8.7', 'https://newer.example')));
    application = await startApplication(profile);
    const { window, process: older } = application;
    const notice = window.getByTestId('restart-notice').getByText('Morlavex v9.8.7 is ready');
    await notice.waitFor();

    // What was downloaded can be installed after a failed check, and after a failed installation.
    feed.withdraw();
    expect(await askShell(window, 'check-for-updates')).toMatchObject({ status: 'error' });
    // Without the image in its place, the installation has nothing to replace and fails.
    renameSync(image, `${image}.away`);
    await window.getByTestId('restart-now').click();
    await window.getByTestId('alert').getByText("The update couldn't be installed.").waitFor();
    await window.getByTestId('loading-screen').waitFor({ state: 'detached' });
    renameSync(`${image}.away`, image);
    // The feed is still withdrawn, so the notice can come back only through the version downloaded
    // before.
    await askShell(window, 'check-for-updates');
    await notice.waitFor();

    await window.getByTestId('canvas-node-card').click();
    await window.getByTestId('node-prompt-input').fill('A fox at night');
    // With the older port file gone, one that appears later was written by the newer version.
    rmSync(portFileOf(profile));
    await window.getByTestId('restart-now').click();
    await once(older, 'exit');

    const newer = await openWindowOf(profile);
    // Registered before the checks below, so it also runs when one of them fails. The older
    // version started this process, so it is found by its written process id. Waiting for the
    // browsers keeps them from using the profile while it is removed.
    onTestFinished(async () => {
      process.kill(Number(readFileSync(join(profile.folder, 'newest.pid'), 'utf8')), 'SIGKILL');
      await waitForBrowsersToEnd(profile);
    });
    await newer.window.getByTestId('canvas-node-card').click();
    const words = newer.window.getByTestId('node-prompt-input');
    await expect.poll(() => words.inputValue()).toBe('A fox at night');
    expect(await askShell(newer.window, 'updater-state')).toMatchObject({
      currentVersion: '9.8.7',
    });
    const settings = await newer.window.evaluate('morlavex.settings');
    // The older version was built without this address, so the settings come from the newer one's
    // own files.
    expect(settings).toMatchObject({ websiteBaseUrl: 'https://newer.example' });

    // A closed feed refuses connections, unlike a withdrawn offer, and must lead to the advice
    // about the connection.
    feed.close();
    await newer.window.getByTestId('account-button').click();
    await newer.window.getByTestId('account-tab-updates').click();
    await newer.window.getByTestId('check-for-updates').click();
    await newer.window.getByText("Updates can't be reached. Check your connection").waitFor();
  },
);
