/*
 * Drives the MCP tools from outside, as an agent would, with a mocked image provider and real
 * files in temporary folders. openBackend sets up keys, stores and a default order, and its
 * `start` builds a further set of tools over the same data, which stands for a restart. Tests
 * place an order, hold or release the mocked picture, and poll with `until` for the status they
 * expect. The number of calls to `images` is the measure of what was paid for, so many tests end
 * by checking it.
 */
import { execFileSync } from 'node:child_process';
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import sharp from 'sharp';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { McpBackendToolRequest, McpOutcome } from '../../../shared/mcp/types.ts';
import { createAppLocals } from '../../app-locals.ts';
import { openAgentStores } from '../../new-agent/store/agent-stores.ts';
import { createGenerationService } from '../../services/generation/index.ts';
import { recordProviderValidation } from '../../services/providers/key-validations.ts';
import type { GenerationProvider } from '../../services/providers/provider.ts';
import { createGenerationBench } from '../../testing/generation-bench.ts';
import { PNG } from '../../testing/media-samples.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { createMcpTools } from './index.ts';
import { createQuickGenerationJobs } from './quick-generation.ts';
import { takeShapeOfPicture } from './quick-parameters.ts';

/**
 * Appends the name's bytes to the sample picture. The results begin alike, yet png('one') and
 * png('secret') differ, so a test can tell from the content which file it has.
 */
const png = (name: string) =>
  Buffer.concat([Buffer.from(PNG.split(',').at(-1)!, 'base64'), Buffer.from(name)]);

/** The backend with a working key for one stand-in provider. */
function openBackend() {
  // Everything that writes to disk gets a folder of this test's own. `start` reads these variables
  // when it is called, so each set of tools shares the jobs, the stores and the mocked provider
  // with the others.
  const bench = createGenerationBench();
  const { libraryDir, jobs, images } = bench;
  const configDir = temporaryFolder('mcp-config');
  vi.stubEnv('MORLAVEX_CONFIG_DIR', configDir);
  const keys = { FAL_API_KEY: 'sk-0123456789' };
  const saveKeys = (fal: object) =>
    writeFileSync(join(configDir, 'api-keys.json'), JSON.stringify({ fal }));
  // Saving keys and recording that they were tested are separate steps, and models are offered
  // after both. A test that calls `saveKeys` alone gets a provider that still awaits its
  // validation.
  saveKeys(keys);
  recordProviderValidation('fal', keys);
  images.mockImplementation(async () => ({ media: { bytes: png('one'), extension: 'png' } }));
  const provider: GenerationProvider = {
    id: 'fal',
    label: 'Fal',
    keys: ['FAL_API_KEY'],
    checkKeys: async () => {},
    credential: ({ FAL_API_KEY = '' }) => FAL_API_KEY,
    images: { serves: (id) => id === 'fal-nano-banana-2', generate: images },
  };
  const agentStores = openAgentStores(libraryDir);
  onTestFinished(() => agentStores.close());
  // Creates a new generation service and new tools, with nothing kept in memory from an earlier
  // call except `jobs` and the stores. What the new tools know of a quick job beyond that comes
  // from the config folder.
  const start = () => {
    const execute = createMcpTools({
      configDir,
      libraryDir,
      agentStores,
      generationJobs: jobs,
      generations: createGenerationService({ jobs, providers: [provider] }),
      appLocals: createAppLocals({ libraryDir, configDir }, {}),
    });
    // `more` is spread last, so a test can replace the account or even the whole input. Without
    // it, requests come from 'ada' and carry no workflowId.
    return (toolName: string, input = {}, more: Partial<McpBackendToolRequest> = {}) =>
      execute({ toolName, input, accountId: 'ada', ...more }, new AbortController().signal);
  };
  const workingDirectory = temporaryFolder('mcp-work');
  const order = {
    requestId: 'one',
    type: 'image',
    modelId: 'fal-nano-banana-2',
    prompt: 'A boat',
    workingDirectory,
    outputName: 'hero',
  };
  return { ...bench, configDir, saveKeys, start, call: start(), workingDirectory, order };
}

