/*
 * Wraps the updater library in a single state object that listeners can follow. The first check
 * configures the library, after which the library's events, not the return values of its calls,
 * move the state from checking to downloaded. Configuration happens once per manager, and checks
 * that overlap share one request. An installation needs a configured library and a downloaded
 * version in the state, whatever the status says.
 */
import { accessSync, constants } from 'node:fs';
import { dirname } from 'node:path';
import { messageOf } from '../shared/failure.ts';
import { isConnectionLost } from '../shared/failure-text.ts';
import { listOf, textOf } from '../shared/fields.ts';
import { createInitialUpdateState, type UpdateState } from '../shared/update-state.ts';
import { findUpdateFeed } from './update-feed.ts';

/** The part of the `electron-updater` library that is used here. */
export interface Updater {
  autoDownload: boolean;
  autoInstallOnAppQuit: boolean;
  setFeedURL(feed: { provider: 'generic'; url: string; useMultipleRangeRequest: false }): void;
  // biome-ignore lint/suspicious/noExplicitAny: each event has its own detail
  on(event: string, listener: (detail: any) => void): unknown;
  checkForUpdates(): Promise<unknown>;
  quitAndInstall(): void;
}

/**
 * Every option has a default or may be missing. The functions stand for effects on the system, so
 * that they can be replaced.
 */
interface Options {
  loadUpdater?(): Promise<Updater>;
  currentVersion?: string;
  isPackaged?: boolean;
  resourcesPath?: string;
  feedUrl?: string;
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  /** Lets the update framework of macOS write into the application's own folder. */
  allowDirectWrites?(): void;
  isWritable?(folder: string): boolean;
  websiteUrl?: string;
}

/**
 * The detail that the library sends with its events about a version. Either field may be absent.
 */
interface Found {
  version?: string;
  releaseNotes?: unknown;
}

const ONLY_PACKAGED = 'Auto-update is disabled in development builds';
const READY = 'Update ready to install';
const UNREACHABLE = "Updates can't be reached. Check your connection and try again.";

