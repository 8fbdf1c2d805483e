/*
 * Plays random games on one canvas, in which a person, an agent and the queue's finished jobs take
 * turns. The person's turns note what they changed in one map, finished jobs note their results in
 * another, and after each turn the nodes still on the canvas must agree with both. The agent's
 * turns also compare the document and the undo history with what was there before the call.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { isNodeAtWork, type WorkflowNode } from '../../shared/workflow-node.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { chooseSeeds, createRandom, type Random } from '../../tests/kit/random.ts';
import { expectValidCanvas } from '../../tests/kit/valid-canvas.ts';
import { connectNodes } from '../document/changes/connecting.ts';
import { openWithAgent } from './testing.ts';

const seeds = chooseSeeds('MORLAVEX_RANDOM_AGENTS', 30);
const STEPS = 60;

beforeEach(() => {
  vi.spyOn(console, 'debug').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
});

test.each(seeds)('a person, an agent and the queue leave one another’s work alone (%i)', (seed) =>
  playOnce(createRandom(seed)),
);

async function playOnce(random: Random) {
  const { pick, chance, between } = random;
  const texts = ['n0', 'n1'].map((id) => makeNode(id, 'Text', { calloutCode: id.slice(1) }));
  const open = await openWithAgent([]);
  const { canvas, queue, provider } = open;
  canvas.edit({ kind: 'add', nodes: texts.map(({ calloutCode: _, ...node }) => node) });
  const nodes = () => canvas.getState().nodes;
  // The canvas can be emptied during a game; the callers then go on with an id that no node has.
  const anyId = () => pick(nodes())?.id ?? '';
  const some = () => nodes().filter(() => chance(0.4));
  let count = 0;
  const next = (letter: string) => {
    count += 1;
    return `${letter}${count}`;
  };

  /** The person's last changes to each node, and the paid results. */
  const own = new Map<string, Partial<WorkflowNode>>();
  const paid = new Map<string, string>();
  const note = (id: string, fields: Partial<WorkflowNode>) =>
    own.set(id, { ...own.get(id), ...fields });

  const person = {
    write() {
      const id = anyId();
      const prompt = `${canvas.getNode(id)?.prompt}${pick(['a', 'b', 'c'])}`;
      canvas.edit({ kind: 'patch', id, patch: { prompt } }, `prompt:${id}`);
      note(id, { prompt });
    },
    move() {
      const ids = some().map(({ id }) => id);
      canvas.edit({ kind: 'move', ids, dx: between(-900, 900), dy: between(-900, 900) });
      // Read back from the canvas, not summed from dx and dy, so that later turns are held to what
      // the edit settled on.
      for (const { id, x, y } of nodes()) if (ids.includes(id)) note(id, { x, y });
    },
    connect: () => canvas.edit(connectNodes([anyId()], anyId(), nodes())),
    group() {
      const nodeIds = some().map(({ id }) => id);
      const group = { id: next('g'), nodeIds, label: '', alignment: 'grid' } as const;
      if (nodeIds.length < 2) return;
      canvas.edit({ kind: 'group', group });
      for (const { id, x, y } of nodes()) if (nodeIds.includes(id)) note(id, { x, y });
    },
    remove: () => canvas.edit({ kind: 'remove', ids: [anyId()] }),
    generate: () => void queue.requestNodes([anyId()]),
    // An undo may take back what own holds, so those expectations go. The paid results stay in
    // force: no undo or redo may lose one on a node that is there.
    undo: () => void (canvas.undo() && own.clear()),
    redo: () => void (canvas.redo() && own.clear()),
  };

  // One time in five a name from c1 to c4, whether or not it was given out. Otherwise a recently
  // created node or any other, so that calls both succeed and get refused.
  const ref = () => {
    if (chance(0.2)) return { clientRef: `c${pick([1, 2, 3, 4])}` };
    const latest = chance(0.3) ? pick(open.tools.getRecentlyCreatedNodeIds()) : undefined;
    return { nodeId: latest ?? anyId() };
  };
  const link = () => ({ source: ref(), target: ref() });
  const asked = {
    createNodes() {
      const entries = Array.from({ length: pick([1, 2, 3]) }, () => ({
        clientRef: next('c'),
        type: pick(['Text', 'Image', 'Image', 'Video', 'Video Trim']),
        prompt: pick(['Rain', 'A boat, 9:16', '']),
        position: { x: 0, y: 0 },
      }));
      return { nodes: entries };
    },
    updateNodes: () => ({
      updates: [
        {
          target: ref(),
          patch: pick([{ title: 'New' }, { prompt: `Fog ${count}` }, { aspectRatio: '16:9' }]),
        },
      ],
    }),
    connectNodes: () => ({ connections: chance(0.5) ? [link()] : [link(), link()] }),
    disconnectNodes: () => ({ connections: [link()] }),
    deleteNodes: () => ({ targets: [ref()] }),
    queueNodes: () => ({ targets: [ref()], mode: pick(['targets_only', 'dependency_graph']) }),
  };

  /** A random call that answers a message. It must be one undo step and change nothing that wasn't asked for. */
  async function agent() {
    const toolName = pick(Object.keys(asked) as (keyof typeof asked)[]);
    const input = asked[toolName]();
    const before = canvas.getDocument();
    const { past } = canvas.getState().history;
    const origin = { ...open.here(), runId: next('run') };
    const { ok, appliedOperations } = await open.call(toolName, input, origin);
    const once = canvas.getDocument();
    // This sends the toolCallId of the call before it, so it is a repeat and not a second request.
    await open.again(toolName, input, origin);
    expect(canvas.getDocument(), 'the same call again changes nothing').toEqual(once);
    if (!ok && toolName !== 'queueNodes') {
      expect(canvas.getDocument()).toEqual(before);
      return;
    }
    // The agent may rewrite a prompt when asked to. The person's entry for that node is then
    // dropped whole, its position included.
    if (toolName === 'updateNodes' && 'updates' in input && 'prompt' in input.updates[0]!.patch) {
      for (const { id, prompt } of nodes()) if (own.get(id)?.prompt !== prompt) own.delete(id);
    }
    const steps = canvas.getState().history.past;
    const isChanged = toolName !== 'queueNodes' && nodes() !== before.nodes;
    // With 12 past steps a change must give 13, and with 50 it stays 50. For queueNodes isChanged
    // is false, so an order must add no step.
    expect(steps.length, JSON.stringify(appliedOperations)).toBe(
      Math.min(50, past.length + Number(isChanged)),
    );
    // Without a step of its own, the undo below would take back somebody else's.
    if (!isChanged) return;
    // The queue itself changes nodes while they are being generated.
    if (before.nodes.some(isNodeAtWork)) return;
    const after = canvas.getDocument();
    expect(canvas.undo()).toBe(true);
    expect(canvas.getDocument()).toEqual(before);
    expect(canvas.redo()).toBe(true);
    expect(canvas.getDocument()).toEqual(after);
  }

  // With no job under way the turn passes. The node may be gone by now, and after an error it may
  // still have an earlier result, which then has to stay as well.
  async function finish() {
    const jobId = pick(provider.underWay());
    if (!jobId) return;
    const { nodeId } = provider.jobs.get(jobId)!;
    await provider.finish(jobId, pick(['success', 'success', 'error']));
    const { resultUrl } = canvas.getNode(nodeId) ?? {};
    if (resultUrl) paid.set(nodeId, resultUrl);
  }

  const moves = Object.keys(person) as (keyof typeof person)[];
  const usual = ['write', 'move'] as const;
  for (let step = 0; step < STEPS; step += 1) {
    const who = pick(['person', 'agent', 'agent', 'queue']);
    // Half of these turns draw from two moves and half from all eight, so with even picks writing
    // comes up 5 times in 16 and removing once.
    if (who === 'person') person[pick(chance(0.5) ? usual : moves)]();
    else await (who === 'agent' ? agent() : finish());
    expectValidCanvas(canvas.getDocument());
    for (const node of nodes()) {
      // Compares just the noted fields; a node without an entry passes against the empty object.
      expect(node, `what the person did to ${node.id}`).toMatchObject(own.get(node.id) ?? {});
      if (paid.has(node.id)) expect(node.resultUrl).toBe(paid.get(node.id));
    }
  }
}
