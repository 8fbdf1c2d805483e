import type { Reply } from '../../sandbox/gateway/conversations/script.ts';
import type { Fields } from '../../sandbox/http/call.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';

type Call = NonNullable<Reply['toolCalls']>[number];

/** Refers to a card by its id, or to a new one by the name that this turn has given it. */
type Name = (card: string) => Fields;

/** What a message asks for: the tool calls with which a model that understands it fulfils that. */
export interface Deed {
  calls(name: Name, find: (card: string) => WorkflowNode | undefined): Call[];
  /** The cards that are generated, with what each is expected to be then. */
  generates?: Readonly<Record<string, Partial<WorkflowNode>>>;
  deletes?: readonly string[];
}

const order = (name: Name, cards: readonly string[]): Call => ({
  name: 'queueNodes',
  input: { targets: cards.map(name), mode: 'targets_only' },
});

const update = (name: Name, card: string, nodeType: string | undefined, patch: Fields): Call => ({
  name: 'updateNodes',
  input: { updates: [{ nodeType, target: name(card), patch }] },
});

/** Generates cards as they are. */
export const generate = (...cards: string[]): Deed => ({
  calls: (name) => [order(name, cards)],
  generates: Object.fromEntries(cards.map((card) => [card, {}])),
});

/** Gives a card other words or settings, and generates it. */
export const remake = (card: string, patch: Partial<WorkflowNode>): Deed => ({
  calls: (name, find) => [update(name, card, find(card)?.type, patch), order(name, [card])],
  generates: { [card]: patch },
});

/** Makes further takes of a card, each on a card of its own. */
export const copy = (card: string, ...titles: string[]): Deed => ({
  calls: (name, find) => [
    {
      name: 'updateNodes',
      input: {
        updates: titles.map((title) => ({
          nodeType: find(card)?.type,
          target: name(card),
          patch: { title },
          resultHandling: 'duplicate',
          clientRef: title,
        })),
      },
    },
    order((title) => ({ clientRef: title }), titles),
  ],
  generates: Object.fromEntries(titles.map((title) => [title, {}])),
});

/** Changes a card, and generates nothing. */
export const change = (card: string, patch: Partial<WorkflowNode>): Deed => ({
  calls: (name, find) => [update(name, card, find(card)?.type, patch)],
});

/** Prepares a new card. The words of its title are its prompt, too. */
export const prepare = (
  type: 'Image' | 'Video',
  title: string,
  settings: Partial<WorkflowNode> = {},
  source?: string,
): Deed => ({
  calls: (name) => {
    const model =
      type === 'Image'
        ? { imageModel: 'morlavex-nano-banana-2' }
        : { videoModel: 'morlavex-veo-3.1-fast' };
    const node = { clientRef: title, type, title, prompt: title, position: { x: 0, y: 0 } };
    const create = { nodes: [{ ...node, settings: { ...model, ...settings } }] };
    const connection = source && {
      source: name(source),
      target: { clientRef: title },
      inputRole: 'image',
    };
    return [
      { name: 'createNodes', input: create },
      ...(connection ? [{ name: 'connectNodes', input: { connections: [connection] } }] : []),
    ];
  },
});

/** Makes a new picture or clip. */
export const make = (
  ...[type, title, settings = {}, source]: Parameters<typeof prepare>
): Deed => ({
  calls: (name, find) => [
    ...prepare(type, title, settings, source).calls(name, find),
    { name: 'queueNodes', input: { targets: [{ clientRef: title }], mode: 'targets_only' } },
  ],
  generates: { [title]: settings },
});

export const remove = (...cards: string[]): Deed => ({
  calls: (name) => [{ name: 'deleteNodes', input: { targets: cards.map(name) } }],
  deletes: cards,
});

/** Does several things, one after the other. */
export const together = (...deeds: Deed[]): Deed => ({
  calls: (name, find) => deeds.flatMap((deed) => deed.calls(name, find)),
  generates: Object.assign({}, ...deeds.map(({ generates }) => generates)),
  deletes: deeds.flatMap(({ deletes = [] }) => deletes),
});

/**
 * A chat model that makes no mistakes: for each message, it makes the calls of its plan, all in one answer
 * (`isQuick`) or one by one, and then says its words.
 */
export function createGoodModel(
  readPlan: () => { calls: readonly Call[]; words: string },
  { isQuick }: { isQuick: boolean },
) {
  const plans = new Map<string, { calls: Call[]; words: string }>();
  return function answer(body: Fields, runId: string): Reply {
    const forced = (body.tool_choice as { function?: { name: string } })?.function?.name;
    if (forced) return { toolCalls: [{ name: forced, input: { skillId: 'skill-index' } }] };
    let plan = plans.get(runId);
    if (!plan) {
      const { calls, words } = readPlan();
      const numbered = calls.map((call, place) => ({ ...call, id: `call-${place + 1}` }));
      plan = { calls: numbered, words };
      plans.set(runId, plan);
    }
    const next = plan.calls.splice(0, isQuick ? plan.calls.length : 1);
    return next.length > 0 ? { toolCalls: next } : { text: plan.words };
  };
}
