/*
 * Plays random steps of a person, an assistant and an unreliable connection, and checks the canvas
 * after each one. The invented replies ask for canvas calls, and onExecute notes each call that is
 * carried out and collects what should not have happened. In parallel the test remembers what the
 * person last did to each node, and the canvas has to agree with it. At the end the connection is
 * made calm and the runs still active are played out, so that one which can no longer finish is
 * found.
 */
import { expect, test } from 'vitest';
import type { Reply } from '../server/testing/assistant.ts';
import { isFinishedRunStatus } from '../shared/agent/run.ts';
import type { WorkflowNode } from '../shared/workflow-node.ts';
import { createCanvas } from '../src/document/store.ts';
import { type AssistantWindow, createAssistantWorld, pause } from './kit/assistant-world.ts';
import { makeNode } from './kit/make-node.ts';
import { chooseSeeds, createRandom, type Random } from './kit/random.ts';
import { expectValidCanvas } from './kit/valid-canvas.ts';
import { playWithoutWaiting } from './kit/without-waiting.ts';

const seeds = chooseSeeds('MORLAVEX_RANDOM_ASSISTANTS', 10);
const STEPS = 150;
const PROJECTS = ['boat', 'rain'];

playWithoutWaiting();

test.each(seeds)(
  'whatever person, assistant and connection do, each call is done once (%i)',
  (seed) => playOnce(createRandom(seed)),
);

/**
 * Holds the parts of a call's input that the test looks at. Tools without them fall back to empty
 * lists.
 */
interface Asked {
  updates?: { target: { nodeId: string }; patch: object }[];
  targets?: { nodeId: string }[];
}