/** Checks for updates, downloads and installs them, and tells its listeners about each step. */
export function createUpdateManager({
  loadUpdater = loadLibrary,
  currentVersion,
  isPackaged = false,
  resourcesPath,
  feedUrl,
  env = process.env,
  platform = process.platform,
  allowDirectWrites = () => {},
  isWritable = canWrite,
  websiteUrl = 'the Morlavex website',
}: Options = {}) {
  // Replaced as a whole by `change`, never altered in place. `enabled` starts true only in a
  // packaged application, and `giveUp` turns it off for good.
  let state: UpdateState = {
    ...createInitialUpdateState(currentVersion),
    enabled: isPackaged,
    status: isPackaged ? 'idle' : 'disabled',
    message: isPackaged ? null : ONLY_PACKAGED,
  };
  const listeners = new Set<(state: UpdateState) => void>();
  // Set only when the whole configuration has succeeded, so a value here means that the feed is
  // set and the events are followed.
  let updater: Updater | undefined;
  // Kept after it has settled, so a refused configuration is not tried again by this manager.
  let configured: Promise<void> | undefined;
  // The check under way, or undefined between checks.
  let check: Promise<UpdateState> | undefined;
  const now = () => new Date().toISOString();
  // Hands out a copy, so that a caller can't change the manager's state by writing to the result.
  const getState = () => ({ ...state });

  function change(changes: Partial<UpdateState>) {
    // The new state is in place before anyone is told, so a listener that calls `getState` sees
    // the change it is told about.
    state = { ...state, ...changes };
    for (const listener of listeners) tell(listener);
  }

  // An error in one listener is logged and goes no further. Otherwise it would keep later
  // listeners from hearing of the change and break into the library's event.
  function tell(listener: (state: UpdateState) => void) {
    try {
      listener(getState());
    } catch (error) {
      console.error('[Updater] listener failed', error);
    }
  }

  // Ends updating for this manager: with `enabled` false, later checks return the state without
  // asking the library.
  function giveUp(message: string) {
    console.warn(`[Updater] ${message}`);
    change({ enabled: false, status: 'error', message, checkedAt: now() });
  }

  async function prepare() {
    if (platform === 'darwin') {
      allowDirectWrites();
      // Two levels above the resources lies the application bundle:
      // "/a/Some.app/Contents/Resources" leads to "/a/Some.app". An update replaces the bundle, so
      // it must be writable.
      if (!resourcesPath || !isWritable(dirname(dirname(resourcesPath)))) {
        return giveUp(
          `Morlavex cannot update this installation safely because the app is not writable. Repair the app ownership or install the latest DMG from ${websiteUrl}.`,
        );
      }
    }
    const { address, refusal } = findUpdateFeed({ feedUrl, env, resourcesPath });
    // The feed search gives either an address or a refusal, so the refusal is present here.
    if (!address) return giveUp(refusal!);
    try {
      const library = await loadUpdater();
      // Many servers answer a request for several ranges with the whole file.
      library.setFeedURL({ provider: 'generic', url: address, useMultipleRangeRequest: false });
      library.autoDownload = true;
      // Elsewhere each closing would start an installer, or ask for an administrator's password.
      library.autoInstallOnAppQuit = platform === 'darwin';
      // Must come before the first check. An event emitter throws on "error" when nobody listens,
      // and earlier events would be lost.
      follow(library);
      updater = library;
    } catch (error) {
      giveUp(describe(error));
    }
  }

  function follow(library: Updater) {
    // The changes are worked out when the event arrives, so they can build on the state of that
    // moment, such as a version announced earlier.
    const on = <Detail>(event: string, toChanges: (detail: Detail) => Partial<UpdateState>) =>
      library.on(event, (detail: Detail) => change(toChanges(detail)));
    on('checking-for-update', () => ({
      status: 'checking',
      message: 'Checking for updates…',
      progress: 0,
      checkedAt: now(),
    }));
    on<Found>('update-available', ({ version = null, releaseNotes }) => ({
      status: 'available',
      message: 'Update available. Downloading…',
      availableVersion: version,
      // The download of a newer version takes the place of the earlier one.
      downloadedVersion: version === state.downloadedVersion ? version : null,
      releaseNotes: notesOf(releaseNotes),
    }));
    // The version is usually known from "update-available" and is kept when this event doesn't
    // name one. A percentage that is not a number counts as 0.
    on<{ version?: string; percent?: unknown }>('download-progress', ({ version, percent }) => ({
      status: 'downloading',
      message: 'Downloading update…',
      availableVersion: version ?? state.availableVersion,
      progress: typeof percent === 'number' ? percent : 0,
    }));
    // Version and notes fall back to those of "update-available". Setting `downloadedVersion` is
    // what allows `installUpdate` to go ahead.
    on<Found>('update-downloaded', ({ version, releaseNotes }) => ({
      status: 'downloaded',
      message: READY,
      progress: 100,
      downloadedVersion: version ?? state.availableVersion,
      releaseNotes: notesOf(releaseNotes) ?? state.releaseNotes,
    }));
    on<Found | undefined>('update-not-available', (found) => ({
      status: 'idle',
      availableVersion: null,
      downloadedVersion: null,
      progress: 0,
      releaseNotes: notesOf(found?.releaseNotes),
      checkedAt: now(),
      message: `Already on latest version${state.currentVersion && ` (${state.currentVersion})`}`,
    }));
    // Leaves `downloadedVersion` as it is, so an update that is already downloaded can still be
    // installed after a failure.
    on('error', (error) => ({ status: 'error', message: describe(error) }));
  }

  // Turns an error into the text people read. A lost connection is looked for first, on every
  // platform; the hint about the missing channel is for Windows only.
  function describe(error: unknown) {
    const message = messageOf(error) || 'Update failed';
    // Electron names a lost connection only in the message.
    if (isConnectionLost(error) || message.includes('net::ERR_')) return UNREACHABLE;
    // Matches "404" or "cannot find channel" followed later by "latest.yml", in any case and
    // across line breaks, as in "HTTP 404 for", a new line, "latest.yml".
    const isChannelMissing = /(?:404|cannot find channel).*latest\.yml/is.test(message);
    return platform === 'win32' && isChannelMissing
      ? `Windows updates are not available on this channel yet. Download the latest Windows installer from ${websiteUrl} or try again later.`
      : message;
  }

  async function configure() {
    if (!isPackaged) return;
    // The promise is stored before it is awaited, so calls that arrive meanwhile wait for the same
    // preparation and don't load the library twice.
    configured ??= prepare();
    await configured;
  }

  // Never rejects because of a failed check: the failure goes into the state, and the caller gets
  // that state like any other.
  async function ask(library: Updater) {
    try {
      await library.checkForUpdates();
    } catch (error) {
      console.error('[Updater] checkForUpdates failed', error);
      change({ status: 'error', message: describe(error), checkedAt: now() });
    }
    return getState();
  }

  return {
    configure,
    getState,

    async checkForUpdates(): Promise<UpdateState> {
      if (!isPackaged) change({ status: 'disabled', message: ONLY_PACKAGED });
      await configure();
      if (!updater || !state.enabled) return getState();
      // Cleared when the check settles, whether or not it found anything, so that the next call
      // asks again. Until then each caller gets the same promise.
      check ??= ask(updater).finally(() => {
        check = undefined;
      });
      return check;
    },

    /**
     * Installs the downloaded update, which ends the application. False when none is downloaded. The
     * installation tells `confirmInstall` whether it has begun.
     */
    async installUpdate(confirmInstall: (install: () => boolean) => void = (install) => install()) {
      // Configuration is not started here, so without an earlier `configure` or check the answer
      // is false.
      const library = updater;
      if (!library || !state.downloadedVersion) return false;
      confirmInstall(() => {
        // Clears an "error" left by an earlier attempt. Without this, the comparison after the
        // installation call would report the old failure again.
        change({ status: 'downloaded', message: READY });
        library.quitAndInstall();
        // The library may emit "error" while `quitAndInstall` runs, which sets the status to
        // "error" and makes this false. A failure reported later is not seen here, only in the
        // state.
        return state.status === 'downloaded';
      });
      return true;
    },

    subscribe(listener: (state: UpdateState) => void) {
      listeners.add(listener);
      // The new listener gets the current state at once and needn't wait for the next change.
      tell(listener);
      return () => {
        listeners.delete(listener);
      };
    },
  };
}

/** The release notes as one text. Several versions at once come as a list. */
function notesOf(notes: unknown) {
  // Blank text becomes null, so that "update-downloaded" falls back to the earlier notes.
  if (typeof notes === 'string') return notes.trim() || null;
  // Entries without a usable note are dropped, so they leave no empty paragraphs: "Faster", "" and
  // "Calmer" become two paragraphs.
  const texts = listOf<{ note?: unknown } | null>(notes).map((one) => textOf(one?.note));
  return texts.filter(Boolean).join('\n\n') || null;
}

async function loadLibrary(): Promise<Updater> {
  // Imported only when needed, so runs that never update don't load the library.
  const { default: library } = await import('electron-updater');
  return library.autoUpdater as unknown as Updater;
}

function canWrite(folder: string) {
  // `accessSync` throws when the folder is missing or may not be written to. Both count as not
  // writable.
  try {
    accessSync(folder, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}
