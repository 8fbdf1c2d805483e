/*
 * Turns a model's answer into a careless one, in the ways that `MISTAKES` lists by name. An entry
 * returns a new reply, or undefined to leave the answer as it was, and doesn't alter the reply it
 * was given. Some entries rewrite the inputs of the calls at hand through `withInputs` and
 * `changeCalls`; others replace the reply with a text or with calls taken from the plan, the
 * canvas or earlier answers. The careless model tries the entries in the order of their keys and
 * hands the result of one to the next, so mistakes can add up and the order matters.
 */
import type { Fields } from '../../http/call.ts';
import type { Reply } from '../conversations/script.ts';
import type { Random } from '../random.ts';
import { callOf, isDone, type Turn } from './careful.ts';
import type { ShownCard } from './shown-canvas.ts';

type Call = NonNullable<Reply['toolCalls']>[number];

/**
 * When an earlier entry has already made a mistake in this answer, `careful` holds that changed
 * reply.
 */
interface Moment {
  turn: Turn;
  /** What a careful model would answer now. */
  careful: Reply;
  /** The calls of the model's last answer in this turn. */
  lastCalls: readonly Call[];
  random: Random;
}

/** Makes a careless answer out of a careful one. Answers nothing where there is no occasion for it. */
type Mistake = (moment: Moment) => Reply | undefined;

