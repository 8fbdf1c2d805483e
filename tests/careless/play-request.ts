/*
 * Plays a fixed conversation against the assistant and collects, as sentences, whatever would
 * surprise the person. For each message the canvas is remembered, the message is sent, and the
 * loop then answers questions and finishes jobs until nothing is under way. Meanwhile the hooks on
 * the stage and the provider fill lists of tool results, orders and questions, which start empty
 * with each message. At the end of the turn these lists are compared with the mode and with what
 * the message means.
 */
import type { AgentToolResult } from '../../shared/agent/run.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { readObjection } from '../../src/assistant/run/approval.ts';
import { withRepairedSettings } from '../../src/document/changes/find-repair.ts';
import { indexNodes } from '../../src/document/node-index.ts';
import { pause } from '../kit/assistant-world.ts';
import { makeNode } from '../kit/make-node.ts';
import { createRandom } from '../kit/random.ts';
import { createGoodModel, type Deed } from './good-model.ts';
import type { Conversation, Message } from './ordinary-requests.ts';
import { ACTIVE_MODELS } from './random-canvas.ts';
import { openStage } from './stage.ts';

/**
 * The upper limit of pauses for one message. Work that is still under way after the sixtieth is
 * reported as going on for ever, so a loop in the assistant ends the turn and not the test run.
 */
const MOST_MOMENTS = 60;

const made = (file: string): Partial<WorkflowNode> => ({
  status: 'success',
  resultUrl: `/library/images/${file}`,
  generationSettledAt: 1,
});
const picture = { imageModel: 'morlavex-nano-banana-2', model: 'morlavex-nano-banana-2' };
const clip = { videoModel: 'morlavex-veo-3.1-fast', model: 'morlavex-veo-3.1-fast' };

/** As long as the prompts are that Morly writes. */
const inDetail = (title: string) => `${title}. ${'Soft light falls from the left. '.repeat(10)}`;

/**
 * Three of the cards have a result and the owl has none, so a conversation can refer to finished
 * and unfinished work. The titles come from the conversation, because its messages may name cards
 * by title.
 */
function createCanvas({ fox, harbour, dog, owl }: Conversation['titles']) {
  const nodes = [
    makeNode('fox', 'Image', { ...picture, ...made('fox.png'), title: fox, prompt: inDetail(fox) }),
    makeNode('harbour', 'Image', {
      ...picture,
      ...made('a.png'),
      title: harbour,
      prompt: inDetail(harbour),
    }),
    makeNode('dog', 'Video', { ...clip, ...made('dog.mp4'), title: dog, prompt: inDetail(dog) }),
    makeNode('owl', 'Image', { ...picture, title: owl, prompt: inDetail(owl) }),
  ];
  const index = indexNodes(nodes);
  // Settings are repaired against the index of all four cards. They stand in one row, at x 0, 600,
  // 1200 and 1800, with the callout codes 1 to 4.
  return nodes.map((node, place) => ({
    ...withRepairedSettings(node, index, ACTIVE_MODELS),
    x: place * 600,
    calloutCode: String(place + 1),
  }));
}

export type Mode = 'request' | 'auto';

/** What has happened since the latest message. */
interface Happened {
  before: readonly WorkflowNode[];
  results: readonly AgentToolResult[];
  /** The cards that were generated, as they were then. */
  ordered: readonly WorkflowNode[];
  /** The reasons of the questions. */
  questions: readonly string[];
}

/**
 * Plays a conversation with a model that does what is meant. Returns what the person has to wonder about: a
 * refusal, a question that the mode doesn't promise, or something else than they wanted.
 */