type Call = ReturnType<ReturnType<typeof openBackend>['start']>;

/**
 * Polls getGeneration and hands back the last answer, so that a test can look at its files or
 * error. Asking is also all that the tests do to get from 'save_failed' to 'succeeded' once the
 * obstacle on disk is gone.
 */
async function until(call: Call, { jobId }: McpOutcome, status: string) {
  let job: McpOutcome = {};
  await expect
    .poll(async () => {
      job = await call('getGeneration', { jobId });
      return job.status;
    })
    .toBe(status);
  return job;
}

test('a picture comes into the agent’s folder, once for all that ask for it again', async () => {
  const { call, order, images, workingDirectory, start } = openBackend();
  // Both requests start before either has an answer, so this covers the race and not merely a
  // later repeat.
  const [first, second] = await Promise.all([
    call('generateMedia', order),
    call('generateMedia', { ...order }),
  ]);
  expect(first).toMatchObject({ ok: true, status: 'queued', modelId: order.modelId });
  expect(second.jobId).toBe(first.jobId);
  const done = await until(call, first, 'succeeded');
  const [name = ''] = readdirSync(workingDirectory);
  // The name is made of the outputName, 16 hexadecimal digits and the number of the result.
  expect(name).toMatch(/^hero-[0-9a-f]{16}-1\.png$/);
  expect(done.files).toMatchObject([{ path: join(workingDirectory, name), mimeType: 'image/png' }]);
  expect(readFileSync(join(workingDirectory, name))).toEqual(png('one'));
  // The job is also found after a restart.
  expect(await start()('generateMedia', order)).toMatchObject({ status: 'succeeded' });
  // An agent that repeats its request while nobody is signed in doesn't pay again.
  await expect(call('generateMedia', order, { accountId: '' })).rejects.toThrow(
    'Return to the original account',
  );
  expect(images).toHaveBeenCalledTimes(1);
  expect(images.mock.calls[0]![0]).toMatchObject({ apiKey: 'sk-0123456789', prompt: 'A boat' });

  // A requestId stands for one exact order. The same id with another prompt is refused instead of
  // being answered with the old picture.
  await expect(call('generateMedia', { ...order, prompt: 'A ship' })).rejects.toThrow(
    'requestId was already used',
  );
  // The first stranger is another account. The second one replaces the input as a whole, so its
  // clientId is 'other' and not 'x'.
  for (const stranger of [{ accountId: 'eve' }, { input: { ...first, clientId: 'other' } }]) {
    const asked = call('getGeneration', { jobId: first.jobId, clientId: 'x' }, stranger as never);
    await expect(asked).rejects.toThrow();
  }
});

test('an order of four pictures that brought one says so', async () => {
  // Needs the folders and the order of openBackend but not its tools: the jobs are created
  // directly below, with a dispatcher that answers at once. The key is written and recorded anew,
  // because both must match for the model to be offered.
  const { configDir, libraryDir, order } = openBackend();
  const keys = { FAL_API_KEY: 'fal-0123456789' };
  writeFileSync(join(configDir, 'api-keys.json'), JSON.stringify({ fal: keys }));
  recordProviderValidation('fal', keys);
  mkdirSync(join(libraryDir, 'images'), { recursive: true });
  writeFileSync(join(libraryDir, 'images/one.png'), png('one'));
  const resultUrls = ['/library/images/one.png'];
  // This dispatcher claims success with one URL although four pictures are ordered, a partial
  // result that the mocked provider of openBackend doesn't give.
  const { execute } = createQuickGenerationJobs({
    configDir,
    appLocals: { LIBRARY_DIR: libraryDir },
    dispatch: {
      dispatch: async () => ({
        status: 'succeeded',
        resultUrls,
        missingResults: 'Three were held back.',
      }),
      follow: async () => ({ status: 'running' }),
    },
  });
  const settings = { variations: 4 };
  const call = (tool: string, input = {}) => execute(tool, input) as Promise<McpOutcome>;
  const job = await call('generateMedia', { ...order, modelId: 'fal-nano-banana-2', settings });
  // The status is 'succeeded' and an error is set all the same: one picture of the four arrived
  // and was saved, and the message accounts for the rest.
  const done = await until(call, job, 'succeeded');
  expect(done.error).toBe('1 of 4 results came. Three were held back.');
});