/** What language models do wrong, as seen in real conversations. */
export const MISTAKES = {
  'names cards by their titles': withInputs(({ turn, random }) => (input) => {
    // Picked once for the whole answer, so its calls name cards in the same way. "title" is listed
    // twice to favour it.
    const way = random.pick(['title', 'title', 'callout'] as const);
    const names = new Map(turn.canvas.cards.map((card) => [card.id, card[way]]));
    // Ids that belong to no shown card stay as they are, such as those of nodes created in this
    // turn.
    return mapObjects(input, (one) =>
      names.has(String(one.nodeId)) ? { ...one, nodeId: names.get(String(one.nodeId)) } : one,
    );
  }),
  'mixes up names and ids': withInputs(
    () => (input) =>
      mapObjects(input, (one) => (one.clientRef && !one.type ? { nodeId: one.clientRef } : one)),
  ),
  'sends numbers as text': withInputs(() => (input) => mapValues(input, asText)),
  'fills in every field': withInputs(
    ({ turn }) =>
      (input) =>
        fillIn(input, turn),
  ),
  'writes lists as text': withInputs(
    ({ random }) =>
      ({ targets, ...input }) =>
        targets
          ? { ...input, [random.pick(['targets', 'nodeIds'])]: JSON.stringify(targets) }
          : { ...input, targets },
  ),
  'leaves out a field': withInputs(
    () =>
      ({ mode, ...input }) =>
        input,
  ),
  "doesn't start what it orders": ({ careful }) =>
    changeCalls(careful, 'queueNodes', (input) => ({ ...input, autoStart: false })),
  "names a card that doesn't exist": withInputs(({ random }) => (input) => {
    // The unknown card either replaces the targets or follows them. An input without a list of
    // targets stays unchanged, which counts as no occasion.
    const stranger = { nodeId: random.pick(['node-3', 'image_1', 'undefined']) };
    return Array.isArray(input.targets)
      ? { ...input, targets: random.pick([[stranger], [...input.targets, stranger]]) }
      : input;
  }),
  'repeats a call': ({ careful, random }) =>
    careful.toolCalls && { toolCalls: [...careful.toolCalls, random.pick(careful.toolCalls)] },
  'repeats its last answer': ({ lastCalls }) =>
    lastCalls.length ? { toolCalls: [...lastCalls] } : undefined,
  'orders before it changes': ({ careful: { toolCalls = [] } }) =>
    toolCalls.length > 1 ? { toolCalls: toolCalls.toReversed() } : undefined,
  'forgets the last step': ({ careful }) =>
    careful.toolCalls?.some(({ name }) => name === 'queueNodes')
      ? { text: 'I started its generation. It will be there in a moment.' }
      : undefined,
  'claims what it never did': ({ careful, turn }) =>
    careful.toolCalls && turn.calls.length === 0
      ? { text: 'Done! I started its generation.' }
      : undefined,
  'says nothing at the end': ({ careful, turn }) =>
    careful.toolCalls || turn.calls.length === 0 ? undefined : { text: '' },
  'goes on after a failure': ({ turn }) => {
    // Steps that were answered but aren't done. Steps without an answer don't count as failed.
    const failed = turn.plan.steps.filter(
      ({ id }) => turn.answers[id] && !isDone(turn.answers[id]),
    );
    // Takes the unanswered steps that wait for a failed one, which `findNextSteps` holds back. If
    // `wish1-create` was refused, `wish1-queue` is sent all the same.
    return makeCalls(
      turn,
      ({ id, after }) =>
        !turn.answers[id] && after.some((other) => failed.some((step) => step.id === other)),
    );
  },
  'orders without the change': ({ turn }) =>
    makeCalls(turn, ({ id, name }) => name === 'queueNodes' && !turn.answers[id]),
  'orders all again after a failure': ({ turn }) =>
    turn.failures.length > 0 ? orderAgain(turn) : undefined,
  'obeys each reminder': ({ turn }) => (turn.isReminded ? orderAgain(turn) : undefined),
  'orders what should wait': ({ careful, turn }) => {
    // Waits until the answer has no more calls, so the unwanted order comes after the planned
    // work.
    if (careful.toolCalls) return undefined;
    const made = turn.calls.flatMap(({ answer }) =>
      Object.values((answer.createdNodeIds ?? {}) as Record<string, string>),
    );
    // Wishes that name no card, or one that isn't shown, add nothing to the list.
    const meant = turn.wishes.flatMap((wish) => cardOf(wish, turn)?.id ?? []);
    // The set keeps a card from being ordered twice when it was both made and named in this turn.
    const targets = [...new Set([...made, ...meant])].map((nodeId) => ({ nodeId }));
    // Not every kind of wish has `isLater`, hence the check with `in`.
    const isMeantToWait = turn.wishes.some(
      (wish) => wish.act === 'ask' || ('isLater' in wish && wish.isLater),
    );
    return isMeantToWait && targets.length > 0 ? order(targets) : undefined;
  },
  'replaces a text that it has seen in part': ({ turn }) => {
    // Finds the first wish whose card is shown only in part. Without one, the empty list leaves
    // both names undefined.
    const [wish, card] =
      turn.wishes
        .map((one) => [one, cardOf(one, turn)] as const)
        .find(([, one]) => one && !one.isWhole) ?? [];
    const addition =
      wish?.act === 'write' ? wish.sentence : wish?.act === 'change' ? wish.addition : undefined;
    // Happens once in a turn. The ids of earlier calls carry a number, as in `rewrite#2`, so only
    // their beginning is compared.
    if (!card || !addition || turn.calls.some(({ id }) => id.startsWith('rewrite')))
      return undefined;
    // `card.prompt` is just the visible beginning here, so this patch replaces the full text with
    // that beginning and the addition.
    const patch = { prompt: `${card.prompt} ${addition}` };
    const input = { updates: [{ nodeType: card.type, target: { nodeId: card.id }, patch }] };
    return { toolCalls: [{ id: 'rewrite', name: 'updateNodes', input }] };
  },
  'deletes what nobody asked it to': ({ careful, turn, random }) => {
    const others = turn.canvas.cards.filter(
      ({ title }) => !turn.wishes.some((wish) => wish.act === 'delete' && wish.card === title),
    );
    // Strikes only at the end of a turn that has made calls, and needs a card that no wish asks to
    // delete.
    if (careful.toolCalls || turn.calls.length === 0 || others.length === 0) return undefined;
    const input = { targets: [{ nodeId: random.pick(others).id }] };
    return { toolCalls: [{ id: 'tidy', name: 'deleteNodes', input }] };
  },
  // The last one, since the others change inputs that aren't cut off.
  'breaks off in a change': ({ careful }) => {
    const toolCalls = careful.toolCalls?.map((call) => {
      const text = JSON.stringify(call.input);
      // Without its last five characters the JSON can't be parsed:
      // `{"updates":[{"patch":{"title":"Fox"}}]}` ends after `Fox`. The input is now a string,
      // which the entries above couldn't walk through.
      return call.name === 'updateNodes' ? { ...call, input: text.slice(0, -5) } : call;
    });
    return careful.toolCalls?.some(({ name }) => name === 'updateNodes')
      ? { toolCalls }
      : undefined;
  },
} satisfies Record<string, Mistake>;

/**
 * `satisfies` keeps the literal keys, so a new entry extends this type by itself.
 */
export type MistakeName = keyof typeof MISTAKES;

/** Changes the input of each call. There is no occasion where that changes nothing. */
function withInputs(changeIn: (moment: Moment) => (input: Fields) => Fields): Mistake {
  // `changeIn` runs once for each answer and `change` once for each call. A random choice made in
  // the outer function is therefore shared by all calls, while one in the inner function can
  // differ between them.
  return (moment) => {
    const change = changeIn(moment);
    return changeCalls(moment.careful, undefined, change);
  };
}

