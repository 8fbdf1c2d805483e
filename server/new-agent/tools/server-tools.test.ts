/*
 * Calls the server's tools as a run of the assistant would, with real folders for the library and
 * the states and with local services in place of the models. The tests follow a call from its
 * input to the result and to what is recorded in the workflow's state. They cover which picture
 * stands for a node, the agreement needed before media are sent, and stopped runs. The last tests
 * call the review functions directly, without the tools around them.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ServiceAnswer } from '../../../shared/testing/local-service.ts';
import type { GenerationJob } from '../../db/generation-jobs.ts';
import { createLibraryFolders } from '../../services/library/library-dir.ts';
import { clearManagedProviderCredentials } from '../../services/providers/managed-provider-credentials.ts';
import { spoken, startManagedServices } from '../../testing/managed-services.ts';
import { PNG } from '../../testing/media-samples.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { createAgentEventBus } from '../event-bus.ts';
import { createWorkflowAgentStates } from '../state/workflow-agent-state.ts';
import { createServerTools } from './server-tools.ts';
import { makeAutomaticTakeReview, makeModelTakeReview } from './take-review.ts';

/**
 * The workflow's id matters: the job list in `setUp` answers only for `canvas`, and the saved
 * canvas below is named `canvas.json`.
 */
const caller = { workflowId: 'canvas', runId: 'run', conversationId: 'chat' };
let libraryDir: string;

