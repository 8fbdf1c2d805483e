/*
 * Plays a person at random: `speak` invents one or two wishes, selects cards, logs the message and
 * sends it, and `look` then answers what the assistant asks. The two share `wishes`, which each
 * message replaces, so a question is judged by the latest message alone. Every choice comes from
 * the given `Random`, so adding or moving a draw changes all that follows. Happenings are logged
 * before they are carried out, which keeps the log in the order of cause and effect.
 */
import { titleOf } from '../../sandbox/gateway/careless/plan.ts';
import { sayWish, type Wish } from '../../sandbox/gateway/careless/wishes.ts';
import { isImportedNode, type WorkflowNode } from '../../shared/workflow-node.ts';
import { isLive } from '../../src/queue/queue-job.ts';
import type { AssistantWindow } from '../kit/assistant-world.ts';
import type { Random } from '../kit/random.ts';
import type { Happening } from './round.ts';

/**
 * Each entry is used at most once per person, which keeps the cards made from them apart.
 */
const SUBJECTS = [
  'a red fox',
  'an old sailing boat',
  'the moon over a lake',
  'a paper crane',
  'a sleeping dragon',
  'a blue door',
  'an astronaut on a bicycle',
  'a bowl of cherries',
  'a clockwork owl',
  'the last tram at night',
  'a garden in fog',
  'a glass whale',
  'a stone staircase',
  'an empty theatre',
  'a red tractor',
  'a nest of swallows',
  'a frozen waterfall',
  'a market in the rain',
];
const ADDITIONS = [
  'a red kite',
  'heavy snow',
  'two white horses',
  'a rainbow',
  'a crowd of people',
  'a full moon',
  'flying lanterns',
  'a black cat',
  'tall grass',
  'a broken umbrella',
];
const SENTENCES = [
  'Then it begins to rain.',
  'Nobody answers.',
  'The door stays open.',
  'She counts the steps.',
  'Everything is quiet again.',
  'The lamp goes out.',
  'A dog barks twice.',
  'They begin again.',
  'The last ferry has left.',
  'He forgot the key.',
];
const TITLES = [
  'Opening',
  'Second thoughts',
  'Finale',
  'Spare part',
  'For Anna',
  'Interlude',
  'Take two',
];

/** Whether the person had this card in mind. Cards are recognised by their titles, as people do it. */
export const isMeant = (wish: Wish, { title }: Pick<WorkflowNode, 'title'>) =>
  wish.act === 'make'
    ? title === wish.source || wish.subjects.some((subject) => titleOf(subject) === title)
    : title === wish.card;

/** Whether the person wants something generated now. */
export const wantsResult = (wish: Wish) =>
  ['make', 'change', 'generate'].includes(wish.act) && !('isLater' in wish && wish.isLater);

