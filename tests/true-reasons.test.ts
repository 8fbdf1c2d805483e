/*
 * Provokes failures in image services, the managed gateway, yt-dlp, FFmpeg, the account service
 * and the disk, and checks the sentence a person or an agent is told about each. Most tests call
 * openLibrary, which wires message handlers and a backend to one temporary library, and then hand
 * a failing piece of work to readReasons. That runs the work once per way of access, turns the
 * thrown error into the text on a card and the text for an agent, and removes duplicates. A list
 * with one entry thus proves that desktop, browser, card and agent agree. The ways work by
 * replacing globals, so the work has to start after the way is set and the globals are put back
 * afterwards.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { createAppLocals } from '../server/app-locals.ts';
import { createAccountBridgeHandlers } from '../server/ipc/account-bridge-handlers.ts';
import { createLibraryAssetIpcHandlers } from '../server/ipc/library-asset-handlers.ts';
import { createLinkImportIpcHandlers } from '../server/ipc/link-import-handlers.ts';
import { createManagedGenerations } from '../server/ipc/managed-generations.ts';
import { createMessageRegistry } from '../server/ipc/message-registry.ts';
import { createNonChatProxyIpcHandlers } from '../server/ipc/non-chat-proxy-handlers.ts';
import { toResult } from '../server/mcp/endpoint/tool-result.ts';
import { createManagedAgentModel } from '../server/new-agent/model/index.ts';
import { managedModelErrorMessage } from '../server/new-agent/step/model-error-message.ts';
import { listBlueprints } from '../server/services/library/blueprint-store.ts';
import { mediaFoldersOf } from '../server/services/library/library-dir.ts';
import { clearManagedProviderCredentials } from '../server/services/providers/managed-provider-credentials.ts';
import { createGenerationBench } from '../server/testing/generation-bench.ts';
import { startManagedServices } from '../server/testing/managed-services.ts';
import { film, PNG, record } from '../server/testing/media-samples.ts';
import { serveSmallWeb } from '../server/testing/small-web.ts';
import { type ServiceAnswer, startLocalService } from '../shared/testing/local-service.ts';
import { findExecutionErrors } from '../src/agents/canvas-snapshot.ts';
import { describeFailure } from '../src/generation/node-failure.ts';
import { startBackend } from './kit/backend.ts';
import { mountSmallDisk } from './kit/full-disk.ts';
import { makeNode } from './kit/make-node.ts';
import { shareProviderSandbox } from './kit/provider-sandbox.ts';

/** Nobody has to wait between two looks at a task. */
vi.mock('../shared/pause.ts', () => ({
  // Shortens long waits and keeps short ones: 5000 becomes 20, while 5 stays 5. It is still a real
  // timer, so servers and child processes get their turn between two looks.
  pause: (ms: number) => new Promise((done) => setTimeout(done, Math.min(ms, 20))),
}));

/** Replaces the module that finds the tab's id, which needs a browser. */
vi.mock('../src/backend/browser/tab.ts', () => ({
  tab: { id: 'tab' },
  tabIsKnown: Promise.resolve(),
}));

type Ask = (payload: object) => Promise<unknown>;
/**
 * The shape that both account clients share, so that askAccount can pick either one and make the
 * same call on it.
 */
type Client = (baseUrl: string) => {
  setAgentDataConsent(idToken: string, accepted: boolean, version: string): Promise<unknown>;
};

// These modules need the types of a browser, which aren't available in this folder.
const { callShell } = await vi.importActual<{
  /**
   * This shape is written by hand, so the type checker doesn't notice here when the real function
   * changes its parameters.
   */
  callShell(name: string, payload: object): Promise<unknown>;
}>('../src/backend/shell.ts');
const { importLinkMedia } = await vi.importActual<{ importLinkMedia: Ask }>(
  '../src/backend/links.ts',
);
const { createShellAuthClient, createWebAuthClient } = await vi.importActual<
  Record<'createShellAuthClient' | 'createWebAuthClient', Client>
>('../src/session/auth-backend-client.ts');

const KEY = 'sk-secret-of-ada-4711';
/**
 * Gives six providers the same key, as FAL_API_KEY, GEMINI_API_KEY and so on. One pattern in
 * SECRETS is then enough to notice a leak, whichever provider it comes from.
 */
const KEYS = Object.fromEntries(
  ['FAL', 'GEMINI', 'KIE', 'OPENAI', 'OPENROUTER', 'XAI'].map((name) => [`${name}_API_KEY`, KEY]),
);
/** The secrets that error messages must not contain: keys, paths and local addresses. */
const SECRETS = /sk-secret|\/(?:tmp|root|home|work)\/|127\.0\.0\.1|localhost/;

