import type { AgentToolResult } from '../../shared/agent/run.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { readObjection } from '../../src/assistant/run/approval.ts';
import { withRepairedSettings } from '../../src/document/changes/find-repair.ts';
import { indexNodes } from '../../src/document/node-index.ts';
import { pause } from '../kit/assistant-world.ts';
import { makeNode } from '../kit/make-node.ts';
import { createRandom } from '../kit/random.ts';
import { createGoodModel } from './good-model.ts';
import type { Conversation, Message } from './ordinary-requests.ts';
import { ACTIVE_MODELS } from './random-canvas.ts';
import { openStage } from './stage.ts';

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
  return nodes.map((node, place) => ({
    ...withRepairedSettings(node, index, ACTIVE_MODELS),
    x: place * 600,
    calloutCode: String(place + 1),
  }));
}

export type Mode = 'request' | 'auto';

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
  let message: Message;
  const model = createGoodModel(
    () => {
      const calls = message.means?.calls(nameOf, find) ?? [];
      return { calls, words: message.answer ?? 'Done.' };
    },
    { isQuick },
  );
  const { world, window, close } = await openStage(createRandom(1), {
    mode,
    nodes: createCanvas(titles),
    answer(body, runId) {
      const isReminded = JSON.stringify(body.messages).includes(
        'Call queueNodes on those nodes now',
      );
      if (isReminded) wonders.push('reminded to generate');
      return model(body, runId);
    },
    onExecute: () => (result) => results.push(result),
  });
  const { assistant, canvas } = window;
  const find = (card: string) =>
    canvas.getNode(card) ?? canvas.getState().nodes.findLast(({ title }) => title === card);
  const nameOf = (card: string) => {
    const node = find(card);
    return node ? { nodeId: node.id } : { clientRef: card };
  };
  const ordered: WorkflowNode[] = [];
  const takeOrder = world.provider.ask;
  world.provider.ask = async (jobId, nodeId) => {
    ordered.push(canvas.getNode(nodeId)!);
    return takeOrder(jobId, nodeId);
  };

  function answerQuestion() {
    const { toolCards } = assistant.store.getState();
    const question = toolCards.find(({ status }) => status === 'approval');
    if (!question) return;
    const { toolCall, approvalReason } = question;
    const objection = readObjection(approvalReason);
    if (mode === 'auto' || objection)
      wonders.push(`asked: ${toolCall.toolName}, ${approvalReason}`);
    void assistant.runCanvasToolCall(toolCall);
  }
  const isAtWork = () => {
    const { isRunning, run } = assistant.store.getState();
    return isRunning || run !== undefined || world.provider.underWay().length > 0;
  };

  for (message of messages) {
    const { says, means, selected = [] } = message;
    const before = canvas.getState().nodes;
    results.length = 0;
    ordered.length = 0;
    canvas.select(selected);
    await assistant.sendAgentMessage({ text: says, attachments: [] });
    for (let moments = 0; isAtWork() && moments < MOST_MOMENTS; moments += 1) {
      await pause(200);
      answerQuestion();
      for (const jobId of world.provider.underWay()) await world.provider.finish(jobId);
    }
    const refused = results.filter(({ ok, skipped }) => !ok || skipped);
    wonders.push(...refused.map(({ toolName, error }) => `refused: ${toolName}, ${error}`));
    if (refused.length > 0) continue;
    for (const [card, wish] of Object.entries(means?.generates ?? {})) {
      const orders = ordered.filter(
        ({ id, title }) => id === card || title === (find(card)?.title ?? card),
      );
      const [order] = orders;
      if (!order || orders.length > 1) wonders.push(`${card} was generated ${orders.length} times`);
      else
        for (const [name, value] of Object.entries(wish)) {
          const now = order[name as keyof WorkflowNode];
          if (now !== value) wonders.push(`${card} has the ${name} ${now}, not ${value}`);
        }
    }
    const isLeft = (id: string) => canvas.getNode(id) !== undefined;
    for (const card of means?.deletes ?? []) {
      const { id = card } = before.find((node) => node.id === card || node.title === card) ?? {};
      if (isLeft(id)) wonders.push(`${card} is still there`);
    }
  }
  close();
  return wonders;
}
