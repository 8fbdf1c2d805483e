/*
 * Plays random sessions against the queue, with a simulated provider, and checks rules that must
 * hold whatever the order of events. Each seed builds a small graph, then takes forty random steps
 * such as queueing, finishing, deleting, cancelling or reopening, with a check after each one.
 * Then the provider's work is drained, the jobs still waiting must have a sound reason, and
 * cancelling the queue must leave nothing live. The steps share the current window, which a
 * restart replaces, and the set of accepted job ids, which only grows.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { chooseSeeds, createRandom } from '../../tests/kit/random.ts';
import { indexNodes } from '../document/node-index.ts';
import { getRunStatus, isLive } from './queue-job.ts';
import { describeWait } from './queue-waits.ts';
import { asSaved, openWindow } from './testing.ts';

const seeds = chooseSeeds('QUEUE_TEST_ROUNDS', 30);
const STEPS = 40;

beforeEach(() => {
  vi.spyOn(console, 'debug').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
});

function createDice(seed: number) {
  const random = createRandom(seed);
  return {
    ...random,
    // Draws once per item, so the result keeps the order of the items and may be empty.
    some: <Item>(items: readonly Item[], share: number) => items.filter(() => random.chance(share)),
  };
}

type Dice = ReturnType<typeof createDice>;

function buildNodes({ chance, pick, some }: Dice) {
  // Parents are drawn from the nodes built so far, so the graph has no cycles and n0 has no
  // parent.
  const nodes: WorkflowNode[] = [];
  for (let index = 0; index < 14; index += 1) {
    const type = pick(['Image', 'Image', 'Video', 'Text'] as const)!;
    const isMade = type !== 'Text' && chance(0.2);
    nodes.push(
      makeNode(`n${index}`, type, {
        prompt: chance(0.8) ? `n${index}` : '',
        parentIds: some(nodes, 0.15).map(({ id }) => id),
        ...(isMade && { status: 'success', resultUrl: `/old-${index}.png` }),
      }),
    );
  }
  return nodes;
}

// The time limit grows with the number of seeds: 30 of them give 10,000 + 30 × 500 = 25,000 ms. A
// failure is rethrown with its seed in the message, which tells which session to repeat.
test(
  'whatever happens on the way, every run ends, nothing is paid twice and nobody waits for ever',
  async () => {
    for (const seed of seeds) {
      await runOnce(createDice(seed)).catch((error) => {
        throw new Error(`Seed ${seed}: ${error.message}`, { cause: error });
      });
    }
  },
  10_000 + seeds.length * 500,
);

async function runOnce(dice: Dice) {
  const { chance, pick, some } = dice;
  let open = await openWindow(buildNodes(dice));
  // Taken once and handed to each later window, so that orders under way and the saved queue
  // outlast a restart.
  const { provider, storage } = open;
  const accepted = new Set<string>();
  const ids = () => open.canvas.getState().nodes.map(({ id }) => id);

  const steps = {
    queue() {
      const { ok, runId, enqueuedNodeIds } = open.queue.triggerQueue({
        targetNodeIds: some(ids(), 0.3),
        mode: pick(['auto', 'dependency_graph'])!,
        autoStart: chance(0.9),
        failurePolicy: pick(['halt_dependents', 'halt_dependents', 'continue_independent']),
      });
      // Job ids have the form run:node, so the ids can be put together here and compared with the
      // provider's in the check.
      if (ok) for (const id of enqueuedNodeIds) accepted.add(`${runId}:${id}`);
    },
    async finish() {
      const jobId = pick(provider.underWay());
      const outcome = pick(['success', 'success', 'success', 'error', 'thrown'] as const);
      if (jobId) await provider.finish(jobId, outcome);
    },
    remove: () => open.canvas.edit({ kind: 'remove', ids: some(ids(), 0.08) }),
    undo: () => void open.canvas.undo(),
    write() {
      const id = pick(ids());
      if (id) open.canvas.edit({ kind: 'patch', id, patch: { prompt: String(accepted.size) } });
    },
    tryAgain() {
      const id = pick(ids().filter((one) => open.node(one).status === 'error'));
      // Must be read before the request: the jobs that are new afterwards are the ones it created,
      // inputs made first included.
      const known = new Set(open.jobs().map(({ jobId }) => jobId));
      if (id) open.queue.requestNodes([id]);
      for (const { jobId } of open.jobs()) if (!known.has(jobId)) accepted.add(jobId);
    },
    cancelNode: () => open.queue.cancelQueueNode(pick(ids()) ?? ''),
    cancelRun: () => open.queue.cancelQueueRun(pick(open.jobs())?.runId ?? ''),
    async restart() {
      // Read before closing, because the next window starts from these nodes.
      const { nodes } = open.canvas.getState();
      open.queue.close();
      // The project opens from its last save or from the draft of unsaved changes.
      open = await openWindow(chance(0.5) ? asSaved(nodes) : nodes, { provider, storage });
    },
    async visitOther() {
      // Taken before the switch, since the canvas shows the other project's nodes in between.
      const nodes = asSaved(open.canvas.getState().nodes);
      await open.open([makeNode('elsewhere')], 'other');
      await open.open(nodes, 'w');
    },
  };
  const names = Object.keys(steps) as (keyof typeof steps)[];
  // With even picks, finishing gets 0.6 × 3/4 + 0.4 × 1/10 = 0.49 of the steps, queueing 0.19 and
  // each of the other eight 0.04. Without this weight, few jobs would get far enough to have
  // dependents start.
  const usual = ['queue', 'finish', 'finish', 'finish'] as const;

  for (let step = 0; step < STEPS; step += 1) {
    await steps[pick(chance(0.6) ? usual : names)!]();
    check();
  }
  // A finished job can let the next one start, so the list is read again after each.
  while (provider.underWay().length > 0) await steps.finish();
  check();
  for (const { runId, nodeId, held, failurePolicy } of open.jobs().filter(isLive)) {
    const { nodes } = open.canvas.getState();
    const wait = describeWait(nodeId, open.jobs(), indexNodes(nodes));
    // Every wait has a reason that names what the person can start, or what the node waits for.
    const isExplained = /^Waits for “|^Generate starts it$/.test(wait?.reason ?? '');
    // With nothing under way, a full queue is no excuse: “5 pictures are made at a time” would not
    // match.
    expect(isExplained, `${nodeId}: ${wait?.reason}`).toBe(true);
    // Under this policy a failed input ends the job as blocked, so it must not be found waiting
    // for one.
    if (failurePolicy === 'halt_dependents') expect(wait?.reason).not.toMatch(/which failed$/);
    // A job waits only if it is held, or needs a node that has no result or whose last job failed.
    const isMissing = (id: string) => {
      // The newest job decides: a node that still shows an old picture counts as missing if its
      // latest attempt failed.
      const latest = open.jobs().findLast((job) => job.nodeId === id);
      return !open.node(id).resultUrl || (latest !== undefined && latest.status !== 'done');
    };
    expect(held || open.node(nodeId).parentIds.some(isMissing), `${runId}:${nodeId}`).toBe(true);
  }
  open.queue.cancelQueue();
  expect(open.jobs().filter(isLive)).toEqual([]);
  expect(ids().filter((id) => ['queued', 'loading'].includes(open.node(id).status))).toEqual([]);

  function check() {
    const { jobs, runs } = open.queue.store.getState();
    const running = jobs.filter(({ status }) => status === 'running');
    const count = (type: string) =>
      running.filter(({ nodeId }) => open.node(nodeId).type === type).length;
    expect(count('Image')).toBeLessThanOrEqual(5);
    expect(count('Video')).toBeLessThanOrEqual(3);
    const live = jobs.filter(isLive).map(({ nodeId }) => nodeId);
    // A node may have at most one live job, or it could be ordered twice at once.
    expect(new Set(live).size).toBe(live.length);
    const atWork = ids().filter((id) => ['queued', 'loading'].includes(open.node(id).status));
    // Compares both ways: no card may look busy without a live job, and no live job may lack its
    // card.
    expect(atWork.sort()).toEqual(live.sort());
    for (const run of runs) {
      expect(run.status).toBe(getRunStatus(jobs.filter(({ runId }) => runId === run.runId)));
    }
    // The provider charges each job id once, so every id that it got must belong to an accepted
    // job.
    expect([...provider.jobs.keys()].filter((jobId) => !accepted.has(jobId))).toEqual([]);
  }
}