const sandbox = await shareProviderSandbox();
/**
 * Kept before a test replaces the global fetch. The replacement in the browser's way calls this
 * one; if it looked up the global instead, it would call itself without end.
 */
const fetchWeb = globalThis.fetch;

beforeEach(() => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
});
// readReasons puts the globals back itself, but not when the work unexpectedly succeeds, because
// expect.fail then leaves it early. The test of the full storage doesn't use readReasons at all.
afterEach(() => vi.unstubAllGlobals());

/** Opens a library for both a desktop window and a page in a browser. */
async function openLibrary() {
  const { libraryDir, jobs } = createGenerationBench();
  const folders = mediaFoldersOf(libraryDir);
  const { url } = await startBackend(
    jobs,
    createAppLocals({ libraryDir, configDir: libraryDir }, KEYS),
  );
  // Both account handlers close over this variable, so an address that is set by one request is
  // what the next one reads.
  let accountUrl = '';
  const request = createMessageRegistry({
    handlers: {
      ...createNonChatProxyIpcHandlers({
        getBackendAddress: async () => ({ baseUrl: url, windowToken: '' }),
        managedGenerations: createManagedGenerations(libraryDir),
      }),
      ...createLibraryAssetIpcHandlers(folders),
      'list-blueprints': () => listBlueprints(join(libraryDir, 'blueprints')),
      ...createAccountBridgeHandlers({
        getBackendBaseUrl: () => accountUrl,
        setBackendBaseUrl: (address) => {
          accountUrl = address;
        },
      }),
      ...createLinkImportIpcHandlers(folders, { pushToPage: async () => ({ isDelivered: true }) }),
    },
    telemetry: { recordIpcInvocation() {} },
  });
  // Payload and answer cross as JSON text. What JSON can't carry, such as the class of an error,
  // is lost on the way, so the reason has to survive as plain data.
  const invoke = async (name: string, payload: string) =>
    JSON.stringify(await request(name, JSON.parse(payload)));
  // A window with morlavex.invoke makes the desktop, a window without it makes the browser.
  // isInDesktop tells them apart by the same property.
  const ways = {
    desktop: () => vi.stubGlobal('window', { morlavex: { invoke } }),
    browser() {
      vi.stubGlobal('window', new EventTarget());
      // Node's fetch refuses a relative path, so the path is resolved against the address of the
      // backend. An absolute address would keep its own host.
      const fetchBeside = (path: string, init: RequestInit) => fetchWeb(new URL(path, url), init);
      vi.stubGlobal('fetch', fetchBeside);
    },
  };

  /** The error messages on a card and for an agent, in the desktop application and in a browser. */
  async function readReasons(
    work: () => Promise<unknown>,
    imageModel?: string,
    wanted: readonly (keyof typeof ways)[] = ['desktop', 'browser'],
  ) {
    // Two ways with two messages each give up to four texts. Equal ones collapse into one, and a
    // difference between any two shows as a further entry in the list.
    const told = new Set<string>();
    for (const way of wanted) {
      ways[way]();
      // Both callbacks go into one then() on purpose. With a catch() behind it, the error of
      // expect.fail would itself be taken for the reason, and work that succeeds would be reported
      // as a wrong sentence.
      const thrown = await work().then(
        () => expect.fail('Nothing failed'),
        (error: unknown) => error,
      );
      // Done before the message is made and before the next way begins, so that the desktop's
      // window or the browser's fetch doesn't reach into what follows.
      vi.unstubAllGlobals();
      const node = makeNode('fox', imageModel ? 'Image' : 'Video Trim', { imageModel });
      // The description is laid over the node, as on a card that has failed, because
      // findExecutionErrors looks for errors in nodes and not in exceptions.
      const failed = { ...node, ...describeFailure(node, thrown, { instanceId: 'fox' }) };
      const [{ errorMessage = '' } = {}] = findExecutionErrors([failed]);
      told.add(errorMessage);
      told.add(String(toResult({ ok: false, error: errorMessage }).structuredContent?.error));
    }
    return [...told];
  }
  return { folders, readReasons };
}

/**
 * Model to the route that takes its order. The fault is put on this route, so the request fails
 * before there is a task to wait for.
 */
const SERVICES = {
  'gpt-image-2': 'POST /openai/v1/images/generations',
  'fal-nano-banana-pro': 'POST /fal/queue/*endpoint',
  'openrouter-muse-image': 'POST /openrouter/v1/images',
  'kie-seedream-5-lite': 'POST /kie/api/v1/jobs/createTask',
  'gemini-flash': 'POST /gemini/v1beta/interactions',
};

