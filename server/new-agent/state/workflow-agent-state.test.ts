/*
 * Tests the stored knowledge of a canvas through the methods of its store, with real files in
 * temporary folders. Most tests open a new store, record something for the canvas 'boat', and
 * check the returned state, a later read or the folder itself. A listener on the event bus counts
 * the announced changes, which shows whether a repeated message was saved again. Queue knowledge
 * comes from two helpers, one for the window's snapshots and one for generation attempts.
 */
import {
  existsSync,
  globSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import type { GenerationJob } from '../../db/generation-jobs.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { createAgentEventBus } from '../event-bus.ts';
import { createWorkflowAgentStates } from './workflow-agent-state.ts';
import { normalizeWorkflowAgentState } from './workflow-agent-state-form.ts';

// Restores the clock here so that a failing test with fake timers doesn't affect the following
// ones.
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Passing the folder of an earlier store opens a second one that shares only the files with it.
 * The default folder is named but not created, so its existence shows that something was written.
 */
function openStates(folder = join(temporaryFolder('agent-states'), 'workflow-state')) {
  const bus = createAgentEventBus();
  const heard = vi.fn();
  bus.subscribeToQueueChanges('boat', heard);
  return { folder, heard, states: createWorkflowAgentStates({ folder, bus }) };
}

/**
 * The job ids have the form run:node, as in 'q:a', which lets snapshots, receipts and attempts
 * meet in the same job.
 */
const snapshotOf = (...jobs: { nodeId: string; status: string }[]) => ({
  runs: [{ runId: 'q' }],
  jobs: jobs.map((job) => ({ jobId: `q:${job.nodeId}`, runId: 'q', ...job })),
});

/**
 * The given fields come last, so a test can also remove a default, as with a runId of undefined.
 */
const attempt = (fields: Partial<GenerationJob> = {}): GenerationJob => ({
  jobId: 'q:a',
  workflowId: 'boat',
  nodeId: 'a',
  runId: 'q',
  attempt: 1,
  type: 'image',
  status: 'running',
  resultUrls: [],
  providerGeneration: {},
  metadata: {},
  createdAt: '2026-03-01T10:00:00.000Z',
  updatedAt: '2026-03-01T10:00:00.000Z',
  ...fields,
});

test('a canvas without a file has the default state, and asking for it writes nothing', () => {
  const { folder, states } = openStates();
  expect(states.getWorkflowAgentState('boat')).toEqual(normalizeWorkflowAgentState({}, 'boat'));
  // A blank run id and a job without a run give nothing to record, and neither does a call without
  // attempts.
  states.recordQueueSnapshot('boat', { runs: [{ runId: ' ' }], jobs: [{ jobId: 'a' }] });
  states.recordGenerationLedgerEntry('boat');
  expect(existsSync(folder)).toBe(false);
});

test('a damaged state is kept aside, and one that cannot be read is never written over', () => {
  const { folder, states } = openStates();
  states.recordLoadedSkill('boat', 'film');
  // The file is named by a hash of the canvas id, so its name is taken from the folder.
  const [name = ''] = readdirSync(folder);
  const file = join(folder, name);
  // JSON that breaks off counts as damaged: the file is copied aside and the state starts empty,
  // so 'film' is gone and only 'rain' is there.
  writeFileSync(file, '{"version": 1, "loadedSk');
  expect(states.recordLoadedSkill('boat', 'rain').loadedSkillIds).toEqual(['rain']);
  expect(globSync('*.corrupt-*', { cwd: folder })).toHaveLength(1);

  renameSync(file, `${file}.aside`);
  // A folder in the file's place makes reading fail without any damaged content, so there is
  // nothing to set aside.
  mkdirSync(file);
  const unknown = states.recordLoadedSkill('boat', 'sea');
  // The caller still gets the changed state, although it couldn't be saved.
  expect(unknown.loadedSkillIds).toEqual(['sea']);
  rmSync(file, { recursive: true });
  renameSync(`${file}.aside`, file);
  // This state was made without knowledge of 'rain'. Saving it must fail even though the file is
  // back, until a read has succeeded.
  states.saveWorkflowAgentState(unknown);
  expect(states.getWorkflowAgentState('boat').loadedSkillIds).toEqual(['rain']);
});

test('the window tells how the jobs of the assistant’s order stand, before or after its receipt', () => {
  const { states } = openStates();
  states.recordQueueSnapshot('boat', snapshotOf({ nodeId: 'a', status: 'blocked' }));
  const receipt = { runId: 'q', queuedNodeIds: ['a', 'b'], skippedNodeIds: ['c'] };
  // The receipt comes after the snapshot here. It must not set the blocked job back to queued, and
  // it adds 'b', which the window hasn't reported.
  states.recordQueueLedgerEntry('boat', { ...receipt, sourceRunId: 'run' });
  const ledger = () => states.getWorkflowAgentState('boat').queueLedger;
  const { runs, jobs } = ledger();
  expect(runs).toMatchObject([{ runId: 'q', status: 'queued', nodeIds: ['a', 'b'] }]);
  expect(jobs).toMatchObject([
    { jobId: 'q:a', status: 'blocked', sourceRunId: 'run' },
    { jobId: 'q:b', status: 'queued', sourceRunId: 'run' },
  ]);

  // This snapshot leaves out 'a', which stays blocked. One blocked and one finished job make the
  // run failed, and the skipped nodes of the receipt are kept.
  states.recordQueueSnapshot('boat', snapshotOf({ nodeId: 'b', status: 'done' }));
  expect(ledger()).toMatchObject({
    runs: [{ status: 'failed', skippedNodeIds: ['c'] }],
    jobs: [{ status: 'blocked' }, { status: 'done', queueRuntimeStatus: 'done' }],
  });
});

test('each attempt to generate is told once, however often it is told', () => {
  const { heard, states } = openStates();
  states.recordQueueSnapshot('boat', snapshotOf({ nodeId: 'a', status: 'running' }));
  // Clearing the listener first makes saves the number of announcements from this call alone.
  const tell = (...attempts: GenerationJob[]) => {
    heard.mockClear();
    const { stateMachine, queueLedger } = states.recordGenerationLedgerEntry('boat', ...attempts);
    const { jobs, runs } = queueLedger;
    return { saves: heard.mock.calls.length, phase: stateMachine.phase, jobs, runs };
  };
  const second = (time: number) => `2026-03-01T10:00:0${time}.000Z`;
  const first = attempt({ jobId: 'q:a:variation:1', phase: 'generating' });
  expect(tell(first)).toMatchObject({ saves: 1, phase: 'generation_updated' });
  // A provider that is asked again returns the same state.
  expect(tell({ ...first, updatedAt: second(1) }).saves).toBe(0);

  const done = { status: 'succeeded', resultUrl: '/library/images/a.png' } as const;
  const other = attempt({ ...done, jobId: 'q:a:variation:2', updatedAt: second(3) });
  // Both variations belong to one order, so there is still one job, now with the id of the second
  // variation. The window's own status stays 'running' beside the result.
  expect(tell(other)).toMatchObject({
    saves: 1,
    phase: 'generation_completed',
    runs: [{ status: 'done', nodeIds: ['a'] }],
    jobs: [{ jobId: 'q:a:variation:2', queueRuntimeStatus: 'running', ...done, status: 'done' }],
  });
  // All three are old news: two have earlier times than the last recorded attempt, and the third
  // is that attempt itself.
  expect(tell(first, { ...first, ...done, updatedAt: second(2) }, other).saves).toBe(0);

  // An attempt without a run gets a run of its own, named after its job: 'generation:x'.
  const alone = attempt({ jobId: 'x', nodeId: 'b', runId: undefined, status: 'failed' });
  const refused = { ...alone, errorMessage: 'No.' };
  // Two attempts in one call are saved once. The empty objects stand for the run 'q' and the run
  // of 'y', since the lengths of the lists must match.
  expect(tell(refused, attempt({ ...refused, jobId: 'y', nodeId: 'c' }))).toMatchObject({
    saves: 1,
    phase: 'generation_failed',
    runs: [{}, { runId: 'generation:x', origin: 'generation', status: 'failed' }, {}],
  });
});

test('what was generated long ago is forgotten, and stays so when it is told again', () => {
  const { states } = openStates();
  // The runs end one minute apart, so the index also gives their age: 0 is the oldest.
  const old = Array.from({ length: 250 }, (_, index) => {
    const updatedAt = new Date(Date.UTC(2026, 2, 1, 0, index)).toISOString();
    return attempt({ jobId: `${index}`, runId: `${index}`, status: 'succeeded', updatedAt });
  });
  // Older than all the others but still running, so it must not be forgotten.
  const waiting = attempt({ runId: 'waiting', jobId: 'w', updatedAt: '2026-01-01T00:00:00.000Z' });
  const state = states.recordGenerationLedgerEntry('boat', waiting, ...old);
  const { runs, jobs, events } = state.queueLedger;
  // The 200 newest finished runs and the waiting one make 201. Runs 0 to 49 are gone, so '50'
  // follows 'waiting'.
  expect([runs.length, jobs.length, events.length]).toEqual([201, 201, 200]);
  expect(runs.map(({ runId }) => runId).slice(0, 2)).toEqual(['waiting', '50']);
  // Each of the 251 attempts raised the revision, but only the last 100 transitions are kept.
  expect(state.stateMachine).toMatchObject({ revision: 251, transitions: { length: 100 } });
  // The forgotten runs are told again here. They must neither return nor raise the revision.
  expect(states.recordGenerationLedgerEntry('boat', waiting, ...old)).toEqual(state);
});

test('a result is noted once, and looked at as often as anybody likes', () => {
  const { states } = openStates();
  const take = { nodeId: 'a', resultUrl: '/library/images/a.png' };
  const automatic = { ...take, source: 'automatic_generation_completion' };
  const { stateMachine } = states.recordTakeReview('boat', { ...automatic, prompt: 'Rain' });
  states.recordTakeReview('boat', { ...take, source: 'model', verdict: 'keep' });
  // Source, node and result are the same as in the first review, so this one replaces it and moves
  // to the end. The prompt is carried over, since the new review has none.
  const { takeReviews } = states.recordTakeReview('boat', { ...automatic, reason: 'Again' });
  expect(takeReviews).toMatchObject([
    { source: 'model', verdict: 'keep' },
    { ...automatic, prompt: 'Rain', reason: 'Again', verdict: 'needs_human_review' },
  ]);
  // The two later calls together raise the revision by one, so a repeated review isn't counted as
  // a change.
  expect(states.getWorkflowAgentState('boat').stateMachine.revision).toBe(
    stateMachine.revision + 1,
  );
});

test('capsules count their changes, whatever the project is called', () => {
  const { states } = openStates();
  // The first two names exist on every plain object, so a careless lookup would find something
  // that is no capsule. The third has to be trimmed.
  for (const projectId of ['__proto__', 'constructor', ' film ']) {
    states.upsertVideoProjectState('boat', projectId, { currentClipId: 'one', hero: 'boat' });
    // Fields that aren't given are kept, such as hero, and a projectId among the fields doesn't
    // move the capsule to another key.
    const { videoProjects } = states.upsertVideoProjectState('boat', projectId, {
      currentClipId: 'two',
      projectId: 'other',
    });
    expect(Object.entries(videoProjects).at(-1)).toEqual([
      projectId.trim(),
      expect.objectContaining({ currentClipId: 'two', hero: 'boat', stateRevision: 2 }),
    ]);
  }
});

test('the cursor of a stream waits for the next change, or for a few seconds', () => {
  vi.useFakeTimers();
  const { folder, heard, states } = openStates();
  // Reads through a second store, which can't see cursors that are only in the first one's memory.
  const stored = () =>
    openStates(folder).states.getWorkflowAgentState('boat').streamRecovery.lastReplayEventIds;
  // A hundred events start one timer, and only the last of them is written.
  for (let event = 1; event <= 100; event += 1)
    states.recordReplayCursor('boat', 'run', `${event}`);
  expect(existsSync(folder)).toBe(false);
  vi.advanceTimersByTime(5000);
  expect(stored()).toEqual({ run: '100' });
  // A cursor that is written by the timer is not announced as a change of the queue.
  expect(heard).not.toHaveBeenCalled();
  states.recordReplayCursor('boat', 'run', '101');
  // Another change takes the waiting cursor with it, so no time has to pass here.
  states.recordLoadedSkill('boat', 'film');
  expect(stored()).toEqual({ run: '101' });
});

test('a new conversation forgets what the last one was about, not the canvas', () => {
  const { states } = openStates();
  // The first two are the same edge in different forms, and the last leads from a node to itself,
  // so two edges remain.
  const edges = [
    { parentId: 'a', childId: 'b' },
    { source: 'a', target: 'b' },
    { source: { nodeId: 'b' }, target: { nodeId: 'c' } },
    { source: 'a', target: 'a' },
  ];
  const failedTools = [{ error: 'User rejected this tool call' }, { error: 'No such node' }];
  const evidence = { graphEdges: edges, failedTools, createdNodeIds: { hero: 'a', lost: 3 } };
  const state = normalizeWorkflowAgentState({ activeGoal: 'A film', evidence, own: 1 }, 'boat');
  expect(states.saveWorkflowAgentState(state)).toMatchObject({
    activeGoal: 'A film',
    own: 1,
    evidence: {
      createdNodeIds: { hero: 'a' },
      failedTools: [{ error: 'No such node' }],
      graphEdges: [
        { sourceId: 'a', targetId: 'b' },
        { sourceId: 'b', targetId: 'c' },
      ],
    },
  });
  states.recordQueueLedgerEntry('boat', { runId: 'q', queuedNodeIds: ['a'] });
  // The queued job survives because it belongs to the canvas. The phase returns to idle, but the
  // revision goes on counting instead of starting again at 0.
  expect(states.resetWorkflowAgentConversationState('boat')).toMatchObject({
    activeGoal: '',
    loadedSkillIds: [],
    evidence: { createdNodeIds: {}, graphEdges: [] },
    stateMachine: { phase: 'idle', revision: 2 },
    queueLedger: { jobs: [{ nodeId: 'a' }] },
  });
});

test('runs that an earlier process left behind are noted once', () => {
  const { states } = openStates();
  const run = (runId: string, workflowId = 'boat') => ({ runId, workflowId });
  // Only 'one' belongs to this canvas: 'two' is from another, and 'three' names none.
  states.recordHydratedRuns([run('one'), run('two', 'sea'), run('three', '')]);
  states.recordHydratedRuns([run('one'), run('four')]);
  const { streamRecovery, stateMachine } = states.getWorkflowAgentState('boat');
  expect(streamRecovery.hydratedRunIds).toEqual(['one', 'four']);
  // Each of the two calls brought one new run for this canvas, hence revision 2. The repeated
  // 'one' adds nothing.
  expect(stateMachine).toMatchObject({ phase: 'recovering', revision: 2 });
});
