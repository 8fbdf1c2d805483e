import { createCarelessModel } from '../../sandbox/gateway/careless/careless-model.ts';
import type { MistakeName } from '../../sandbox/gateway/careless/mistakes.ts';
import type { Wish } from '../../sandbox/gateway/careless/wishes.ts';
import type { Reply } from '../../sandbox/gateway/conversations/script.ts';
import type { AgentToolCall, AgentToolResult } from '../../shared/agent/run.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import type { ProgressTask } from '../../src/assistant/trace/progress.ts';
import type { ToolCard } from '../../src/assistant/trace/tool-cards.ts';
import { indexNodes } from '../../src/document/node-index.ts';
import { hasRequiredPrompt } from '../../src/generation/required-prompt.ts';
import { isLive } from '../../src/queue/queue-job.ts';
import { pause } from '../kit/assistant-world.ts';
import { createRandom } from '../kit/random.ts';
import { createPerson } from './person.ts';
import { createRandomCanvas } from './random-canvas.ts';
import { openStage } from './stage.ts';

export type Nodes = readonly WorkflowNode[];

/** What happens in a round, in order. A turn begins with a message and ends with its `end`. */
export type Happening =
  | {
      type: 'message';
      text: string;
      wishes: readonly Wish[];
      selected: readonly string[];
      nodes: Nodes;
    }
  | { type: 'answer'; reply: Reply; mistakes: readonly MistakeName[] }
  | { type: 'call'; call: AgentToolCall; before: Nodes; after: Nodes; result: AgentToolResult }
  /** The nodes of a question when it was asked, and those that are left of it when it is answered. */
  | {
      type: 'question';
      call: AgentToolCall;
      askedIds: readonly string[];
      nodeIds: readonly string[];
      isAllowed: boolean;
    }
  /** A generation that the service has begun, and will charge for unless it fails. */
  | { type: 'order'; jobId: string; node: WorkflowNode; inputs: readonly string[]; byHand: boolean }
  | { type: 'delivery'; jobId: string; isMade: boolean }
  /** The person's own work on the canvas. */
  | { type: 'hand'; deed: 'writes' | 'generates' | 'stops'; nodeId?: string; text?: string }
  | {
      type: 'end';
      nodes: Nodes;
      cards: readonly ToolCard[];
      lines: readonly ProgressTask[];
      said: string;
    };

export interface Round {
  seed: number;
  isCareful: boolean;
  /** Whether deleting and generating need the person's permission. */
  mode: 'request' | 'auto';
  log: readonly Happening[];
  /** Set when the assistant doesn't come to an end. */
  isStuck: boolean;
}

const LONGEST_TURN = 400;

/** Plays one conversation with the assistant about a random canvas. */
export async function playRound(seed: number, { isCareful = false } = {}): Promise<Round> {
  const random = createRandom(seed);
  const { pick, chance } = random;
  const mode = pick(['request', 'auto', 'auto'] as const);
  const log: Happening[] = [];
  const mistakes: MistakeName[] = [];
  const answer = createCarelessModel({
    seed: String(seed),
    isCareful,
    onMistake: (name) => mistakes.push(name),
  });
  const { world, window, close } = await openStage(random, {
    mode,
    nodes: createRandomCanvas(random),
    answer(body, runId) {
      const reply = answer(body, runId);
      if (!body.tool_choice) log.push({ type: 'answer', reply, mistakes: mistakes.splice(0) });
      return reply;
    },
    onExecute(call) {
      const before = nodesNow();
      return (result) => log.push({ type: 'call', call, before, after: nodesNow(), result });
    },
  });
  const { assistant, canvas, queue } = window;
  const nodesNow = () => canvas.getState().nodes;

  const { provider } = world;
  const takeOrder = provider.ask;
  provider.ask = async (jobId, nodeId) => {
    const inputs = provider.inputs.get(nodeId) ?? [];
    const node = canvas.getNode(nodeId)!;
    // Without words nothing is sent to the service.
    if (!hasRequiredPrompt(node, indexNodes(nodesNow()))) return 'error';
    log.push({ type: 'order', jobId, node, inputs, byHand: isByHand(jobId) });
    return takeOrder(jobId, nodeId);
  };

  /** Whether the person has ordered it, or started what the assistant had only put into the queue. */
  const isByHand = (jobId: string) => {
    const { jobs, runs } = queue.store.getState();
    const { nodeId, runId, releasedBy } = jobs.find((one) => one.jobId === jobId) ?? {};
    const wasPressed = log.some((one) => one.type === 'hand' && one.nodeId === nodeId);
    const isOwn = runs.find((run) => run.runId === runId)?.origin === 'user';
    return isOwn || (releasedBy !== undefined && wasPressed);
  };
  const person = createPerson(random, { isCareful, log, window });
  /** Delivers some of what was ordered. */
  async function serve() {
    for (const jobId of provider.underWay()) {
      if (chance(0.4)) continue;
      const isMade = isCareful || !chance(0.15);
      log.push({ type: 'delivery', jobId, isMade });
      await provider.finish(jobId, isMade ? 'success' : pick(['error', 'thrown']));
    }
  }
  const isAtWork = () => {
    const { isRunning, run } = assistant.store.getState();
    const jobs = queue.store.getState().jobs.filter((job) => isLive(job) && !job.held);
    return isRunning || run !== undefined || jobs.length > 0;
  };

  let isStuck = false;
  for (let messages = pick([1, 2, 2, 3]); messages > 0 && !isStuck; messages -= 1) {
    await person.speak();
    for (let moments = 0; isAtWork() && !isStuck; moments += 1) {
      await pause(200);
      person.look();
      await serve();
      isStuck = moments > LONGEST_TURN;
    }
    const { toolCards: cards, tasks: lines, messages: said } = assistant.store.getState();
    log.push({ type: 'end', nodes: nodesNow(), cards, lines, said: said.at(-1)?.text ?? '' });
  }
  close();
  return { seed, isCareful, mode, log, isStuck };
}
