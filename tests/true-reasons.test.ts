import { execFileSync } from 'node:child_process';
import { chmodSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { createAppLocals } from '../server/app-locals.ts';
import { createAccountBridgeHandlers } from '../server/ipc/account-bridge-handlers.ts';
import { createLibraryAssetIpcHandlers } from '../server/ipc/library-asset-handlers.ts';
import { createLinkImportIpcHandlers } from '../server/ipc/link-import-handlers.ts';
import { createMessageRegistry } from '../server/ipc/message-registry.ts';
import { createNonChatProxyIpcHandlers } from '../server/ipc/non-chat-proxy-handlers.ts';
import { toResult } from '../server/mcp/endpoint/tool-result.ts';
import { mediaFoldersOf } from '../server/services/library/library-dir.ts';
import { createGenerationBench } from '../server/testing/generation-bench.ts';
import { film, PNG, record } from '../server/testing/media-samples.ts';
import { serveSmallWeb } from '../server/testing/small-web.ts';
import { startLocalService } from '../shared/testing/local-service.ts';
import { findExecutionErrors } from '../src/agents/canvas-snapshot.ts';
import { describeFailure } from '../src/generation/node-failure.ts';
import { startBackend } from './kit/backend.ts';
import { mountSmallDisk } from './kit/full-disk.ts';
import { makeNode } from './kit/make-node.ts';
import { shareProviderSandbox } from './kit/provider-sandbox.ts';

/** Replaces the module that finds the tab's id, which needs a browser. */
vi.mock('../src/backend/browser/tab.ts', () => ({
  tab: { id: 'tab' },
  tabIsKnown: Promise.resolve(),
}));

type Ask = (payload: object) => Promise<unknown>;
type Client = (baseUrl: string) => {
  setAgentDataConsent(idToken: string, accepted: boolean, version: string): Promise<unknown>;
};

// These modules need the types of a browser, which aren't available in this folder.
const { callShell } = await vi.importActual<{
  callShell(name: string, payload: object): Promise<unknown>;
}>('../src/backend/shell.ts');
const { importLinkMedia } = await vi.importActual<{ importLinkMedia: Ask }>(
  '../src/backend/links.ts',
);
const { createShellAuthClient, createWebAuthClient } = await vi.importActual<
  Record<'createShellAuthClient' | 'createWebAuthClient', Client>
>('../src/session/auth-backend-client.ts');

const KEY = 'sk-secret-of-ada-4711';
const KEYS = Object.fromEntries(
  ['FAL', 'GEMINI', 'KIE', 'OPENAI', 'OPENROUTER'].map((name) => [`${name}_API_KEY`, KEY]),
);
/** The secrets that error messages must not contain: keys, paths and local addresses. */
const SECRETS = /sk-secret|\/(?:tmp|root|home|work)\/|127\.0\.0\.1|localhost/;

const sandbox = await shareProviderSandbox();
const fetchWeb = globalThis.fetch;

beforeEach(() => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
});
afterEach(() => vi.unstubAllGlobals());

/** Opens a library for both a desktop window and a page in a browser. */
async function openLibrary() {
  const { libraryDir, jobs } = createGenerationBench();
  const folders = mediaFoldersOf(libraryDir);
  const { url } = await startBackend(
    jobs,
    createAppLocals({ libraryDir, configDir: libraryDir }, KEYS),
  );
  let accountUrl = '';
  const request = createMessageRegistry({
    handlers: {
      ...createNonChatProxyIpcHandlers({
        getBackendAddress: async () => ({ baseUrl: url, windowToken: '' }),
        managedGenerations: {} as never,
      }),
      ...createLibraryAssetIpcHandlers({ ...folders, libraryAssetsDir: libraryDir }),
      ...createAccountBridgeHandlers({
        getBackendBaseUrl: () => accountUrl,
        setBackendBaseUrl: (address) => {
          accountUrl = address;
        },
      }),
      ...createLinkImportIpcHandlers(folders, { pushToPage: async () => ({ isDelivered: true }) }),
    },
    telemetry: { recordIpcInvocation() {} },
    onAuthRejected() {},
  });
  const invoke = async (name: string, payload: string) =>
    JSON.stringify(await request(name, JSON.parse(payload)));
  const ways = {
    desktop: () => vi.stubGlobal('window', { morlavex: { invoke } }),
    browser() {
      vi.stubGlobal('window', new EventTarget());
      const fetchBeside = (path: string, init: RequestInit) => fetchWeb(new URL(path, url), init);
      vi.stubGlobal('fetch', fetchBeside);
    },
  };

  /** The error messages on a card and for an agent, in the desktop application and in a browser. */
  async function readReasons(work: () => Promise<unknown>, imageModel?: string) {
    const told = new Set<string>();
    for (const enter of Object.values(ways)) {
      enter();
      const thrown = await work().then(
        () => expect.fail('Nothing failed'),
        (error: unknown) => error,
      );
      vi.unstubAllGlobals();
      const node = makeNode('fox', imageModel ? 'Image' : 'Video Trim', { imageModel });
      const failed = { ...node, ...describeFailure(node, thrown, { instanceId: 'fox' }) };
      const [{ errorMessage = '' } = {}] = findExecutionErrors([failed]);
      told.add(errorMessage);
      told.add(String(toResult({ ok: false, error: errorMessage }).structuredContent?.error));
    }
    return [...told];
  }
  return { folders, readReasons };
}