/**
 * Faults that each service in SERVICES is made to answer with. The patterns have alternatives
 * because services are named and worded differently. After a 500 or a dropped connection the
 * sentence also has to speak of the charge, since an order may have been accepted before the
 * answer was lost.
 */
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
  [
    { status: 500, message: 'Out of order' },
    /(?:failed|error): Out of order\. .*(?:may have been charged.*look at|Nothing was charged)/,
  ],
  [{ drop: true }, /The connection to \w+ broke.*may have been charged.*look at/],
];

/** Orders a picture from a service that answers with this fault. */
async function orderPicture(imageModel: string, route: string, fault: object) {
  // The order of these steps matters: the sandbox is reset, then gets the fault, then receives the
  // order. readReasons calls this once per way, so the fault is set up afresh for the browser
  // after the desktop has met it.
  await sandbox.reset();
  await sandbox.addFault(route, fault);
  // A new id for each call, because desktop and browser order from the same library. It serves as
  // node and job alike.
  const jobId = crypto.randomUUID();
  const order = { nodeId: jobId, workflowId: 'film', jobId, imageModel, prompt: 'A fox' };
  return callShell('image-generation', order);
}

// Makes one test per model. Each goes through seven faults in two ways, which is fourteen orders
// in one library.
test.each(Object.entries(SERVICES))('%s: what its service refuses', async (imageModel, route) => {
  const { readReasons } = await openLibrary();
  for (const [fault, reason] of REFUSALS) {
    const told = await readReasons(() => orderPicture(imageModel, route, fault), imageModel);
    expect(told).toEqual([expect.stringMatching(reason)]);
    // The 401 fault repeats the key in its own message, so this fails if the words of a service
    // are passed on without removing it.
    expect(told[0]).not.toMatch(SECRETS);
  }
});

/**
 * Fetches the result of a task. A fault here comes after the order has been accepted, unlike those
 * on the routes in SERVICES.
 */
const FAL_RESULT = 'GET /fal/queue/:owner/:app/requests/:id';
const flagged = { msg: 'It contained material flagged by a content checker.', type: 'policy' };
/**
 * The body in which several services wrap a message. Inside the tests a local list of the same
 * name hides this function.
 */
const told = (message: string) => ({ error: { message } });

/** Answers in the services' own forms, of which the general ones above don't remind. */
const OWN_FORMS: [imageModel: string, route: string, fault: object, reason: RegExp][] = [
  [
    'fal-nano-banana-pro',
    FAL_RESULT,
    { status: 422, answer: { detail: [flagged] } },
    /^Fal task failed: It contained .* Change the prompt/,
  ],
  [
    'kie-seedream-5-lite',
    SERVICES['kie-seedream-5-lite'],
    { answer: { code: 401, msg: 'You do not have access permissions' } },
    /^Kie rejected this request\. Check your key/,
  ],
  [
    'kie-seedream-5-lite',
    'GET /kie/api/v1/jobs/recordInfo',
    { answer: { code: 200, msg: 'success', data: { state: 'fail', failMsg: '' } } },
    /failed: Unknown error\. Wait a moment/,
  ],
  [
    'openrouter-muse-image',
    SERVICES['openrouter-muse-image'],
    { status: 401, answer: told('User not found.') },
    /^OpenRouter rejected this request\. Check your key/,
  ],
  [
    'gpt-image-2',
    SERVICES['gpt-image-2'],
    { status: 403, answer: told('Your organization must be verified to use this model.') },
    /^Your organization must be verified.* Choose another model/,
  ],
  [
    'gemini-flash',
    SERVICES['gemini-flash'],
    {
      status: 429,
      answer: told('You exceeded your current quota. For more information on this error, see a.b'),
    },
    /^You exceeded your current quota\. Add credit to your Google account, then retry\.$/,
  ],
  [
    'gemini-flash',
    SERVICES['gemini-flash'],
    {
      answer: {
        status: 'completed',
        steps: [{ type: 'model_output', content: [{ type: 'text', text: 'I draw no coins.' }] }],
      },
    },
    /It said: I draw no coins\./,
  ],
  [
    'grok-imagine-image-2.0',
    'POST /xai/v1/images/generations',
    {
      status: 403,
      answer: {
        error: `Your team has no credits. Buy some on https://console.x.ai/team/${crypto.randomUUID()}`,
      },
    },
    /^Your team has no credits\. Buy some on console\.x\.ai\. Add credit to your xAI account/,
  ],
];

