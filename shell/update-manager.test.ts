/*
 * Drives the update manager with a fake updater library, so that no network or installer is
 * involved. The fake is an event emitter: a test makes it emit what the real library would report,
 * then looks at the manager's state and at the calls that the fake recorded. Each test builds its
 * own manager, since a manager configures itself only once.
 */
import { EventEmitter } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createUpdateManager } from './update-manager.ts';

/**
 * The spaces around the address must be gone by the time it reaches `setFeedURL`.
 */
const feed = { APP_UPDATE_BASE_URL: ' https://releases.example/morlavex ' };
/**
 * Both switches start as the opposite of what the manager sets on Linux, so that a test can tell a
 * set value from an untouched one.
 */
const library = () =>
  Object.assign(new EventEmitter(), {
    autoDownload: false,
    autoInstallOnAppQuit: true,
    setFeedURL: vi.fn(),
    quitAndInstall: vi.fn(),
    checkForUpdates: vi.fn(async () => {}),
  });

beforeEach(() => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
});
afterEach(() => vi.restoreAllMocks());

/**
 * The defaults describe a packaged Linux application with a valid feed. Options given by a test
 * replace them one by one, so `env: {}` removes the feed.
 */
function install(options: Parameters<typeof createUpdateManager>[0] = {}) {
  const updater = library();
  const loadUpdater = vi.fn(async () => updater);
  const manager = createUpdateManager({
    isPackaged: true,
    currentVersion: '1.2.0',
    platform: 'linux',
    env: feed,
    loadUpdater,
    ...options,
  });
  return { updater, loadUpdater, manager };
}

test('a new version is found, downloaded and installed, and every step is told', async () => {
  const { updater, manager } = install();
  const told: string[] = [];
  // This listener throws at once on subscribing and again on each change. The one added after it
  // must still hear everything.
  manager.subscribe(() => {
    throw new Error('gone');
  });
  const unsubscribe = manager.subscribe(({ status }) => told.push(status));
  // Nothing has been configured or downloaded yet, so there is nothing to install.
  expect(await manager.installUpdate()).toBe(false);
  // The events arrive while the check is still running, so the state that the check returns
  // already shows the download at 42.6 percent.
  updater.checkForUpdates.mockImplementation(async () => {
    updater.emit('checking-for-update');
    const notes = [{ note: ' Faster ' }, { note: '' }, { note: 'Calmer' }];
    updater.emit('update-available', { version: '1.3.0', releaseNotes: notes });
    updater.emit('download-progress', { percent: 42.6 });
  });
  // The second call starts while the first is under way and joins it, which is why the library is
  // asked only once.
  const [first, second] = await Promise.all([manager.checkForUpdates(), manager.checkForUpdates()]);
  expect(updater.checkForUpdates).toHaveBeenCalledOnce();
  expect(second).toEqual(first);
  expect(first).toMatchObject({ availableVersion: '1.3.0', progress: 42.6 });
  expect(updater.setFeedURL).toHaveBeenCalledWith({
    provider: 'generic',
    url: 'https://releases.example/morlavex',
    useMultipleRangeRequest: false,
  });
  // The event names no version and no notes, so both must come from the earlier
  // "update-available". The empty note has been dropped from the joined text.
  updater.emit('update-downloaded', {});
  expect(manager.getState()).toMatchObject({
    downloadedVersion: '1.3.0',
    releaseNotes: 'Faster\n\nCalmer',
    progress: 100,
  });
  // From here on the installation's own change to "downloaded" is no longer told, so that status
  // appears once in the list below.
  unsubscribe();
  // The user is asked first whether the application may end.
  expect(await manager.installUpdate(() => {})).toBe(true);
  expect(updater.quitAndInstall).not.toHaveBeenCalled();
  expect(await manager.installUpdate()).toBe(true);
  expect(updater.quitAndInstall).toHaveBeenCalledOnce();
  // The leading "idle" comes from subscribing, which reports the current state straight away.
  expect(told).toEqual(['idle', 'checking', 'available', 'downloading', 'downloaded']);
});

// A failure changes the status and the message but must leave `downloadedVersion` alone, since
// that is what decides whether an installation may begin.
test('a downloaded version can be installed after a failed check, and after a failed installation', async () => {
  const { updater, manager } = install();
  await manager.checkForUpdates();
  updater.emit('update-downloaded', { version: '1.3.0' });
  updater.checkForUpdates.mockRejectedValueOnce(new Error('net::ERR_INTERNET_DISCONNECTED'));
  expect(await manager.checkForUpdates()).toMatchObject({
    status: 'error',
    downloadedVersion: '1.3.0',
  });
  // The library reports the failure through its "error" event during the call, without throwing.
  // It does so once, so the first attempt yields false and the second true.
  updater.quitAndInstall.mockImplementationOnce(() => void updater.emit('error', 'No permission'));
  const attempts: boolean[] = [];
  const confirm = (begin: () => boolean) => void attempts.push(begin());
  expect(await manager.installUpdate(confirm)).toBe(true);
  expect(manager.getState()).toMatchObject({ status: 'error', message: 'No permission' });
  expect(await manager.installUpdate(confirm)).toBe(true);
  expect(attempts).toEqual([false, true]);

  // Version 1.4.0 differs from the downloaded 1.3.0, which therefore no longer counts as ready
  // until the new download is complete.
  updater.emit('update-available', { version: '1.4.0' });
  expect(await manager.installUpdate(confirm)).toBe(false);
});