test('no file of the agent is replaced, and copying again costs nothing', async () => {
  const { call, order, images, workingDirectory } = openBackend();
  // Does nothing until the provider is called, which puts the real function here. That is why the
  // test waits for the first call before it runs `finish`; otherwise the picture would stay
  // pending.
  let finish = () => {};
  images.mockImplementation(
    () =>
      new Promise((done) => {
        finish = () => done({ media: { bytes: png('one'), extension: 'png' } });
      }),
  );
  const job = await call('generateMedia', order);
  // The id begins with 'quick-', which is six characters, so slice(6, 22) takes the 16 digits
  // after it. They are the ones in the file name, which lets the test occupy the path before the
  // picture is there.
  const path = join(workingDirectory, `hero-${String(job.jobId).slice(6, 22)}-1.png`);
  writeFileSync(path, 'mine');
  await expect.poll(() => images.mock.calls.length).toBe(1);
  finish();
  expect(await until(call, job, 'save_failed')).toMatchObject({
    error: expect.stringContaining('already exists with different content'),
  });
  expect(readFileSync(path, 'utf8')).toBe('mine');
  // The same bytes at the target count as the finished copy. The job then succeeds without a
  // second order, whereas 'mine' was left untouched and reported.
  writeFileSync(path, png('one'));
  await until(call, job, 'succeeded');
  expect(images).toHaveBeenCalledTimes(1);
});

/** A generation that finishes when the test says so. */
async function orderSlowly({ call, order, images }: ReturnType<typeof openBackend>) {
  // Holds the picture back until `finish` is called. Waiting for the provider's first call makes
  // sure that the order is under way when the test begins to change things on disk.
  const picture = Promise.withResolvers<void>();
  images.mockImplementation(async () => {
    await picture.promise;
    return { media: { bytes: png('one'), extension: 'png' } };
  });
  const job = await call('generateMedia', order);
  await expect.poll(() => images.mock.calls.length).toBe(1);
  return { job, finish: picture.resolve };
}

test('another folder in the place of the agent’s gets nothing', async () => {
  const backend = openBackend();
  const { call, workingDirectory, images } = backend;
  const { job, finish } = await orderSlowly(backend);
  const outside = temporaryFolder('mcp-outside');
  // The path stays the same but now leads to a different folder. A check of the path's text alone
  // would notice nothing and would put the picture into `outside`.
  renameSync(workingDirectory, `${workingDirectory}-moved`);
  symlinkSync(outside, workingDirectory);
  finish();
  expect(await until(call, job, 'save_failed')).toMatchObject({
    error: expect.stringContaining('working directory changed'),
  });
  expect(readdirSync(outside)).toEqual([]);
  // Removes the link and not the folder behind it. With the original folder back under its name,
  // the job can save the picture it already has.
  rmSync(workingDirectory);
  renameSync(`${workingDirectory}-moved`, workingDirectory);
  await until(call, job, 'succeeded');
  expect(images).toHaveBeenCalledTimes(1);
});