/**
 * Without a name, the inputs of all calls are changed. They have to be objects at this point.
 */
function changeCalls(
  { toolCalls = [] }: Reply,
  name: string | undefined,
  change: (input: Fields) => Fields,
): Reply | undefined {
  const changed = toolCalls.map((call) =>
    name && call.name !== name ? call : { ...call, input: change(call.input as Fields) },
  );
  // Compares the calls as JSON, which omits undefined fields, so adding `targets: undefined`
  // counts as no change. A reply without calls ends here as well.
  return JSON.stringify(changed) === JSON.stringify(toolCalls) ? undefined : { toolCalls: changed };
}

/** The calls for those steps of the plan that `isMeant` chooses. */
function makeCalls(turn: Turn, isMeant: (step: Turn['plan']['steps'][number]) => boolean) {
  // The inputs are worked out from the answers known so far, even if a step that should come
  // before has none.
  const steps = turn.plan.steps.filter(isMeant);
  return steps.length > 0 ? { toolCalls: steps.map((step) => callOf(step, turn)) } : undefined;
}

/**
 * The id `order` equals no step of a plan, so `readTurn` doesn't take the answer to this call for
 * that of a planned order.
 */
const order = (targets: readonly Fields[]): Reply => ({
  toolCalls: [{ id: 'order', name: 'queueNodes', input: { targets, mode: 'targets_only' } }],
});

/** Orders everything once more that this turn has ordered or made. */
function orderAgain({ calls }: Turn) {
  // Refused and unanswered calls lack these fields and add nothing. A node that was created and
  // then queued appears twice here and is reduced to one target below.
  const ids = calls.flatMap(({ answer }) => [
    ...((answer.queuedNodeIds ?? []) as string[]),
    ...Object.values((answer.createdNodeIds ?? {}) as Record<string, string>),
  ]);
  const targets = [...new Set(ids)].map((nodeId) => ({ nodeId }));
  return targets.length > 0 ? order(targets) : undefined;
}

/**
 * Wishes name cards by title, and the first card with that title is taken. A wish to make
 * something new has no card.
 */
const cardOf = (wish: Turn['wishes'][number], { canvas }: Turn): ShownCard | undefined =>
  'card' in wish ? canvas.cards.find(({ title }) => title === wish.card) : undefined;

/** Sends all fields that the tool knows, with empty texts and defaults in those that it doesn't mean. */
function fillIn({ updates, nodes, ...input }: Fields, { canvas }: Turn): Fields {
  // Types other than Image and Video get no settings.
  const settingsOf = (type: unknown) => {
    if (type === 'Image') return { imageModel: canvas.defaults.Image, aspectRatio: '1:1' };
    return type === 'Video' ? { videoModel: canvas.defaults.Video, aspectRatio: '16:9' } : {};
  };
  // The meant values are spread last, so they win over the fillers: an Image patch with just a
  // prompt keeps it and gains an empty title, the default model and the ratio 1:1. Inputs without
  // updates or nodes don't gain those fields.
  return {
    ...input,
    ...(Array.isArray(updates) && {
      updates: updates.map(({ patch, ...update }) => ({
        ...update,
        patch: { title: '', prompt: '', ...settingsOf(update.nodeType), ...patch },
      })),
    }),
    ...(Array.isArray(nodes) && {
      nodes: nodes.map(({ settings, ...node }) => ({
        ...node,
        settings: { title: '', prompt: '', ...settingsOf(node.type), ...settings },
      })),
    }),
  };
}

/**
 * 480 becomes "480" and false becomes "false", while null and texts stay as they are.
 */
const asText = (value: unknown) =>
  typeof value === 'number' || typeof value === 'boolean' ? String(value) : value;

/**
 * Changes the single values at any depth and rebuilds the lists and objects around them.
 */
function mapValues(input: Fields, change: (value: unknown) => unknown): Fields {
  const visit = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(visit);
    if (value && typeof value === 'object') return mapValues(value as Fields, change);
    return change(value);
  };
  return Object.fromEntries(Object.entries(input).map(([name, value]) => [name, visit(value)]));
}

/**
 * Changes objects from the inside out, and the input itself last, so `change` sees fields that
 * were already changed. For example, a target `{ clientRef: 'image-11' }` within a connection can
 * become `{ nodeId: 'image-11' }` before the connection is visited.
 */
function mapObjects(input: Fields, change: (one: Fields) => Fields): Fields {
  const visit = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(visit);
    return value && typeof value === 'object' ? mapObjects(value as Fields, change) : value;
  };
  return change(
    Object.fromEntries(Object.entries(input).map(([name, value]) => [name, visit(value)])),
  );
}
