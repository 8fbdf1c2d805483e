/*
 * Plays runs through a process that is killed and started again. A restart is a second assistant
 * on a copy of the first one's library, taken at that moment, while the first goes on undisturbed
 * with its own. Scripted replies stand in for the model, submitted tool results for the window,
 * and tellQueue for the canvas queue. Since runs continue by themselves, the tests poll for a
 * status before they act on it.
 */
import { expect, onTestFinished, test } from 'vitest';
import type { AgentToolResult } from '../../../shared/agent/run.ts';
import {
  type Assistant,
  type AssistantOptions,
  askAssistant,
  copyLibrary,
  type Reply,
  startAssistant,
  tokenOf,
} from '../../testing/assistant.ts';

const loadSkill: Reply = { calls: [{ id: 'skill', name: 'loadSkill' }] };
const queueNodes: Reply = { calls: [{ id: 'make', name: 'queueNodes' }] };
/**
 * The queue run and node ids match those in tellQueue, which is how a snapshot is tied to this
 * receipt.
 */
const receipt = { ok: true, queueRunId: 'queue-1', queuedNodeIds: ['n1'] } as AgentToolResult;

/**
 * Each model request takes the next reply off the list. When the list is empty the model answers
 * with plain text, which lets a run end.
 */
const play = (replies: Reply[], options: Partial<AssistantOptions> = {}) =>
  startAssistant({ reply: () => replies.shift() ?? { text: 'There it is.' }, ...options });

const until = ({ runs }: Assistant, runId: string, status: string) =>
  expect.poll(() => runs.getRun(runId)!.status).toBe(status);

/**
 * No replies are scripted, so the first model request after a restart gets the closing text.
 */
const restart = (killed: Assistant, options: Partial<AssistantOptions> = {}) =>
  play([], { libraryDir: copyLibrary(killed), ...options });

const tellQueue = ({ states }: Assistant, status: string, held = false) =>
  states.recordQueueSnapshot('boat', {
    runs: [{ runId: 'queue-1', status, nodeIds: ['n1'] }],
    jobs: [{ jobId: 'queue-1:n1', runId: 'queue-1', nodeId: 'n1', status, held }],
  });
/**
 * Events without a detail are left out, so at(-1) gives the newest detail and not the newest
 * event.
 */
const detailsOf = ({ runs }: Assistant, runId: string) =>
  runs.getRun(runId)!.events.flatMap((event) => ('detail' in event ? event.detail : []));

test('waits for what it had generated, also over a restart, for its own account only', async () => {
  const assistant = play([loadSkill, queueNodes]);
  const { runId } = await askAssistant(assistant);
  await until(assistant, runId, 'waiting_for_tool_results');
  assistant.submitNewAgentToolResult(runId, 'make', receipt);
  await until(assistant, runId, 'waiting_for_generation');
  tellQueue(assistant, 'queued', true);
  const held =
    'Generation is held in the canvas queue. Start or cancel those queued items to continue.';
  await expect.poll(() => detailsOf(assistant, runId).at(-1)).toBe(held);
  expect(await assistant.resumeNewAgentGenerationRun(runId, { idToken: tokenOf('ada') })).toEqual({
    ok: true,
    status: 'waiting_for_generation',
    resumed: true,
  });

  const next = restart(assistant);
  const resume = (idToken?: string) =>
    next.resumeNewAgentGenerationRun(runId, { idToken }).catch(({ statusCode }) => statusCode);
  // Without a token the answer is 401, before the owner is compared. Another account's token gets
  // 403, and neither changes the run.
  expect(await resume()).toBe(401);
  expect(await resume(tokenOf('grace'))).toBe(403);
  expect(next.runs.getRun(runId)?.status).toBe('waiting_for_generation');
  // Both calls are told that the run was resumed, but agentLoopActive lets only one loop start.
  // The count of one event below would show a second loop.
  expect(await Promise.all([resume(tokenOf('ada')), resume(tokenOf('ada'))])).toMatchObject([
    { resumed: true },
    { resumed: true },
  ]);
  tellQueue(next, 'done');
  await until(next, runId, 'completed');
  const observed = 'Generated media is ready. Continuing to inspect the results.';
  expect(detailsOf(next, runId).filter((detail) => detail === observed)).toHaveLength(1);
  // The run is completed and no longer waits, so there is nothing to resume and no error either.
  expect(await resume(tokenOf('ada'))).toMatchObject({ resumed: false });

  // The first assistant still waits on its own library, so its run is ended as well.
  assistant.cancelNewAgentRun(runId);
  await until(assistant, runId, 'cancelled');
});