test('a copy that broke off with the backend is made anew', async () => {
  const backend = openBackend();
  const { job, finish } = await orderSlowly(backend);
  const name = `hero-${String(job.jobId).slice(6, 22)}-1.png`;
  const path = join(backend.workingDirectory, name);
  // The first 20 bytes of the expected picture look like a copy that was cut short. Unlike the
  // foreign content 'mine' in the earlier test, such a beginning may be replaced by the full file.
  writeFileSync(path, png('one').subarray(0, 20));
  finish();
  await until(backend.call, job, 'succeeded');
  expect(readFileSync(path)).toEqual(png('one'));
});

test('an order whose end could not be noted is paid once all the same', async () => {
  const backend = openBackend();
  const { call, configDir, order, images } = backend;
  const { job, finish } = await orderSlowly(backend);
  const folder = join(configDir, 'mcp-jobs');
  // A plain file in the place of the folder makes reading and writing jobs fail from here on,
  // while the job's last saved state survives in the folder that was moved away.
  renameSync(folder, `${folder}-away`);
  writeFileSync(folder, '');
  const logged = vi.spyOn(console, 'error').mockReturnValue();
  finish();
  // The folder may come back only after the failed write has happened, and the logged message is
  // the sign of that. Moving it back sooner would let the write succeed and test nothing.
  await expect.poll(() => logged.mock.calls.join()).toContain('could not be noted');
  // An order that can't be recorded is rejected before it reaches the provider, as the count of
  // one call at the end confirms.
  await expect(call('generateMedia', { ...order, requestId: 'two' })).rejects.toThrow();
  rmSync(folder);
  renameSync(`${folder}-away`, folder);
  // The saved job doesn't yet know of its end. Asking for it finds the finished generation and
  // completes the job without a new call to the provider.
  await until(call, job, 'succeeded');
  expect(images).toHaveBeenCalledTimes(1);
});

test('after a restart in the middle an order is looked after, and never sent again', async () => {
  const { call, order, images, start, configDir, jobs } = openBackend();
  // This picture never arrives, so the job is still open when the second set of tools takes over.
  images.mockImplementation(() => new Promise(() => {}));
  const job = await call('generateMedia', order);
  await expect.poll(() => images.mock.calls.length).toBe(1);
  const again = start();
  expect(await again('generateMedia', order)).toMatchObject({ jobId: job.jobId });
  expect((await again('getGeneration', { jobId: job.jobId })).status).not.toBe('succeeded');

  const file = join(configDir, 'mcp-jobs', `${job.jobId}.json`);
  // Builds a job that is saved on disk but unknown to the generation jobs. The id is replaced
  // inside the text too, so that the content agrees with the file name.
  const never = `quick-${'0'.repeat(64)}`;
  const text = readFileSync(file, 'utf8').replaceAll(String(job.jobId), never);
  writeFileSync(join(configDir, 'mcp-jobs', `${never}.json`), text);
  // Confirms the premise: if the generation jobs knew this id, the job could be followed and
  // wouldn't count as interrupted.
  expect(jobs.getGenerationJob(never)).toBeUndefined();
  expect(await again('getGeneration', { jobId: never })).toMatchObject({
    status: 'interrupted',
    error: expect.stringContaining('No recoverable provider job'),
  });
  expect(images).toHaveBeenCalledTimes(1);
});