const SERVICES = {
  'gpt-image-2': 'POST /openai/v1/images/generations',
  'fal-nano-banana-pro': 'POST /fal/queue/*endpoint',
  'openrouter-muse-image': 'POST /openrouter/v1/images',
  'kie-seedream-5-lite': 'POST /kie/api/v1/jobs/createTask',
  'gemini-flash': 'POST /gemini/v1beta/interactions',
};

const REFUSALS: [fault: object, reason: RegExp][] = [
  [
    { status: 401, message: `Incorrect API key provided: ${KEY}` },
    /Check your (?:key|\w+ account)/,
  ],
  [{ status: 402, message: 'Insufficient credits' }, /Insufficient credits.* Add credit/],
  [
    { status: 404, message: 'The model does not exist' },
    /(?:exist|runs this model).* Choose another/,
  ],
  [{ status: 429, message: 'Slow down' }, /request limit reached\. Try again shortly/],
  [{ status: 400, message: 'Rejected by the safety system' }, /safety system.* Change the prompt/],
  [{ status: 500, message: 'Out of order' }, /Out of order\. .*may have been charged.*look at/],
  [{ drop: true }, /The connection to \w+ broke.*may have been charged.*look at/],
];

test.each(Object.entries(SERVICES))('%s: what its service refuses', async (imageModel, route) => {
  const { readReasons } = await openLibrary();
  for (const [fault, reason] of REFUSALS) {
    const told = await readReasons(async () => {
      await sandbox.reset();
      await sandbox.addFault(route, fault);
      const jobId = crypto.randomUUID();
      const order = { nodeId: jobId, workflowId: 'film', jobId, imageModel, prompt: 'A fox' };
      return callShell('image-generation', order);
    }, imageModel);
    expect(told).toEqual([expect.stringMatching(reason)]);
    expect(told[0]).not.toMatch(SECRETS);
  }
});

const script = (folder: string, text: string) => {
  const path = join(folder, 'program');
  writeFileSync(path, `#!/bin/sh\n${text}\n`);
  chmodSync(path, 0o755);
  return path;
};
const ytDlpSays = (words: string) => (folder: string) =>
  vi.stubEnv('YTDLP_PATH', script(folder, `echo "ERROR: [generic] ${words}" >&2; exit 1`));
const download = () => importLinkMedia({ url: 'http://boats.example/film', nodeId: 'link' });
const trim = () =>
  callShell('trim-video', { videoUrl: '/library/videos/film.mp4', startTime: 0, endTime: 1 });
const save = () => callShell('save-media', { type: 'images', data: PNG, prompt: '' });

const isInDesktop = () => 'morlavex' in (globalThis as { window?: object }).window!;
/** Sends a request to an account service that answers with the status, or isn't running. */
const askAccount = (status?: number) => async () => {
  await using service = await startLocalService(() => ({ status, body: { error: 'Expired' } }));
  const baseUrl = status ? service.url : 'http://127.0.0.1:9';
  const client = isInDesktop() ? createShellAuthClient(baseUrl) : createWebAuthClient(baseUrl);
  vi.stubGlobal('fetch', fetchWeb);
  await client.setAgentDataConsent('token', true, '1');
};