async function playOnce(random: Random) {
  const { pick, chance, between } = random;
  // Faults are collected and not thrown inside the callbacks, where the caller might catch them.
  // check reports them after the step.
  const faults: string[] = [];
  const mode = pick(['request', 'request', 'auto'] as const);
  /** By run and call: what the person has allowed. */
  const allowed = new Set<string>();
  // Runs that the person has left or stopped. A call carried out for one of them afterwards is a
  // fault.
  const stopped = new Set<string>();
  /** What the person did last to each node. */
  const own = new Map<string, Partial<WorkflowNode>>();
  const done = new Set<string>();
  /** Where the window ends before it has saved a change, the next one makes it again. */
  const unsaved = new Set<string>();
  let count = 0;
  const next = (word: string) => `${word} ${++count}`;

  const world = createAssistantWorld(random, {
    async reply({ headers, forcedTool }): Promise<Reply> {
      const runId = headers!['x-morlavex-generation-id']!;
      await pause(between(5, 300));
      // The counter makes each id unique within the test, and the place tells the calls of one
      // reply apart: 'ab12-7-0' and 'ab12-8-1'.
      const id = (place: number) => `${runId.slice(0, 4)}-${++count}-${place}`;
      if (forcedTool) return { calls: [{ id: id(0), name: forcedTool }] };
      // A draw of 0 gives a reply without calls, which can even lack text.
      const calls = [0, 1, 2].slice(0, pick([0, 1, 1, 2, 3]));
      return {
        text: chance(0.7) ? next('So it is.') : '',
        calls: calls.map((place) => ({ id: id(place), ...inventCall() })),
      };
    },
    onKeep: () => unsaved.clear(),
    onExecute({ toolCallId, toolName, input }, runId) {
      const key = `${runId} ${toolCallId}`;
      if (stopped.has(runId)) faults.push(`${toolName} after its run was stopped`);
      // Deleting and generating need the person's consent in 'request' mode. In 'auto' mode, and
      // for the other tools, none is expected.
      const asks = toolName === 'deleteNodes' || toolName === 'queueNodes';
      const isUnasked = asks && mode === 'request' && !allowed.has(key);
      // Tested before the key is added, or else the first execution would already count as the
      // second.
      if (done.has(key)) faults.push(`${toolName} twice`);
      done.add(key);
      unsaved.add(key);
      const { updates = [], targets = [] } = input as Asked;
      // A deleted node can no longer show what the person did to it, so that expectation goes with
      // it.
      for (const { nodeId } of toolName === 'deleteNodes' ? targets : []) own.delete(nodeId);
      for (const { target, patch } of updates) {
        if (Object.keys(patch).join() !== 'prompt') faults.push('a change that nobody asked for');
        // The assistant's prompt replaces the person's, but a position must survive: from {
        // prompt, x, y } the expectation { x, y } remains.
        const { prompt: _, ...rest } = own.get(target.nodeId) ?? {};
        own.set(target.nodeId, rest);
      }
      // Called with the outcome. An unasked call is a fault only if it succeeded, since being
      // refused is what should happen to it.
      return ({ ok }) => void (ok && isUnasked && faults.push(`${toolName} unasked`));
    },
  });
  for (const id of PROJECTS) {
    const { edit, getDocument } = createCanvas();
    // The ids contain the name of the project, such as 'boat-1', by which check notices a node
    // that has strayed into the other one.
    edit({
      kind: 'add',
      nodes: [1, 2].map((n) => makeNode(`${id}-${n}`, 'Image', { prompt: 'A' })),
    });
    world.disk.set(id, getDocument());
  }
  // A restart replaces this variable. The helpers below read it at each call, so they follow to
  // the new window.
  let window: AssistantWindow = await world.openWindow('boat');
  window.assistant.store.setState({ toolPermissionMode: mode });
  const nodes = () => window.canvas.getState().nodes;
  // On an empty canvas this gives an id that no node has, so calls and changes with a missing
  // target are tried as well.
  const anyId = () => pick(nodes())?.id ?? 'none';
  const state = () => window.assistant.store.getState();

  function inventCall() {
    const target = { nodeId: anyId() };
    const name = pick(['createNodes', 'updateNodes', 'connectNodes', 'deleteNodes', 'queueNodes']);
    const position = { x: 0, y: 0 };
    const inputs: Record<string, object> = {
      createNodes: {
        nodes: [1, 2].map(() => ({ clientRef: next('c'), type: 'Image', prompt: 'B', position })),
      },
      updateNodes: { updates: [{ nodeType: 'Image', target, patch: { prompt: next('Fog') } }] },
      connectNodes: { connections: [{ source: { nodeId: anyId() }, target }] },
      deleteNodes: { targets: [target] },
      queueNodes: { targets: [target], mode: pick(['targets_only', 'dependency_graph']) },
    };
    return { name, input: inputs[name] };
  }

  // Has to come before the run is cancelled or replaced, while the state still names it.
  const leaveRun = () => {
    const { run } = state();
    if (run) stopped.add(run.runId);
  };
  const person = {
    write() {
      const id = anyId();
      const prompt = next('Person');
      window.canvas.edit({ kind: 'patch', id, patch: { prompt } });
      own.set(id, { ...own.get(id), prompt });
    },
    move() {
      const id = anyId();
      window.canvas.edit({ kind: 'move', ids: [id], dx: between(-900, 900), dy: 9 });
      // The position is read back from the canvas after the move. For a missing node the zeros do
      // no harm, because check looks only at nodes that exist.
      const { x, y } = window.canvas.getNode(id) ?? { x: 0, y: 0 };
      own.set(id, { ...own.get(id), x, y });
    },
    remove() {
      const id = anyId();
      window.canvas.edit({ kind: 'remove', ids: [id] });
      own.delete(id);
    },
    // An undo can take back any earlier change, so all expectations are dropped if it did
    // something.
    undo: () => void (window.canvas.undo() && own.clear()),
    generate: () => void window.queue.requestNodes([anyId()]),
    say: () => void window.assistant.sendAgentMessage({ text: next('A boat'), attachments: [] }),
    answer() {
      const card = pick(state().toolCards.filter(({ status }) => status === 'approval'));
      if (!card) return;
      if (chance(0.3)) return void window.assistant.rejectToolCall(card.toolCall);
      // Consent is noted before the call starts, since onExecute may run straight away and would
      // otherwise report it as unasked.
      allowed.add(`${card.runId} ${card.toolCall.toolCallId}`);
      void window.assistant.runCanvasToolCall(card.toolCall);
    },
    stop() {
      leaveRun();
      window.assistant.cancelRun();
    },
    beginAnew() {
      leaveRun();
      window.assistant.startNewConversation();
    },
    reopen() {
      const { runs } = world.backend();
      const [newest, ...others] = runs.listRuns({ workflowId: window.workflowId() }).reverse();
      const run = pick([newest, newest, ...others]);
      if (run) void window.assistant.openSavedConversation(run);
    },
    async openProject() {
      // What was asked can still be answered when the project is open again.
      const isAsking = state().toolCards.some(({ status }) => status === 'approval');
      // A run that waits for an answer is not counted as stopped, and its calls may still be
      // carried out later.
      if (!isAsking) leaveRun();
      await window.openProject(pick(PROJECTS));
    },
    async restart() {
      const id = window.workflowId();
      window.close();
      // Calls whose changes were not saved may be made again by the next window, so they are
      // forgotten before it opens.
      for (const key of unsaved) done.delete(key);
      window = await world.openWindow(id);
      window.assistant.store.setState({ toolPermissionMode: mode });
      void window.assistant.openNewestConversation();
    },
  };
  // The person draws from this list in 85% of their turns, and two of its five entries answer a
  // waiting call.
  const usual = ['write', 'move', 'say', 'answer', 'answer'] as const;
  const rare = [
    'remove',
    'undo',
    'generate',
    'stop',
    'beginAnew',
    'reopen',
    'reopen',
    'openProject',
    'restart',
  ] as const;

  const finish = async () => {
    const jobId = pick(world.provider.underWay());
    if (jobId) await world.provider.finish(jobId, pick(['success', 'success', 'error']));
  };

  function check() {
    expect(faults).toEqual([]);
    expectValidCanvas(window.canvas.getDocument());
    const here = window.workflowId();
    for (const node of nodes()) {
      // Nodes with an id that begins with 'agent-' do not carry the project's name and are left
      // out of this check.
      if (!node.id.startsWith('agent-')) expect(node.id).toContain(here);
      // Compares just the fields that the person touched last. A node without an entry matches
      // anything.
      expect(node, `what the person did to ${node.id}`).toMatchObject(own.get(node.id) ?? {});
    }
  }

  for (let step = 0; step < STEPS; step += 1) {
    await pause(between(0, 250));
    // Of 100 steps about 30 finish a job and 1 or 2 kill the backend (2% of the other 70). The
    // rest belong to the person.
    if (chance(0.3)) await finish();
    else if (chance(0.02)) world.killBackend();
    else await person[pick(chance(0.85) ? usual : rare)]();
    check();
  }

  world.isRough = false;
  for (const id of PROJECTS) {
    await window.openProject(id);
    const { runs } = world.backend();
    // Only runs of the open project are continued, because their calls need its canvas.
    for (const active of runs.activeRuns().filter(({ workflowId }) => workflowId === id)) {
      const run = () => runs.getRun(active.runId)!;
      await window.assistant.openSavedConversation(active);
      for (let turns = 0; !isFinishedRunStatus(run().status); turns += 1) {
        if (turns > 600)
          throw new Error(
            `A run is stuck: ${run().status} ${JSON.stringify(run().events.slice(-3))}`,
          );
        await pause(500);
        // A run can be waiting for consent or for a generation, so each turn offers both. Without
        // them the loop would reach its limit on a healthy run.
        person.answer();
        await finish();
        check();
      }
    }
  }
}