test('media come out of the agent’s own folder, and from nowhere else', async () => {
  const { call, order, images, workingDirectory } = openBackend();
  const outside = temporaryFolder('mcp-outside');
  writeFileSync(join(outside, 'secret.png'), png('secret'));
  mkdirSync(join(workingDirectory, 'in'));
  // Has the bytes of a PNG under a .jpg name and is accepted below, while words.png is refused:
  // the content decides, not the extension.
  writeFileSync(join(workingDirectory, 'in/photo.jpg'), png('photo'));
  writeFileSync(join(workingDirectory, 'words.png'), 'no picture at all');
  symlinkSync(join(outside, 'secret.png'), join(workingDirectory, 'link.png'));
  symlinkSync(outside, join(workingDirectory, 'away'));
  // A named pipe has no end until someone writes to it, so opening it like a file could block. It
  // must be refused for what it is. Creating it takes the `mkfifo` command on the machine that
  // runs the tests.
  execFileSync('mkfifo', [join(workingDirectory, 'pipe.png')]);
  // Covers both ways out of the folder: a path that points outside by its text, and one that looks
  // inside but passes through a link, either as the file itself or as a folder on the way.
  const refused: [string, string][] = [
    ['../x.png', 'must be inside workingDirectory'],
    [join(outside, 'secret.png'), 'must be inside workingDirectory'],
    ['link.png', 'cannot escape workingDirectory'],
    ['away/secret.png', 'cannot escape workingDirectory'],
    ['words.png', 'not a supported image'],
    ['pipe.png', 'must be a regular file'],
  ];
  for (const [path, message] of refused) {
    await expect(call('generateMedia', { ...order, inputImages: [path] })).rejects.toThrow(message);
  }
  // The working directory may itself be reached through a link. Its real location is what files
  // are compared with, so a picture inside it isn't taken for an escape.
  const linked = join(outside, 'project');
  symlinkSync(workingDirectory, linked);
  const job = await call('generateMedia', {
    ...order,
    workingDirectory: linked,
    inputImages: ['in/photo.jpg'],
    requestId: 'two',
  });
  await until(call, job, 'succeeded');
  expect(images).toHaveBeenCalledTimes(1);
});

test.each([
  [{ settings: { duration: 5 } }, 'duration is not supported'],
  [{ settings: { generateAudio: true } }, 'Video settings or references'],
  [{ settings: { aspectRatio: '7:1' } }, 'aspectRatio is not supported'],
  [{ settings: { transparentBackground: true } }, 'does not support transparent backgrounds'],
  [{ modelId: 'gpt-image-9' }, 'Unknown BYOK model'],
  [{ modelId: 'fal-kling-3-motion-control', type: 'video' }, 'motion-control'],
  [{ workingDirectory: 'here' }, 'absolute workingDirectory'],
])('nothing is ordered with %o', async (change, message) => {
  const { call, order, images, configDir } = openBackend();
  await expect(call('generateMedia', { ...order, ...change })).rejects.toThrow(message);
  // The folder of jobs is created with the first saved job, so its absence shows that the refusal
  // came before anything was recorded.
  expect(readdirSync(configDir)).not.toContain('mcp-jobs');
  expect(images).not.toHaveBeenCalled();
});

// The picture of 90 by 160 is exactly 9:16. Models with fixed shapes get that value, a shape that
// was asked for stays, and a model with an automatic shape gets 'Auto' without any measuring.
test.each([
  ['video', 'gemini-omni', {}, '9:16'],
  ['video', 'gemini-omni', { aspectRatio: '16:9' }, '16:9'],
  ['image', 'kie-seedream-5-pro', {}, '9:16'],
  ['image', 'fal-nano-banana-2', {}, 'Auto'],
] as const)(
  'from an upright picture, a new %s by %s with %o is made in %s',
  async (type, modelId, settings, expected) => {
    // Uses a real picture made by sharp, because the shape is worked out from its dimensions.
    const create = { width: 90, height: 160, channels: 3 as const, background: 'teal' };
    const picture = (await sharp({ create }).png().toBuffer()).toString('base64');
    const order = { type, modelId, settings, imageBase64: `data:image/png;base64,${picture}` };
    const basics = { prompt: 'A fox', nodeId: 'n', workflowId: 'w', jobId: 'j' };
    const { settings: taken } = await takeShapeOfPicture({ ...basics, ...order });
    expect(taken?.aspectRatio).toBe(expected);
  },
);