test.each([
  { platform: 'linux' as const, isInstalled: false },
  { platform: 'win32' as const, isInstalled: false },
  { platform: 'darwin' as const, isInstalled: true },
])('closing installs an update on $platform: $isInstalled', async ({ platform, isInstalled }) => {
  // On macOS the configuration stops early unless a resources folder is given and the
  // application's folder is writable. The other platforms ignore both.
  const options = { platform, resourcesPath: '/a/b/c', isWritable: () => true };
  const { updater, manager } = install(options);
  await manager.configure();
  expect(updater.autoInstallOnAppQuit).toBe(isInstalled);
});

test('an unpackaged run stays as it is', async () => {
  const { loadUpdater, manager } = install({ isPackaged: false });
  expect(await manager.checkForUpdates()).toMatchObject({
    enabled: false,
    status: 'disabled',
    message: 'Auto-update is disabled in development builds',
  });
  // The library is not even loaded in an unpackaged run.
  expect([await manager.installUpdate(), loadUpdater.mock.calls.length]).toEqual([false, 0]);
});

// The first error is recognized by the "net::ERR_" in its message. The second has no such text and
// must be recognized as a lost connection by `isConnectionLost`.
test.each([
  new Error('net::ERR_INTERNET_DISCONNECTED'),
  Object.assign(new Error('getaddrinfo ENOTFOUND updates.example'), { code: 'ENOTFOUND' }),
])('without a connection, people read a sentence and not “%s”', async (error) => {
  const { updater, manager } = install();
  updater.checkForUpdates.mockRejectedValueOnce(error);
  expect((await manager.checkForUpdates()).message).toContain("Updates can't be reached.");
});

test('a failed check is told, and the next one asks again', async () => {
  const { updater, manager } = install({ platform: 'win32' });
  // The line break stands between "404" and "latest.yml", so the pattern has to match across
  // lines. The friendlier message is given on Windows only.
  updater.checkForUpdates.mockRejectedValueOnce(new Error('HTTP 404 for\nlatest.yml'));
  expect(await manager.checkForUpdates()).toMatchObject({
    enabled: true,
    status: 'error',
    message: expect.stringMatching(/not available on this channel yet/),
  });
  // The failed check must not be kept as the shared one, or this second call would never reach the
  // library.
  updater.checkForUpdates.mockImplementation(async () => {
    updater.emit('update-not-available');
  });
  expect(await manager.checkForUpdates()).toMatchObject({
    status: 'idle',
    message: 'Already on latest version (1.2.0)',
  });
});

// An explicit `feedUrl` wins over the environment, so the HTTP case fails although the default
// environment holds a valid address.
test.each([
  [{ env: {} }, 'Auto-update feed URL not configured in app-update.yml'],
  [{ env: {}, feedUrl: 'here' }, 'Invalid auto-update feed URL: here'],
  [{ feedUrl: 'http://a.example' }, 'Auto-update feed URL must use HTTPS: http://a.example'],
  [
    { platform: 'darwin' as const, resourcesPath: '/a/b/c', isWritable: () => false },
    'Morlavex cannot update this installation safely',
  ],
])('%o is never updated', async (options, message) => {
  const { loadUpdater, manager } = install(options);
  const state = await manager.checkForUpdates();
  expect(state).toMatchObject({ enabled: false, status: 'error' });
  expect(state.message).toContain(message);
  // Each refusal is decided before the library is loaded.
  expect(loadUpdater).not.toHaveBeenCalled();
});

test('the packaged settings name the feed, with or without quotes', async () => {
  const resourcesPath = mkdtempSync(join(tmpdir(), 'resources-'));
  writeFileSync(
    join(resourcesPath, 'app-update.yml'),
    'provider: generic\nurl: "https://b.example"\n',
  );
  // The empty environment leaves the file as the only source of an address.
  const { updater, manager } = install({ env: {}, resourcesPath });
  await manager.configure();
  // The file is read during configuration, so the folder can go before the expectation is checked.
  rmSync(resourcesPath, { recursive: true });
  expect(updater.setFeedURL).toHaveBeenCalledWith(
    expect.objectContaining({ url: 'https://b.example' }),
  );
});