export async function playConversation(
  { titles, messages }: Conversation,
  { mode, isQuick }: { mode: Mode; isQuick: boolean },
): Promise<readonly string[]> {
  const wonders: string[] = [];
  const results: AgentToolResult[] = [];
  const ordered: WorkflowNode[] = [];
  const questions: string[] = [];
  // Declared outside the loop that assigns it, so that the model's callback reads whichever
  // message is being played.
  let message: Message;
  const answer = createGoodModel(
    () => ({
      calls: message.means?.calls(nameOf, find) ?? [],
      words: message.answer ?? 'Done.',
    }),
    { isQuick },
  );
  const { world, window, close } = await openStage(createRandom(1), {
    mode,
    nodes: createCanvas(titles),
    answer(body, runId) {
      // Looks through the whole message list of each request, so a reminder that stays in the list
      // is noted again with the next request.
      if (JSON.stringify(body.messages).includes(REMINDER)) wonders.push('reminded to generate');
      return answer(body, runId);
    },
    onExecute: () => (result) => results.push(result),
  });
  const { assistant, canvas } = window;
  // Takes an id first and then a title. Of several cards with the same title the last in the list
  // counts.
  const find = (card: string) =>
    canvas.getNode(card) ?? canvas.getState().nodes.findLast(({ title }) => title === card);
  // A card that isn't on the canvas is named by a clientRef, a present one by its node id.
  const nameOf = (card: string) => {
    const node = find(card);
    return node ? { nodeId: node.id } : { clientRef: card };
  };
  const { provider } = world;
  const takeOrder = provider.ask;
  provider.ask = async (jobId, nodeId) => {
    // Recorded before the order is passed on, so later changes to the canvas don't alter which
    // node is compared.
    ordered.push(canvas.getNode(nodeId)!);
    return takeOrder(jobId, nodeId);
  };

  function answerQuestion() {
    const { toolCards } = assistant.store.getState();
    const question = toolCards.find(({ status }) => status === 'approval');
    if (!question) return;
    questions.push(question.approvalReason ?? '');
    // Not awaited, so the loop can go on to finish the jobs that the allowed call starts. One
    // question is answered in each moment.
    void assistant.runCanvasToolCall(question.toolCall);
  }
  const isAtWork = () => {
    const { isRunning, run } = assistant.store.getState();
    return isRunning || run !== undefined || provider.underWay().length > 0;
  };

  for (message of messages) {
    const { says, means = {}, selected = [] } = message;
    const before = canvas.getState().nodes;
    // Emptied in place, since the hooks above hold these same arrays. New arrays would leave them
    // writing to the old ones.
    for (const list of [results, ordered, questions]) list.length = 0;
    canvas.select(selected);
    await assistant.sendAgentMessage({ text: says, attachments: [] });
    for (let moments = 0; isAtWork() && moments < MOST_MOMENTS; moments += 1) {
      await pause(200);
      answerQuestion();
      for (const jobId of provider.underWay()) await provider.finish(jobId);
    }
    if (isAtWork()) wonders.push('it goes on for ever');
    const happened = { before, results, ordered, questions };
    wonders.push(...findNeedless(happened, mode), ...findMissing(means, happened, find));
  }
  close();
  return wonders;
}

/**
 * Has to match the assistant's wording exactly. It contains no characters that JSON would escape,
 * so it can be sought in the serialized messages.
 */
const REMINDER = 'Call queueNodes on those nodes now';

function findNeedless({ results, questions }: Happened, mode: Mode) {
  const refused = results.filter(({ ok, skipped }) => !ok || skipped);
  const asking = results.filter(({ toolName }) => /^(?:queue|delete)Nodes$/.test(toolName));
  // In request mode each queueNodes or deleteNodes result needs a question: two such results with
  // one question give "not asked". In auto mode none is promised, and any question counts as
  // silly.
  const promised = mode === 'request' ? asking.length : 0;
  const silly = questions.filter((reason) => mode === 'auto' || readObjection(reason));
  return [
    ...refused.map(({ toolName, error }) => `refused: ${toolName}, ${error}`),
    ...silly.map((reason) => `asked: ${reason}`),
    ...(questions.length < promised ? ['not asked, though the mode promises it'] : []),
  ];
}

function findMissing(
  { generates = {}, deletes = [] }: Partial<Deed>,
  { before, ordered }: Happened,
  find: (card: string) => WorkflowNode | undefined,
) {
  const wrong = Object.entries(generates).flatMap(([card, wish]) => {
    const title = find(card)?.title ?? card;
    // New words for a clip go into a copy, which has its title.
    const orders = ordered.filter((node) => node.id === card || node.title === title);
    // Exactly one order is right. None means the wish was missed, and two mean it was generated
    // twice, perhaps once as a copy.
    if (orders.length !== 1) return `${card} was generated ${orders.length} times`;
    const made: Record<string, unknown> = { ...orders[0] };
    return Object.entries(wish)
      .filter(([name, value]) => made[name] !== value)
      .map(([name, value]) => `${card} has the ${name} ${made[name]}, not ${value}`);
  });
  const left = deletes.filter((card) => {
    // Titles are looked up among the nodes from before the message, because a deleted card can no
    // longer be found by its title, and a new card may have taken it.
    const { id = card } = before.find((node) => node.id === card || node.title === card) ?? {};
    return find(id) !== undefined;
  });
  return [...wrong, ...left.map((card) => `${card} is still there`)];
}