test('agents may use only keys that the person has saved and tested', async () => {
  const { call, saveKeys } = openBackend();
  // A provider is listed either with its models or among the unavailable ones with a status.
  // Joining both lists gives its one entry, and so either the status or the number of models.
  const statusOf = async (providerId: string) => {
    const { providers, unavailable } = await call('listGenerationModels', { providerId });
    const [found] = [providers, unavailable].flat() as { status?: string; models?: object[] }[];
    return found?.status ?? found?.models?.length;
  };
  expect(await statusOf('fal')).toBeGreaterThan(0);
  expect(JSON.stringify(await call('listGenerationModels'))).not.toContain('sk-0123456789');
  // Saves another key without recording a test of it. The earlier validation belongs to the old
  // key and doesn't carry over.
  saveKeys({ FAL_API_KEY: 'sk-another' });
  expect(await statusOf('fal')).toBe('validation_required');
  expect(await statusOf('kling')).toBe('not_configured');
  await expect(call('listGenerationModels', { providerId: 'nobody' })).rejects.toThrow('Unknown');
});

test('a queue run is followed by whoever has started it', async () => {
  const { call, libraryDir } = openBackend();
  // The run belongs to a canvas whose project file must exist. The end of the test deletes it to
  // see that waiting then stops with an error.
  const project = join(libraryDir, 'workflows/w.json');
  mkdirSync(dirname(project), { recursive: true });
  writeFileSync(project, '{}');
  const run = { workflowId: 'w', queueRunId: 'run' };
  const track = (queuedNodeIds: string[]) =>
    call('trackQueueRun', { ...run, queuedNodeIds, clientId: 'me' }, { workflowId: 'w' });
  // The two lists overlap in 'b' and are merged into one run: a, b and c make three accepted
  // nodes, not four.
  await track(['a', 'b']);
  await track(['b', 'c']);
  expect(await call('getQueueRun', { ...run, clientId: 'me' })).toMatchObject({
    ok: true,
    acceptedNodeCount: 3,
    terminal: false,
    counts: { queued: 3 },
  });
  // With a timeout of 0 the call answers at once with the reason 'timeout' instead of failing,
  // since no node has finished.
  expect(await call('waitForQueueRun', { ...run, clientId: 'me', timeoutMs: 0 })).toMatchObject({
    waitReason: 'timeout',
  });
  // Leaves out the clientId under which the run was tracked, so the same run isn't found.
  await expect(call('getQueueRun', run)).rejects.toThrow('Queue receipt not found');
  await expect(call('getQueueRun', { ...run, workflowId: '../w' })).rejects.toThrow();

  rmSync(project);
  const waiting = call('waitForQueueRun', { ...run, clientId: 'me' });
  await expect(waiting).rejects.toThrow('was deleted in Morlavex');
});

test('each account has a memory of its own for a canvas', async () => {
  const { call } = openBackend();
  // Goes into the request beside the input, where the account is too. The state is kept for the
  // pair of account and canvas: 'ada' finds the film again, and 'eve' sees no projects on the same
  // canvas.
  const at = { workflowId: 'w', toolCallId: 'call' };
  const capsule = { currentClipId: 'clip' };
  await call('updateVideoProjectState', { projectId: 'film', capsule }, at);
  expect(await call('getProjectState', {}, at)).toMatchObject({
    state: { videoProjects: { film: { currentClipId: 'clip' } } },
  });
  const other = await call('getProjectState', {}, { ...at, accountId: 'eve' });
  expect(other).toMatchObject({ state: { videoProjects: {} } });
  expect(await call('loadSkill', { skillId: 'skill-index' }, at)).toMatchObject({
    loadedSkill: { id: 'skill-index' },
  });
  expect(await call('checkBusy', {}, at)).toEqual({ ok: true });
  await expect(call('read_image', { nodeId: 'a' }, at)).rejects.toMatchObject({ statusCode: 401 });
  // The same unknown tool fails differently with and without a canvas: with one its name is the
  // problem, without one the missing canvas ID is reported first.
  await expect(call('anything', {}, at)).rejects.toThrow('Unknown MCP server tool');
  await expect(call('anything')).rejects.toThrow('Invalid canvas ID');
});