test('what services say in forms of their own', async () => {
  const { readReasons } = await openLibrary();
  // The rows cover what a status alone doesn't tell. Kie's first row sets no HTTP status, just the
  // code 401 in the body, and still has to lead to "Check your key". Google's hint about more
  // information has to be cut off, which the $ at the end of the pattern proves, and the link from
  // xAI has to shrink to its host, without the random team id.
  for (const [imageModel, route, fault, reason] of OWN_FORMS) {
    const told = await readReasons(() => orderPicture(imageModel, route, fault), imageModel);
    expect(told).toEqual([expect.stringMatching(reason)]);
  }
});

/**
 * What a proxy may send in place of JSON. The sentence for the 503 must come out although the body
 * can't be parsed.
 */
const PROXY_PAGE = '<!doctype html><title>Bad gateway</title>';
/**
 * The status isn't enough here: two rows share 400, and the error name within the message decides
 * between "Change the prompt" and "Start a new conversation".
 */
const GATEWAY: [answer: ServiceAnswer, reason: RegExp][] = [
  [{ status: 503, body: PROXY_PAGE }, /^The generation service is temporarily unavailable\. Try/],
  [{ status: 402, body: told('Pay') }, /^Monthly .* allowance reached\. .* your usage resets/],
  [
    { status: 400, body: told('litellm.ContentPolicyViolationError: blocked') },
    /^The safety rules of the model refused this\. Change the prompt/,
  ],
  [
    { status: 404, body: told('litellm.NotFoundError: no model') },
    /^This model is not available at the moment\. Choose another one/,
  ],
  [
    { status: 400, body: told('litellm.ContextWindowExceededError: 140000 tokens') },
    /^This is too long for the model\. Start a new conversation/,
  ],
];

test('what the managed models refuse, for a picture and for the assistant', async () => {
  const { readReasons } = await openLibrary();
  // Registered before the first service starts, so the credentials are cleared even if an
  // expectation fails halfway.
  onTestFinished(clearManagedProviderCredentials);
  for (const [answer, reason] of GATEWAY) {
    // The answer is given twice, once for the picture and once for the assistant. The services are
    // closed at the end of each round, before the next round starts its own.
    await using _services = await startManagedServices([answer, answer]);
    const imageModel = 'morlavex-nano-banana-2';
    const jobId = crypto.randomUUID();
    const order = { nodeId: jobId, workflowId: 'film', jobId, imageModel, prompt: 'A fox' };
    const ofPicture = () => callShell('image-generation', order);
    // Asks in the desktop's way alone, so the picture makes one failing attempt and the second
    // answer is left for the assistant.
    expect(await readReasons(ofPicture, imageModel, ['desktop'])).toEqual([
      expect.stringMatching(reason),
    ]);
    const { model } = await createManagedAgentModel();
    // The rejection becomes a sentence through managedModelErrorMessage. If the model answered
    // after all, its answer would land here instead and not match.
    const ofAssistant = await model.answer({ messages: [] }).catch(managedModelErrorMessage);
    expect(ofAssistant).toMatch(reason);
  }
});

/**
 * Writes a shell program that stands in for yt-dlp or FFmpeg. It needs mode 755 because it is
 * started directly and not through sh. The name is fixed, so a second call in the same folder
 * replaces the first program.
 */
const script = (folder: string, text: string) => {
  const path = join(folder, 'program');
  writeFileSync(path, `#!/bin/sh\n${text}\n`);
  chmodSync(path, 0o755);
  return path;
};
/**
 * Returns a function because the folder isn't known until the library is open. The words end up
 * between double quotes in the shell, so they must not contain a double quote, a dollar sign or a
 * backtick.
 */
const ytDlpSays = (words: string) => (folder: string) =>
  vi.stubEnv('YTDLP_PATH', script(folder, `echo "ERROR: [generic] ${words}" >&2; exit 1`));
const download = () => importLinkMedia({ url: 'http://boats.example/film', nodeId: 'link' });
/**
 * Cuts the first second of film.mp4, which the test has to record beforehand.
 */
const trim = () =>
  callShell('trim-video', { videoUrl: '/library/videos/film.mp4', startTime: 0, endTime: 1 });
const save = () => callShell('save-media', { type: 'images', data: PNG, prompt: '' });

/**
 * Needs a window, so it may be called just while one of the ways is set. Without one, the "in"
 * operator throws.
 */
