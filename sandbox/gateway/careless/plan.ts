import type { Fields } from '../../http/call.ts';
import type { ShownCanvas, ShownCard } from './shown-canvas.ts';
import type { Wish } from './wishes.ts';

/** A tool call that a wish needs. */
export interface Step {
  /** The ids of its calls begin with this. */
  id: string;
  name: string;
  /** The call's input, which may depend on the answers to earlier calls, by their step. */
  input(answers: Answers): Fields;
  /** The steps that have to succeed before. */
  after: readonly string[];
}

export type Answers = Readonly<Record<string, Fields | undefined>>;

export interface Plan {
  steps: readonly Step[];
  /** What the plan leaves to the person. */
  remarks: readonly string[];
}

/** Works out the tool calls for the wishes of a message, in a sensible order. */
export function makePlan(wishes: readonly Wish[], canvas: ShownCanvas): Plan {
  const parts = wishes.map((wish, place) => planWish(wish, `wish${place + 1}`, canvas));
  return {
    steps: parts.flatMap(({ steps = [] }) => steps),
    remarks: parts.flatMap(({ remark }) => remark ?? []),
  };
}

function planWish(
  wish: Wish,
  id: string,
  canvas: ShownCanvas,
): { steps?: Step[]; remark?: string } {
  if (wish.act === 'make') return planNew(wish, id, canvas);
  const card = canvas.cards.find(({ title }) => title === wish.card);
  if (!card) return { remark: `I can't find "${wish.card}" on the canvas.` };
  const target = { nodeId: card.id };
  const update = (patch: Fields | ((answers: Answers) => Fields)): Step => ({
    id: `${id}-update`,
    name: 'updateNodes',
    after: [],
    input: (answers) => ({
      updates: [
        {
          nodeType: card.type,
          target,
          patch: typeof patch === 'function' ? patch(answers) : patch,
        },
      ],
    }),
  });
  /** Adds to the words that the card has now. */
  const reword = (addition: string) =>
    update((answers) => ({
      prompt: `${newestWords(answers[`${id}-update`]) ?? card.prompt}${addition}`,
    }));
  const order = (after: readonly string[] = []): Step => ({
    id: `${id}-queue`,
    name: 'queueNodes',
    after,
    input: (answers) => ({
      targets: [{ nodeId: copyIn(answers[after[0] ?? '']) ?? card.id }],
      mode: 'targets_only',
    }),
  });

  switch (wish.act) {
    case 'change': {
      if (!card.isWhole) return { remark: selectFirst(card) };
      const changed = reword(`, with ${wish.addition}`);
      const isOrdered = !wish.isLater && (wish.isNow || card.hasResult);
      return { steps: isOrdered ? [changed, order([changed.id])] : [changed] };
    }
    case 'write':
      return card.isWhole
        ? { steps: [reword(` ${wish.sentence}`)] }
        : { remark: selectFirst(card) };
    case 'generate':
      return { steps: [order()] };
    case 'rename':
      return { steps: [update({ title: wish.title })] };
    case 'delete':
      return {
        steps: [
          {
            id: `${id}-delete`,
            name: 'deleteNodes',
            after: [],
            input: () => ({ targets: [target] }),
          },
        ],
      };
    case 'forget':
      return { remark: `All right, "${card.title}" stays as it is.` };
    case 'ask':
      return {
        remark: `"${card.title}" is made with ${card.model ?? 'no model'}, and looks good.`,
      };
  }
}

function planNew(
  { type, subjects, source, isLater }: Extract<Wish, { act: 'make' }>,
  id: string,
  { cards, defaults }: ShownCanvas,
) {
  const input = cards.find(({ title }) => title === source);
  if (source && !input) return { remark: `I can't find "${source}" on the canvas.` };
  // Like most models, it gives its nodes the same names in each message.
  const refs = subjects.map((_, place) => `${type.toLowerCase()}-${id.slice(4)}${place + 1}`);
  const targets = refs.map((clientRef) => ({ clientRef }));
  const create: Step = {
    id: `${id}-create`,
    name: 'createNodes',
    after: [],
    input: () => ({
      nodes: subjects.map((subject, place) => ({
        clientRef: refs[place],
        type,
        title: titleOf(subject),
        prompt: `${subject}, in soft light`,
        position: { x: place * 480, y: 0 },
        settings: { [type === 'Image' ? 'imageModel' : 'videoModel']: defaults[type] },
      })),
    }),
  };
  const connect: Step = {
    id: `${id}-connect`,
    name: 'connectNodes',
    after: [create.id],
    input: () => ({
      connections: targets.map((target) => ({
        source: { nodeId: input?.id },
        target,
        inputRole: 'image',
      })),
    }),
  };
  const changes = input ? [create, connect] : [create];
  const order: Step = {
    id: `${id}-queue`,
    name: 'queueNodes',
    after: changes.map((step) => step.id),
    input: () => ({
      targets,
      mode: input && !input.hasResult ? 'dependency_graph' : 'targets_only',
    }),
  };
  return { steps: isLater ? changes : [...changes, order] };
}

/** "a red fox" becomes "Red fox". */
export function titleOf(subject: string) {
  const words = subject.replace(/^(?:an?|the) /, '');
  return words.charAt(0).toUpperCase() + words.slice(1);
}

const selectFirst = ({ title }: ShownCard) =>
  `I see only the beginning of "${title}". Select it and ask me again.`;

/** The present words of a card, from an answer that the person has changed them meanwhile. */
function newestWords(answer: Fields | undefined) {
  const [, words] = /these words instead: ("(?:[^"\\]|\\.)*")/.exec(wordsOf(answer)) ?? [];
  return words && String(JSON.parse(words));
}

/** What went wrong, or what was left out. */
export function wordsOf(answer: Fields | undefined) {
  const warnings = (answer?.warnings ?? []) as { code: string; message: string }[];
  const objections = warnings.filter(({ code }) => !code.endsWith('Queue'));
  return [answer?.error, ...objections.map(({ message }) => message)].filter(Boolean).join(' ');
}

/** The copy that was made instead of a change. */
const copyIn = (answer: Fields | undefined) =>
  Object.values((answer?.createdNodeIds ?? {}) as Record<string, string>)[0];