beforeEach(() => {
  libraryDir = temporaryFolder('library');
  createLibraryFolders(libraryDir);
  // The tools get the library folder as an argument to find canvases, but the loading of media
  // isn't handed it. Both must mean the same folder.
  vi.stubEnv('LIBRARY_DIR', libraryDir);
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => {
  clearManagedProviderCredentials();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

/**
 * `made` lists the generations that the tools can find, with only the fields that a test needs.
 * Every call made through `call` has the tool call id `call`, which reappears in results and
 * records.
 */
function setUp(made: Partial<GenerationJob>[] = []) {
  const folder = temporaryFolder('states');
  const states = createWorkflowAgentStates({ folder, bus: createAgentEventBus() });
  const listGenerationJobsForNode = (workflowId: string, nodeId: string) =>
    made.filter((job) => workflowId === 'canvas' && job.nodeId === nodeId) as GenerationJob[];
  const execute = createServerTools({ libraryDir, states, jobs: { listGenerationJobsForNode } });
  const call = (toolName: string, input: object, from: Parameters<typeof execute>[0] = caller) =>
    execute(from, { toolCallId: 'call', toolName, input });
  return { states, call };
}

test('a skill is read, and noted where the caller keeps its notes', async () => {
  const { states, call } = setUp();
  // With a `stateWorkflowId`, the skill must be noted under `notes` and not under the canvas that
  // the tool works on.
  const outside = { ...caller, stateWorkflowId: 'notes' };
  expect(await call('loadSkill', { skillId: 'skill-index' }, outside)).toEqual({
    ok: true,
    toolCallId: 'call',
    toolName: 'loadSkill',
    loadedSkill: expect.objectContaining({ id: 'skill-index', references: expect.any(Array) }),
    loadedSkillIds: ['skill-index'],
    summary: 'loaded trusted skill skill-index',
  });
  expect(states.getWorkflowAgentState('notes').loadedSkillIds).toEqual(['skill-index']);
  await expect(call('loadSkill', { skillId: 'other' })).rejects.toThrow('Unknown trusted skill');
  // An unknown tool is answered with a failed result, whereas the unknown skill above makes the
  // call throw.
  expect(await call('imageEdit', {})).toMatchObject({
    ok: false,
    error: 'Unsupported server-executed new-agent tool: imageEdit',
  });
});

test('a picture is found by its node: the one that is shown', async () => {
  // No answers are queued, so each picture gets the service's usual "Hello".
  await using services = await startManagedServices([], { accepted: true });
  const picture = (name: string) => {
    // The name is added after the end of the PNG data, where decoders ignore it. As a small
    // picture is sent unchanged, its last byte later tells which file was sent.
    const bytes = Buffer.concat([Buffer.from(PNG.split(',')[1]!, 'base64'), Buffer.from(name)]);
    writeFileSync(join(libraryDir, `images/${name}.png`), bytes);
    return `/library/images/${name}.png`;
  };
  const resultUrls = ['a', 'b', 'c'].map(picture);
  // Each node stands for one rule of choice. `stack` shows position 2 of its results, `c`.
  // `single` has an empty list and falls back to its single result, `d`. In `varied`, position 1
  // is the successful variation `j`; the results hold just one entry because the failed variation
  // is missing there, so using position 1 on them would end at `a`.
  const nodes = [
    { id: 'stack', resultUrls, carouselIndex: 2 },
    { id: 'single', resultUrls: [], resultUrl: picture('d') },
    { id: 'frame', lastFrame: picture('e') },
    { id: 'moment', selectedVideoFrameUrl: picture('i') },
    {
      id: 'varied',
      imageVariations: [{ status: 'error' }, { status: 'success', url: picture('j') }],
      carouselIndex: 1,
      resultUrls: [picture('j')],
      resultUrl: picture('a'),
    },
    { id: 'again', resultUrl: picture('f') },
    { id: 'empty' },
  ];
  const updatedAt = '2026-01-01T00:00:10.000Z';
  const canvas = JSON.stringify({ nodes, updatedAt });
  writeFileSync(join(libraryDir, 'workflows/canvas.json'), canvas);
  const done = { nodeId: 'again', status: 'succeeded' } as const;
  // The canvas was saved at second 10. The generation for `again` ended at 11, so its `g` replaces
  // the saved `f`. The one for `single` ended at 9, so the canvas is newer and `d` stays. The
  // times share one format, so comparing them as text gives their order.
  const { call } = setUp([
    { ...done, completedAt: '2026-01-01T00:00:11.000Z', resultUrl: picture('g') },
    { ...done, nodeId: 'single', completedAt: '2026-01-01T00:00:09.000Z', resultUrl: picture('h') },
  ]);
  for (const nodeId of ['stack', 'single', 'frame', 'moment', 'varied', 'again']) {
    const result = await call('read_image', { nodeId });
    expect(result).toMatchObject({ analysis: 'Hello', summary: `read image ${nodeId}` });
  }
  const shown = services.gateway.requests.map(({ body }) => {
    const [, media] = JSON.parse(body).messages[0].content;
    // In `latin1` each byte becomes one character, so the last character is the name that was
    // added to the file.
    return Buffer.from(media.image_url.url.split(',')[1], 'base64').toString('latin1').at(-1);
  });
  expect(shown).toEqual(['c', 'd', 'e', 'i', 'j', 'g']);

  const unresolved = 'Could not resolve image media for this node.';
  await expect(call('read_image', { nodeId: 'empty' })).rejects.toThrow(unresolved);
  // Joined to the folder, this id would lead back to the same canvas file, where `single` has a
  // picture. The call must still find nothing.
  const elsewhere = { ...caller, workflowId: '../workflows/canvas' };
  await expect(call('read_image', { nodeId: 'single' }, elsewhere)).rejects.toThrow(unresolved);
});

test('nothing is shown to a model without the person’s agreement', async () => {
  await using services = await startManagedServices([], { accepted: false });
  const { states, call } = setUp();
  const refused = { code: 'AGENT_DATA_CONSENT_REQUIRED' };
  await expect(call('read_image', { imageUrl: PNG })).rejects.toMatchObject(refused);
  // With a `resultUrl` the review would show the take to a model, so it needs the agreement too.
  const take = { nodeId: 'node', resultUrl: PNG };
  await expect(call('reviewGeneratedTake', take)).rejects.toMatchObject(refused);
  expect(services.gateway.requests).toHaveLength(0);

  // Without an address no model is asked, so the missing agreement doesn't matter. No canvas or
  // generation offers media for the node either, and the review is recorded with the look skipped.
  const review = await call('reviewGeneratedTake', { nodeId: 'node' });
  expect(review).toMatchObject({
    summary: 'recorded take review for node',
    review: { verdict: 'rewrite', sourceRunId: 'run', visualReview: { status: 'skipped' } },
  });
  // Exactly one review is stored, so the refused call before it left none.
  expect(states.getWorkflowAgentState('canvas').takeReviews).toEqual([review.review]);
});

test('what the assistant says of a take after a look of its own is kept as it is', async () => {
  await using services = await startManagedServices([], { accepted: true });
  // No canvas is saved in this test, so there is no later save to compare with and the generation
  // supplies the address.
  const { call } = setUp([
    {
      nodeId: 'clip',
      status: 'succeeded',
      completedAt: '2026',
      resultUrl: '/library/videos/a.mp4',
    },
  ]);
  const said = { nodeId: 'clip', verdict: 'keep', reason: 'The boat stays one boat' };
  const { review } = await call('reviewGeneratedTake', said);
  expect(review).toMatchObject({ ...said, resultUrl: '/library/videos/a.mp4' });
  // The verdict was given without a `resultUrl`, so asking a model could only cost money and
  // overrule it.
  expect(services.gateway.requests).toHaveLength(0);
});

test('notes about a film keep who wrote them', async () => {
  const { call } = setUp();
  // The spaces around the id must go, or the same film could be kept under two ids. A `capsule`
  // that is no object must not prevent the other fields from being stored.
  const input = { projectId: ' film ', capsule: 'not an object', reason: 'First clip' };
  const { projectId, projectState } = await call('updateVideoProjectState', input);
  expect(projectId).toBe('film');
  expect(projectState).toMatchObject({
    projectId: 'film',
    lastUpdatedByRunId: 'run',
    lastUpdatedByToolCallId: 'call',
    reason: 'First clip',
    stateRevision: 1,
  });
});

test('a stopped run calls nothing any more', async () => {
  const { states, call } = setUp();
  // This signal is aborted from the start, so the tool must not even begin; the empty list of
  // skills below confirms that.
  const stopped = { ...caller, modelOptions: { signal: AbortSignal.abort() } };
  const read = call('loadSkill', { skillId: 'skill-index' }, stopped);
  await expect(read).rejects.toMatchObject({ name: 'AbortError' });
  expect(states.getWorkflowAgentState('canvas').loadedSkillIds).toEqual([]);
});

/**
 * The upper-case ending and the query must not hide that this is a video. Its file doesn't exist
 * here, so the review has to use the frame.
 */
const frame = { resultUrl: '/library/videos/a.MP4?t=1', reviewFrameUrl: PNG };

test.each<[string, object, ServiceAnswer, object]>([
  [
    'a verdict in the answer counts',
    { resultUrl: PNG },
    spoken('Verdict: Reroll\nReason: Blurred'),
    { verdict: 'reroll', visualReview: { status: 'completed' } },
  ],
  [
    'a verdict in bold counts too',
    frame,
    spoken('**Verdict:** fix_in_post'),
    {
      verdict: 'fix_in_post',
      visualReview: { status: 'completed_video_frame', reviewFrameUrl: PNG },
    },
  ],
  [
    'without a label somebody has to look',
    { resultUrl: PNG },
    spoken('I would keep it'),
    { verdict: 'needs_human_review', reason: 'I would keep it' },
  ],
  [
    'without a model somebody has to look',
    { resultUrl: PNG },
    { status: 500, body: 'Out of order' },
    {
      verdict: 'needs_human_review',
      visualReview: { status: 'skipped_model_unavailable', reason: 'Out of order' },
    },
  ],
])('%s', async (_name, take, answer, review) => {
  // The function is called without options and no agreement is set up, because the tool checks for
  // it before calling this.
  await using _ = await startManagedServices([answer]);
  expect(await makeModelTakeReview({ nodeId: 'node', ...take })).toMatchObject(review);
});

// The whole review is compared, so an added field such as `visualReview` would fail the test.
test('a finished generation is noted without a model', () => {
  expect(makeAutomaticTakeReview({ nodeId: 'node', resultUrl: PNG })).toEqual({
    nodeId: 'node',
    resultUrl: PNG,
    verdict: 'needs_human_review',
    reason: 'Generation completed and should be reviewed before it becomes sequence canon.',
    source: 'automatic_generation_completion',
  });
});