test('a run that waits for its person gets the sign-in of its own account alone', async () => {
  const assistant = play([loadSkill, queueNodes]);
  const { runId } = await askAssistant(assistant);
  await until(assistant, runId, 'waiting_for_tool_results');
  const next = restart(assistant);
  const signInOf = () => next.runs.getRun(runId)!.modelOptions.idToken;
  await expect(
    next.resumeNewAgentGenerationRun(runId, { idToken: tokenOf('grace') }),
  ).rejects.toMatchObject({ statusCode: 403 });
  // The restarted process has the run without its token, and the refused attempt must not have
  // left one behind.
  expect(signInOf()).toBeUndefined();
  await next.resumeNewAgentGenerationRun(runId, { idToken: tokenOf('ada') });
  expect(signInOf()).toBe(tokenOf('ada'));
  // The run still needs the window's result, so it gets the token but no new loop.
  expect(next.runs.getRun(runId)!.status).toBe('waiting_for_tool_results');
  assistant.cancelNewAgentRun(runId);
});

test('a receipt that names no queue run fails its run instead of waiting for ever', async () => {
  const assistant = play([loadSkill, queueNodes]);
  const { runId } = await askAssistant(assistant);
  await until(assistant, runId, 'waiting_for_tool_results');
  // The result says ok but has no queue run, so no queue snapshot could ever be matched to it.
  assistant.submitNewAgentToolResult(runId, 'make', { ...receipt, queueRunId: undefined });
  await until(assistant, runId, 'failed');
  expect(assistant.runs.getRun(runId)?.events.at(-1)).toMatchObject({
    error: expect.stringContaining('without a queue receipt'),
  });
});

test('what a killed process left in the middle ends, and what can still go on does', async () => {
  const options = {
    limits: { firstEventMs: 90_000, idleMs: 45_000 },
    services: { heldSignIn: () => ({ idToken: tokenOf('ada') }) },
  };
  // 200 seconds ahead is more than both limits together, 90 + 45 = 135 seconds, so a stream judged
  // by its age would count as stale.
  const later = Date.now() + 200_000;
  const assistant = play([loadSkill, queueNodes]);
  const begun = await askAssistant(assistant);
  // Copied before the run reaches its tool call, so this copy holds a run that was stopped in the
  // middle of its work.
  const atStart = restart(assistant, options);
  await until(assistant, begun.runId, 'waiting_for_tool_results');
  const parked = restart(assistant, options);
  assistant.submitNewAgentToolResult(begun.runId, 'make', receipt);
  // The window hasn't heard whether its result arrived.
  const answered = restart(assistant, options);
  // Or it has, and doesn't send the result again.
  const left = restart(assistant, options);

  expect(atStart.recoverStaleModelStreams()).toBe(1);
  expect(atStart.runs.getRun(begun.runId)?.events.at(-1)).toMatchObject({
    error: expect.stringMatching(/interrupted.*Ask it to go on/),
  });

  // A run that waits for its window isn't stale, however late it is, and can still take the result
  // below.
  expect(parked.recoverStaleModelStreams(later)).toBe(0);
  // The tool failed, yet the run completes because the model answers with text afterwards.
  parked.submitNewAgentToolResult(begun.runId, 'make', { ...receipt, ok: false, error: 'Full' });
  await until(parked, begun.runId, 'completed');

  // The copy already holds this result. Sending it again is acknowledged as a duplicate, and the
  // run still goes on to its end.
  const again = answered.submitNewAgentToolResult(begun.runId, 'make', receipt);
  expect(again).toMatchObject({ ok: true, duplicate: true });
  tellQueue(answered, 'failed');
  await until(answered, begun.runId, 'completed');

  tellQueue(left, 'done');
  // Nobody resumes this run or sends a result, so the watch has to pick it up. What the watch
  // returns is called when the test ends.
  onTestFinished(left.watchForStaleRuns());
  await expect.poll(() => left.runs.getRun(begun.runId)!.status).toBe('completed');
});