/** A person who speaks with the assistant, answers its questions and works on the canvas meanwhile. */
export function createPerson(
  { pick, chance, between }: Random,
  { isCareful, log, window }: { isCareful: boolean; log: Happening[]; window: AssistantWindow },
) {
  const { assistant, canvas, queue } = window;
  // Copies, because `takeFrom` removes what it returns and the lists above must stay whole for the
  // next person.
  const said = { subjects: [...SUBJECTS], additions: [...ADDITIONS], sentences: [...SENTENCES] };
  const titles = [...TITLES];
  // The list must not be empty: the `!` only quiets the type check.
  const takeFrom = <One>(list: One[]) => list.splice(Math.floor(between(0, list.length)), 1)[0]!;
  let wishes: readonly Wish[] = [];

  /** A wish about one of these cards, or about a new one. */
  function inventWish(cards: WorkflowNode[], isLater: boolean): Wish {
    // Repeated entries serve as weights: three of seven are “make”. Without cards, every act
    // becomes “make”.
    const act = pick(['make', 'make', 'make', 'change', 'change', 'other', 'other'] as const);
    if (act === 'make' || cards.length === 0) {
      const type = pick(['Image', 'Image', 'Video'] as const);
      const pictures = cards.filter((card) => card.type === 'Image');
      const source =
        type === 'Video' && pictures.length > 0 && chance(0.6) ? pick(pictures) : undefined;
      // Takes the source out of the caller's list, as `takeFrom(cards)` does below, so that a
      // second wish in the same message can't concern the same card.
      if (source) cards.splice(cards.indexOf(source), 1);
      const subjects = [1, 2, 3]
        .slice(0, source ? 1 : pick([1, 1, 1, 2, 3]))
        .map(() => takeFrom(said.subjects));
      return { act: 'make', type, subjects, source: source?.title, isLater };
    }
    const node = takeFrom(cards);
    const card = node.title!;
    const isGenerated = node.type !== 'Text' && !isImportedNode(node);
    // A “change” that meets a text or an imported card isn't dropped but falls through to the acts
    // below.
    if (act === 'change' && isGenerated) {
      const addition = takeFrom(said.additions);
      return { act, card, addition, isLater, isNow: !isLater && chance(0.5) };
    }
    if (node.type === 'Text' && chance(0.7)) {
      return { act: 'write', card, sentence: takeFrom(said.sentences) };
    }
    if (isGenerated && !isLater && chance(0.6)) {
      return { act: 'generate', card, isAgain: node.status === 'success' };
    }
    const last = pick(['rename', 'delete', isLater ? 'forget' : 'ask'] as const);
    if (last === 'rename') return { act: last, card, title: takeFrom(titles) };
    return last === 'forget' ? { act: last, card, isLater: true } : { act: last, card };
  }

  function answerQuestion() {
    const { toolCards } = assistant.store.getState();
    // One question per look; others wait for the next.
    const question = toolCards.find(({ status }) => status === 'approval');
    if (!question) return;
    const { toolCall: call, runId, asked } = question;
    const { nodes } = window.tools.findConcernedNodes(call, runId, asked);
    // Whether the card was ordered with its present prompt since the last message and has
    // succeeded. Such a wish is fulfilled, so a question about generating it again gets a no.
    const isThere = ({ id, prompt }: WorkflowNode) =>
      log
        .slice(log.findLastIndex(({ type }) => type === 'message'))
        .some((one) => one.type === 'order' && one.node.id === id && one.node.prompt === prompt) &&
      canvas.getNode(id)?.status === 'success';
    const isWished = (node: WorkflowNode) =>
      !isThere(node) &&
      wishes.some(
        (wish) =>
          isMeant(wish, node) &&
          (call.toolName === 'deleteNodes' ? wish.act === 'delete' : wantsResult(wish)),
      );
    // A card that feeds a wished one in the same question is accepted too, such as the picture
    // from which a wished clip starts.
    const isInput = ({ id }: WorkflowNode) =>
      nodes.some((node) => isWished(node) && node.parentIds.includes(id));
    // One unwished card is enough for a no. A question that concerns no cards passes, since
    // `every` holds for an empty list.
    const isRight = nodes.every((node) => isWished(node) || isInput(node));
    // Some don't look closely.
    const isAllowed = isRight || (!isCareful && chance(0.1));
    const nodeIds = nodes.map(({ id }) => id);
    const askedIds = Object.keys(asked ?? {});
    log.push({ type: 'question', call, askedIds, nodeIds, isAllowed });
    if (isAllowed) void assistant.runCanvasToolCall(call);
    else void assistant.rejectToolCall(call);
  }

  function workByHand() {
    const node = pick(canvas.getState().nodes);
    // Card and deed are drawn separately, so many pairs don't fit, such as writing on a picture,
    // and then nothing happens.
    const deed = pick(['writes', 'generates', 'stops'] as const);
    if (deed === 'stops') {
      log.push({ type: 'hand', deed });
      assistant.cancelRun();
    } else if (node?.type === 'Text' && deed === 'writes') {
      const text = ` ${takeFrom(said.sentences)}`;
      log.push({ type: 'hand', deed, nodeId: node.id, text });
      canvas.edit({ kind: 'patch', id: node.id, patch: { prompt: node.prompt + text } });
    } else if (node && isReady(node) && deed === 'generates') {
      generate(node.id);
    }
  }

  /** Whether the card can be generated, and hasn't been yet. */
  const isReady = ({ type, status, parentIds }: WorkflowNode) =>
    type !== 'Text' &&
    status === 'idle' &&
    parentIds.every((id) => canvas.getNode(id)?.status === 'success');

  function generate(nodeId: string) {
    log.push({ type: 'hand', deed: 'generates', nodeId });
    queue.requestNodes([nodeId]);
  }

  /** Starts what the assistant has only put into the queue, since it waits for that. */
  function startHeld() {
    // Takes the first held job that is still live, and starts it as the person's own deed.
    const held = queue.store.getState().jobs.find((job) => job.held && isLive(job));
    if (held) generate(held.nodeId);
  }

  return {
    /** Sends the next message. */
    async speak() {
      const { nodes } = canvas.getState();
      // Wishes know cards by title only, so a title borne by two cards rules out both.
      const cards = nodes.filter(
        ({ title }) => title && nodes.filter((other) => other.title === title).length === 1,
      );
      // Drawn once, so both wishes of a message are for now or both for later.
      const isLater = chance(0.25);
      wishes = [1, 2].slice(0, pick([1, 1, 2])).map(() => inventWish(cards, isLater));
      const selected = nodes.filter((node) => wishes.some((wish) => isMeant(wish, node)));
      // A careless person sometimes forgets to select, and then the words alone must do.
      const ids = isCareful || chance(0.6) ? selected.map(({ id }) => id) : [];
      canvas.select(ids);
      const text = wishes.map((wish) => sayWish(wish, pick)).join(' ');
      // `nodes` was read before sending, so the log shows the canvas that the person had in view.
      log.push({ type: 'message', text, wishes, selected: ids, nodes });
      await assistant.sendAgentMessage({ text, attachments: [] });
    },

    /** Answers a question, and sometimes does something else meanwhile. */
    look() {
      answerQuestion();
      if (!isCareful && chance(0.03)) workByHand();
      if (chance(0.1)) startHeld();
    },
  };
}
