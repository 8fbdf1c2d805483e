/*
 * Plays many runs at once with a random model, random delays and a random window for each run, and
 * checks rules that must hold in whatever order things happen. `createModel` answers the requests,
 * `createWindow` answers tool calls and moves generations along, and `checkEnd` examines the
 * events once a run is over. The second test also replaces the assistant three times, each time
 * continuing from a copy of the previous library.
 */
import { setImmediate as turn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import {
  type AgentRunEvent,
  type AgentToolResult,
  isFinishedRunStatus,
} from '../../../shared/agent/run.ts';
import { createRandom, type Random } from '../../../tests/kit/random.ts';
import {
  type Assistant,
  askAssistant,
  copyLibrary,
  type Reply,
  startAssistant,
  tokenOf,
} from '../../testing/assistant.ts';
import type { ModelRequest } from '../model-parts.ts';

const RUNS = 40;
const TOOLS = ['createNodes', 'deleteNodes', 'queueNodes', 'read_image', 'createNodes'];
const signIn = { idToken: tokenOf('ada') };

/**
 * Waits for a random number of rounds, 0.7 / 0.3 or about 2.3 on average. Awaiting null only lets
 * other promises continue, while `turn` lets the event loop move on, so both kinds of interleaving
 * occur.
 */
async function dawdle({ chance }: Random) {
  while (chance(0.7)) await (chance(0.5) ? null : turn());
}

/**
 * A model that calls random tools, says something or nothing, and sometimes loses its connection.
 */
function createModel(name: string) {
  const steps = new Map<string, number>();
  const randoms = new Map<string, Random>();
  // The runs whose request is being answered at the moment. A second request for the same run
  // during the delay below would find its id here and fail the test.
  const busy = new Set<string>();

  return async function reply({ headers, messages, forcedTool }: ModelRequest): Promise<Reply> {
    const runId = headers!['x-morlavex-generation-id']!;
    const step = (steps.get(runId) ?? 0) + 1;
    steps.set(runId, step);
    // Each run gets a generator of its own at its first request. The windows use the seeds 0 to
    // 39, so the first run seen here gets 40, the next 41, and no model repeats the sequence of a
    // window.
    const random = randoms.get(runId) ?? createRandom(RUNS + randoms.size);
    randoms.set(runId, random);
    const { chance, pick } = random;
    expect(busy.has(runId), 'one step at a time').toBe(false);
    busy.add(runId);
    // Counts the parts of all messages with one role. Plain text messages are skipped, so equal
    // numbers for 'assistant' and 'tool' mean that there are as many results as calls in the
    // request.
    const listed = (wanted: string) =>
      messages.flatMap(({ role, content }) =>
        role === wanted && typeof content !== 'string' ? content.map(() => role) : [],
      );
    expect(listed('tool')).toHaveLength(listed('assistant').length);
    await dawdle(random);
    // Has to come before the random failure, or the run would stay marked as busy after an error.
    busy.delete(runId);
    if (chance(0.03)) throw new Error('socket hang up');
    // The name of the model is part of the id because `steps` starts from nothing in each new
    // assistant. Without it, the first step after a restart could repeat the id of a call made
    // before.
    const idOf = (call: number) => [name, runId, step, call].join('-');
    if (forcedTool) return { calls: [{ id: idOf(0), name: forcedTool }] };
    // One pick in the list of five is 0, so a reply may have no calls and, with an empty text, say
    // nothing whatsoever.
    return {
      text: chance(0.5) ? 'There it is.' : '',
      calls: [0, 1, 2].slice(0, pick([0, 1, 1, 2, 3])).map((call) => ({
        id: idOf(call),
        name: pick(TOOLS),
        ...(chance(0.1) && { invalid: true as const }),
      })),
    };
  };
}

const start = (name: string, libraryDir?: string) =>
  startAssistant({
    reply: createModel(name),
    libraryDir,
    services: { heldSignIn: () => signIn },
    limits: { firstEventMs: 90_000, idleMs: 45_000 },
    async executeServerNewAgentTool(_caller, { toolCallId, toolName }) {
      await dawdle(createRandom(toolCallId.length));
      return { ok: true, toolCallId, toolName };
    },
  });

/**
 * A window with a user and a queue. They answer in random order, late or twice, and stop runs at
 * random.
 */
function createWindow(runId: string, seed: number) {
  const random = createRandom(seed);
  const { chance, pick } = random;
  /** Does only what is necessary to finish. */
  const isTidy = seed % 2 === 0;
  // These three outlive a single `play`, so a window keeps its open calls and unfinished jobs when
  // the assistant is replaced.
  const open = new Map<string, string>();
  const answered: string[] = [];
  const making: { queueRunId: string; nodeId: string }[] = [];

  function answerCall(assistant: Assistant) {
    const [toolCallId, toolName] = pick([...open]);
    open.delete(toolCallId);
    answered.push(toolCallId);
    // Two of the six texts are errors, one of them a refusal by the user; the empty ones stand for
    // success.
    const error = pick(['User rejected this tool call', 'No such node', '', '', '', '']);
    const result: AgentToolResult = { ok: !error, toolCallId, toolName, error };
    // An accepted order starts a job that `moveGeneration` will later bring to an end.
    if (toolName === 'queueNodes' && result.ok) {
      const job = { queueRunId: `queue-${toolCallId}`, nodeId: `node-${toolCallId}` };
      making.push(job);
      Object.assign(result, { queueRunId: job.queueRunId, queuedNodeIds: [job.nodeId] });
    }
    const told = assistant.submitNewAgentToolResult(runId, toolCallId, result);
    expect(told).toMatchObject({ ok: true });
  }

  function moveGeneration({ states }: Assistant) {
    const job = pick(making);
    const { queueRunId, nodeId } = job;
    const status = pick(['queued', 'running', 'done', 'done', 'failed', 'cancelled']);
    const jobId = `${queueRunId}:${nodeId}`;
    states.recordQueueSnapshot('boat', {
      runs: [{ runId: queueRunId, status, nodeIds: [nodeId] }],
      jobs: [{ jobId, runId: queueRunId, nodeId, status, held: chance(0.3) }],
    });
    // The job stays in the list while it is queued or running, so it may be reported several times
    // and even go back from running to queued.
    if (!['queued', 'running'].includes(status)) making.splice(making.indexOf(job), 1);
  }

  function interfere(assistant: Assistant) {
    if (answered.length && chance(0.2)) {
      // Differs from the first answer on purpose: whatever it contains, it must be acknowledged as
      // a duplicate.
      const again = { ok: true, toolCallId: '', toolName: '' };
      const told = assistant.submitNewAgentToolResult(runId, pick(answered), again);
      expect(told).toMatchObject({ ok: true, duplicate: true });
    }
    // Resuming at an unsuitable moment may be rejected. That is ignored here, since only the end
    // of the run is judged.
    if (chance(0.1)) assistant.resumeNewAgentGenerationRun(runId, signIn).catch(() => {});
    if (chance(0.01)) assistant.cancelNewAgentRun(runId);
  }

  /** Continues until the run or its process has ended. */
  async function play(assistant: Assistant, isKilled = () => false) {
    const run = assistant.runs.getRun(runId)!;
    // Picks up calls that were announced before this subscription, such as those of a run loaded
    // after a restart.
    for (const { toolCallId, toolName } of run.pendingToolCalls.values()) {
      open.set(toolCallId, toolName);
    }
    const isOver = () => isKilled() || isFinishedRunStatus(run.status);
    const unsubscribe = assistant.bus.subscribeToRunEvents(runId, (event) => {
      if (isKilled()) return;
      if (event.type === 'tool_call' && event.frontendExecuted) {
        open.set(event.toolCallId, event.toolName);
      }
      // The result may arrive before the run has begun to wait for it.
      while (event.type === 'awaiting_tool_results' && open.size && chance(0.7)) {
        answerCall(assistant);
      }
    });
    for (let turns = 0; !isOver(); turns++) {
      // Makes a run that no longer moves fail with its status, where the loop would otherwise go
      // on forever.
      expect(turns, `is stuck: ${run.status}`).toBeLessThan(5000);
      if (open.size && chance(0.5)) answerCall(assistant);
      if (making.length && chance(0.4)) moveGeneration(assistant);
      if (!isTidy) interfere(assistant);
      await dawdle(random);
      await turn();
    }
    unsubscribe();
  }
  return { runId, open, play };
}

const openWindows = (assistant: Assistant) =>
  Promise.all(
    Array.from({ length: RUNS }, async (_, seed) =>
      createWindow((await askAssistant(assistant)).runId, seed),
    ),
  );

const ENDS: readonly AgentRunEvent['type'][] = ['run_completed', 'run_error', 'run_cancelled'];

function checkEnd({ runs, submitNewAgentToolResult }: Assistant, runId: string, late: string[]) {
  const { events, status, continuationSteps } = runs.getRun(runId)!;
  // Answers that come after the end must be refused with the final status.
  for (const toolCallId of late) {
    const answer = submitNewAgentToolResult(runId, toolCallId, {} as AgentToolResult);
    expect(answer).toEqual({ ok: false, error: `Run is ${status}` });
  }
  // Proves two things at once: there is exactly one ending event, and nothing follows it.
  expect(events.filter(({ type }) => ENDS.includes(type))).toEqual([events.at(-1)]);
  const idsOf = (type: 'tool_call' | 'tool_result') =>
    events.flatMap((event) => (event.type === type ? event.toolCallId : [])).sort();
  const results = idsOf('tool_result');
  expect(new Set(results).size).toBe(results.length);
  // Only a completed run must have a result for each call. One that failed or was cancelled may
  // leave calls open, but still may not have two results for one call.
  if (status === 'completed') expect(results).toEqual(idsOf('tool_call'));
  expect(continuationSteps).toBeLessThanOrEqual(12);
  return status;
}

test('whatever model, person and queue do, each call is answered once and each run ends once', async () => {
  const assistant = start('a');
  const windows = await openWindows(assistant);
  await Promise.all(windows.map(({ play }) => play(assistant)));
  await turn();
  const ends = windows.map(({ runId, open }) => checkEnd(assistant, runId, [...open.keys()]));
  // All three ends have to occur among the forty runs, or the random choices would have left one
  // of them untested.
  expect(new Set(ends)).toEqual(new Set(['completed', 'failed', 'cancelled']));
});

test('the same holds when the process is killed again and again', async () => {
  let assistant = start('a');
  const windows = await openWindows(assistant);
  for (const name of ['b', 'c', 'd']) {
    let isKilled = false;
    const killed = assistant;
    const playing = windows.map(({ play }) => play(killed, () => isKilled));
    for (let turns = 0; turns < 8; turns++) await turn();
    // The order matters. The windows stop reacting first, then the library is copied, and only
    // then are the old runs cancelled, so the cancellations do not get into the copy that the next
    // assistant starts from.
    isKilled = true;
    assistant = start(name, copyLibrary(killed));
    for (const { runId } of windows) killed.cancelNewAgentRun(runId);
    await Promise.all(playing);
  }
  const waiting = assistant.runs.activeRuns().map(({ status }) => status);
  // At least two different statuses must be found, so that the runs were not all interrupted at
  // the same kind of point.
  expect(new Set(waiting).size).toBeGreaterThan(1);
  // Runs that were interrupted in a step have failed, and the window answers the others.
  assistant.recoverStaleModelStreams(Date.now() + 200_000);
  for (const { runId } of windows) await assistant.resumeNewAgentGenerationRun(runId, signIn);
  await Promise.all(windows.map(({ play }) => play(assistant)));
  for (const { runId, open } of windows) checkEnd(assistant, runId, [...open.keys()]);
});