const isInDesktop = () => 'morlavex' in (globalThis as { window?: object }).window!;
/** Sends a request to an account service that answers with the status, or isn't running. */
const askAccount = (status?: number) => async () => {
  // Starts a service of its own for each way and closes it when the call ends. Without a status
  // the address is a local port where nothing is expected to listen, which stands for a service
  // that is away.
  await using service = await startLocalService(() => ({ status, body: { error: 'Expired' } }));
  const baseUrl = status ? service.url : 'http://127.0.0.1:9';
  const client = isInDesktop() ? createShellAuthClient(baseUrl) : createWebAuthClient(baseUrl);
  // The browser's way has replaced fetch with one that leads to the backend. The account client is
  // meant to talk to the account service itself, so the real one is put back.
  vi.stubGlobal('fetch', fetchWeb);
  await client.setAgentDataConsent('token', true, '1');
};

/**
 * Test name to what breaks the library or a tool, the work that then fails, and the expected
 * sentence. The first function gets the library folder and runs once; the work runs once per way.
 * The FFmpeg that lacks a part still answers -version with success, so it counts as installed and
 * fails during the trim instead.
 */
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
      // The file exists but is written without permission to execute, which has to be told apart
      // from a program that is missing.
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
  'an account service that fails': [
    () => {},
    askAccount(500),
    /^The account service is out of order\. Try again later/,
  ],
  'an account service that is away': [
    () => {},
    askAccount(),
    /^Couldn't reach the account service\. Check your connection/,
  ],
  'a damaged list': [
    (folder) => writeFileSync(join(folder, 'assets/assets.json'), '{'),
    () => callShell('list-library-assets', {}),
    /^The file "assets\.json" is damaged\. Put a backup in its place/,
  ],
  'a library whose disk is gone': [
    (folder) => rmSync(join(folder, 'blueprints'), { recursive: true }),
    () => callShell('list-blueprints', {}),
    /^A folder of your library is no longer there\. Connect the disk/,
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
  // Recorded before the trouble is arranged, because "a damaged clip" overwrites this very file.
  record(...film('red'), join(folders.videosDir, 'film.mp4'));
  // One step up from the videos folder is the library itself, so that the rows can name
  // "videos/film.mp4", "assets/assets.json" or "blueprints" within it.
  arrange(join(folders.videosDir, '..'));
  const told = await readReasons(work);
  expect(told).toEqual([expect.stringMatching(reason)]);
  expect(told[0]).not.toMatch(SECRETS);
});

test('a browser whose storage is full', async () => {
  vi.stubGlobal('window', new EventTarget());
  // Writing always fails, with the error name that browsers use for a full storage. The queue is
  // kept without a library or backend here, so the sentence is read from the rejection itself.
  vi.stubGlobal('localStorage', {
    setItem() {
      throw new DOMException('The quota has been exceeded.', 'QuotaExceededError');
    },
  });
  const keeping = callShell('keep-queue', { workflowId: 'film', queue: '[]' });
  await expect(keeping).rejects.toThrow(/no room left.* Save your project/);
});

/**
 * Mounted while the file loads, not in a hook, because skipIf needs the answer when the tests are
 * collected. Where there is no disk, the test is skipped.
 */
const disk = mountSmallDisk('4m');
afterAll(() => disk?.remove());

test.skipIf(!disk)('a disk that is full or read-only', async () => {
  // Set before the library is opened, so that the temporary folder it is made in lies on the small
  // disk. The film also has to be recorded before the disk is filled.
  vi.stubEnv('TMPDIR', disk!.folder);
  const { folders, readReasons } = await openLibrary();
  record(...film('red'), join(folders.videosDir, 'film.mp4'));
  disk!.fill();
  for (const work of [save, trim]) {
    expect(await readReasons(work)).toEqual(['The disk is full. Free some space and try again.']);
  }
  // Gives the space back first, so that the second half meets a disk that is read-only and not
  // full as well.
  disk!.makeRoom();
  const dirs = [folders.imagesDir, folders.videosDir];
  for (const dir of dirs) {
    // Binding a folder to itself makes it a mount of its own, which the next command can turn
    // read-only without touching the rest of the disk. Pictures are saved in one folder and clips
    // in the other, so both need it.
    execFileSync('mount', ['--bind', dir, dir]);
    execFileSync('mount', ['-o', 'remount,bind,ro', dir]);
  }
  // Runs before afterAll removes the disk these mounts lie on. The lazy form detaches a folder
  // even while something still has it open.
  onTestFinished(() => {
    for (const dir of dirs) execFileSync('umount', ['--lazy', dir]);
  });
  for (const work of [save, trim]) {
    const sentence = expect.stringMatching(/^The disk is read-only.* Make it writable/);
    expect(await readReasons(work)).toEqual([sentence]);
  }
});