const TROUBLES: Record<string, [(folder: string) => unknown, () => Promise<unknown>, RegExp]> = {
  'a busy website': [
    ytDlpSays('Unable to download webpage: HTTP Error 429: Too Many Requests'),
    download,
    /^boats\.example takes no more requests.* Wait some minutes/,
  ],
  'a website that refuses': [
    ytDlpSays('Unable to download webpage: HTTP Error 403: Forbidden'),
    download,
    /^boats\.example refused.* Open the link in your browser/,
  ],
  'a website without the page': [
    ytDlpSays('Unable to download webpage: HTTP Error 404: Not Found'),
    download,
    /^boats\.example has nothing at this link.* Check the link/,
  ],
  'a website that is away': [
    ytDlpSays('Unable to download webpage: <urlopen error [Errno -2] Name or service not known>'),
    download,
    /^boats\.example could not be reached\. Check your connection/,
  ],
  'an old yt-dlp': [
    ytDlpSays(
      'Unable to extract title; please report this issue. Confirm you are on the latest version',
    ),
    download,
    /yt-dlp no longer understands boats\.example\. Update yt-dlp/,
  ],
  'a yt-dlp that may not start': [
    (folder) => {
      vi.stubEnv('YTDLP_PATH', join(folder, 'program'));
      writeFileSync(join(folder, 'program'), '');
    },
    download,
    /^yt-dlp could not be started\. Install it again/,
  ],
  'a missing FFmpeg': [
    () => vi.stubEnv('FFMPEG_PATH', '/no/such/ffmpeg'),
    trim,
    /^FFmpeg is not installed\./,
  ],
  'an FFmpeg that lacks a part': [
    (folder) =>
      vi.stubEnv(
        'FFMPEG_PATH',
        script(
          folder,
          'case "$*" in *-version*) exit 0;; esac; echo "Unknown encoder libx264" >&2; exit 1',
        ),
      ),
    trim,
    /^The installed FFmpeg lacks a part.* Install a complete version/,
  ],
  'a sign-in that has expired': [
    () => {},
    askAccount(401),
    /^Your sign-in has expired\. Sign in again/,
  ],
  'an account service that is away': [
    () => {},
    askAccount(),
    /^Couldn't reach the account service\. Check your connection/,
  ],
  'a damaged clip': [
    (folder) => writeFileSync(join(folder, 'videos/film.mp4'), 'no film'),
    trim,
    /^This recording is damaged.* Save it as MP4/,
  ],
};

test.each(Object.entries(TROUBLES))('%s', async (_name, [arrange, work, reason]) => {
  const site = await serveSmallWeb({});
  onTestFinished(site.close);
  vi.stubEnv('YTDLP_PROXY', site.proxy);
  const { folders, readReasons } = await openLibrary();
  record(...film('red'), join(folders.videosDir, 'film.mp4'));
  arrange(join(folders.videosDir, '..'));
  const told = await readReasons(work);
  expect(told).toEqual([expect.stringMatching(reason)]);
  expect(told[0]).not.toMatch(SECRETS);
});

test('a browser whose storage is full', async () => {
  vi.stubGlobal('window', new EventTarget());
  vi.stubGlobal('localStorage', {
    setItem() {
      throw new DOMException('The quota has been exceeded.', 'QuotaExceededError');
    },
  });
  const keeping = callShell('keep-queue', { workflowId: 'film', queue: '[]' });
  await expect(keeping).rejects.toThrow(/no room left.* Save and close your other tabs/);
});

const disk = mountSmallDisk('4m');
afterAll(() => disk?.remove());

test.skipIf(!disk)('a disk that is full or read-only', async () => {
  vi.stubEnv('TMPDIR', disk!.folder);
  const { folders, readReasons } = await openLibrary();
  record(...film('red'), join(folders.videosDir, 'film.mp4'));
  disk!.fill();
  for (const work of [save, trim]) {
    expect(await readReasons(work)).toEqual(['The disk is full. Free some space and try again.']);
  }
  disk!.makeRoom();
  const dirs = [folders.imagesDir, folders.videosDir];
  for (const dir of dirs) {
    execFileSync('mount', ['--bind', dir, dir]);
    execFileSync('mount', ['-o', 'remount,bind,ro', dir]);
  }
  onTestFinished(() => {
    for (const dir of dirs) execFileSync('umount', ['--lazy', dir]);
  });
  for (const work of [save, trim]) {
    const sentence = expect.stringMatching(/^The disk is read-only.* Make it writable/);
    expect(await readReasons(work)).toEqual([sentence]);
  }
});
