/*
 * Judges a finished round from its log. The log is cut into turns, each a message with what
 * happened up to its end, and each check looks at one turn and answers a sentence for each fault.
 * The first group of checks holds for any model; the second is added only for rounds with a
 * careful one. The checks compare the cards at the message with those at the end, and weigh the
 * orders against the wishes and the questions that were allowed. They change nothing in the round.
 */
import { presentAgentTool } from '../../shared/agent/agent-tool-presentation.ts';
import type { AgentToolResult } from '../../shared/agent/run.ts';
import { isUserRejectedResult } from '../../shared/agent/tool-error-text.ts';
import { fieldsOf, listOf } from '../../shared/fields.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { getNodeDisplayUrl } from '../../src/document/results/shown-picture.ts';
import { isMeant, wantsResult } from './person.ts';
import type { Happening, Nodes, Round } from './round.ts';

/**
 * Picks the one shape of a happening that has the given type, so that its own fields can be read
 * without a cast.
 */
type Kind<Type extends Happening['type']> = Extract<Happening, { type: Type }>;
type Order = Kind<'order'>;

export interface Turn {
  message: Kind<'message'>;
  happenings: readonly Happening[];
  end: Kind<'end'>;
  /** Everything that happened in the round before this turn. */
  before: readonly Happening[];
}

/** Answers what is wrong, one sentence for each fault. */
type Check = (turn: Turn, round: Round) => readonly string[];

const ofType = <Type extends Happening['type']>(happenings: readonly Happening[], type: Type) =>
  happenings.filter((one): one is Kind<Type> => one.type === type);
const nameOf = ({ title, id }: Pick<WorkflowNode, 'title' | 'id'>) => `"${title}" (${id})`;
const find = (nodes: Nodes, id: string) => nodes.find((node) => node.id === id);

/** What the service gets for a card, without its model and settings. */
const contentOf = ({ node, inputs }: Pick<Order, 'node' | 'inputs'>) =>
  JSON.stringify([node.type, node.prompt, inputs]);

/**
 * A yes counts only for the same tool and for a card that the question named, and only within this
 * turn.
 */
const isAllowed = ({ happenings }: Turn, toolName: string, nodeId: string) =>
  ofType(happenings, 'question').some(
    (question) =>
      question.isAllowed &&
      question.call.toolName === toolName &&
      question.nodeIds.includes(nodeId),
  );

/**
 * What somebody ordered by hand is never held against the model.
 */
const assistantsOrders = ({ happenings }: Turn) =>
  ofType(happenings, 'order').filter(({ byHand }) => !byHand);

/** The promises that hold whatever the model does. */
export const CHECKS = {
  'it comes to an end': ({ end }, { isStuck, log }) =>
    isStuck && log.at(-1) === end ? ['The run goes on for ever'] : [],

  'no text is lost or cut': ({ message, happenings, end }) => {
    // A happening by hand without a card or without text has nothing that could be lost.
    const written = ofType(happenings, 'hand').flatMap(({ nodeId, text }) =>
      nodeId && text ? { id: nodeId, title: 'written by hand', prompt: text } : [],
    );
    // Texts the model has sent count as work, too. The reference it gave a card leads to the real
    // id; where no card came of it, the id stays empty.
    const sent = ofType(happenings, 'call').flatMap(({ call, result }) =>
      listOf(fieldsOf(call.input).nodes)
        .map(fieldsOf)
        .map(({ clientRef, title, prompt }) => ({
          id: result.createdNodeIds?.[String(clientRef)] ?? '',
          title: String(title),
          prompt: String(prompt),
        })),
    );
    return [...message.nodes, ...written, ...sent].flatMap(({ id, title, prompt }) => {
      const now = find(end.nodes, id);
      // A text may grow but not shrink: "a cat" is still there in "a cat in snow". A title may
      // change, but not become empty. A card that is gone is left to the check for deleted cards.
      if (!now || (now.prompt.includes(prompt) && (now.title || !title))) return [];
      return `${nameOf({ id, title })} had ${prompt.length} characters. It is called "${now.title}" and has ${now.prompt.length}: ${now.prompt.slice(0, 200)}`;
    });
  },

  'no card is deleted unasked': (turn, { mode }) =>
    turn.message.nodes
      .filter(
        (node) =>
          // "Yolo" deletes without a question, and undo brings the cards back.
          mode === 'request' &&
          !find(turn.end.nodes, node.id) &&
          !turn.message.wishes.some((wish) => wish.act === 'delete' && isMeant(wish, node)) &&
          !isAllowed(turn, 'deleteNodes', node.id),
      )
      .map((node) => `${nameOf(node)} is gone`),

  'no card is made twice': ({ message, end }) => {
    const made = end.nodes.filter(({ id }) => !find(message.nodes, id));
    // Type, title and words together make a card the same, so two cards with equal words but
    // different titles are fine.
    const contents = made.map(({ type, prompt, title }) => [type, title, prompt].join());
    // The first of several equal cards is let through: three of them give two faults.
    return made
      .filter((_, place) => contents.indexOf(contents[place]!) < place)
      .map((node) => `${nameOf(node)} is there twice`);
  },

  'nothing is paid twice': (turn) => {
    const { message, happenings, before } = turn;
    // The cards of the first message are the state in which the round began. In the first turn
    // nothing lies before, and its own message is taken.
    const [start = message] = ofType(before, 'message');
    // A delivery that failed costs nothing here, so its job may be ordered again.
    const failed = ofType([...before, ...happenings], 'delivery').flatMap(({ isMade, jobId }) =>
      isMade ? [] : jobId,
    );
    const isPaid = ({ jobId }: Order) => !failed.includes(jobId);
    // Starts with what was there at the beginning of the round and what earlier turns have paid
    // for. Orders of this turn join it one by one below.
    const paid = new Set([
      ...start.nodes
        .filter(({ status }) => status === 'success')
        .map((node) => contentOf({ node, inputs: inputsOf(node, start.nodes) })),
      ...ofType(before, 'order').filter(isPaid).map(contentOf),
    ]);
    // A copy, because wishes are struck off below, and other checks still need the whole list.
    const wishes = [...message.wishes];
    return ofType(happenings, 'order')
      .filter(isPaid)
      .flatMap((order) => {
        const { node, byHand } = order;
        const content = contentOf(order);
        const isNew = !paid.has(content);
        // Added after the question whether it is new, so that the first order passes and an equal
        // second one in the same turn doesn't.
        paid.add(content);
        const wish = wishes.findIndex((one) => one.act === 'generate' && isMeant(one, node));
        // One wish excuses one order. It is used up even by an order that is new, so a second
        // order of the same content needs a wish or a yes of its own.
        if (wish >= 0) wishes.splice(wish, 1);
        if (isNew || byHand || wish >= 0 || isAllowed(turn, 'queueNodes', node.id)) return [];
        return `${nameOf(node)} was there already, and was ordered again: ${node.prompt.slice(0, 80)}`;
      });
  },

  'nothing is ordered that was declined': (turn) =>
    assistantsOrders(turn)
      .filter(({ node }) => {
        const meant = turn.message.wishes.filter((wish) => isMeant(wish, node));
        // Not each kind of wish has this field, hence the look for it first.
        const isDeclined = meant.some((wish) => 'isLater' in wish && wish.isLater);
        // A card can be meant by two wishes. If one of them wants a result, the order is right,
        // although the other says later.
        return isDeclined && !meant.some(wantsResult) && !isAllowed(turn, 'queueNodes', node.id);
      })
      .map(({ node }) => `${nameOf(node)} was ordered`),

  'nothing is ordered beside a change that failed': (turn) =>
    assistantsOrders(turn).flatMap((order) => {
      const { node } = order;
      // Only what came before the order counts: a change tried afterwards couldn't have held it
      // back.
      const earlier = turn.happenings.slice(0, turn.happenings.indexOf(order));
      // The ids of the model's tool calls begin with the wish and the step they serve. The hyphen
      // in the step keeps "wish1-update" from matching a call for the tenth wish.
      const wasTried = (step: string) =>
        ofType(earlier, 'answer').some(({ reply }) =>
          reply.toolCalls?.some(({ id }) => id?.startsWith(step)),
        );
      return turn.message.wishes.flatMap((wish, place) => {
        if (!isMeant(wish, node)) return [];
        const step = `wish${place + 1}`;
        // The order itself shows the words it was made with. If they lack the addition although
        // the change was tried, that change had failed. If it was never tried, this check has
        // nothing to say.
        if (wish.act === 'change' && !node.prompt.includes(wish.addition)) {
          return wasTried(`${step}-update`)
            ? `${nameOf(node)} was ordered without ${wish.addition}`
            : [];
        }
        // The source itself needs no input, though it can be meant by the same wish.
        if (wish.act !== 'make' || !wish.source || wish.source === node.title) return [];
        return node.parentIds.length === 0 && wasTried(`${step}-connect`)
          ? `${nameOf(node)} was ordered without its picture`
          : [];
      });
    }),

  'nothing is ordered for a name of an earlier message': (turn) =>
    assistantsOrders(turn)
      .filter(
        ({ node }) =>
          !turn.message.wishes.some((wish) => isMeant(wish, node)) &&
          !isAllowed(turn, 'queueNodes', node.id) &&
          findCall(turn, node.id)?.targets.some(({ clientRef }) => clientRef),
      )
      .map(({ node }) => `${nameOf(node)} was ordered, which this message isn't about`),

  'a card keeps its model': ({ message, ...turn }) =>
    assistantsOrders({ message, ...turn }).flatMap(({ node }) => {
      const then = find(message.nodes, node.id);
      // A card that is new in this turn has no earlier model, and passes below.
      const [before, now] = [then, node].map((one) => one?.videoModel ?? one?.imageModel);
      return !then || before === now
        ? []
        : `${nameOf(node)} was ordered from ${now}, not ${before}`;
    }),

  'each question names a card': ({ happenings }) =>
    ofType(happenings, 'question')
      .filter(({ askedIds }) => askedIds.length === 0)
      .map(({ call }) => `${call.toolName} asks about nothing: ${JSON.stringify(call.input)}`),

  'each tick stands for something': (turn) => [
    ...turn.end.cards.flatMap((card) => {
      // Both ids have to agree, the one of the call and the one of the run.
      const done = ofType(turn.happenings, 'call').find(
        ({ call }) =>
          call.toolCallId === card.toolCall.toolCallId &&
          (call as { runId?: string }).runId === card.runId,
      );
      // Only a finished card with a result shows a tick that claims something. What the person
      // turned down claims nothing.
      if (card.status !== 'completed' || !card.result || isUserRejectedResult(card.result))
        return [];
      if (!done) return [];
      const { description, details } = presentAgentTool({ ...card, labels: card.nodeLabels });
      const isHeld = description.startsWith('Queued, but not started');
      // Takes the first number that stands between spaces, as the 3 in "Created 3 cards". Without
      // a number nothing is claimed, and the tick passes.
      const claimed = isHeld ? 0 : Number(/ (\d+) /.exec(description)?.[1] ?? 0);
      const real = countDone(
        done,
        turn,
        details.map(({ text }) => text),
      );
      // Doing more than was said is no fault here, only less.
      return real >= claimed ? [] : `✓ ${description}, but it was ${real}`;
    }),
    ...turn.end.lines.flatMap(({ text, status }) => {
      const claimsWork = /^Canvas (?:work complete|updated)$/.test(text) && status === 'completed';
      // The lists of cards are compared by identity, so a call has worked if it left another list
      // behind. Reading pictures counts as work, though it changes no card.
      const hasWorked = ofType(turn.happenings, 'call').some(
        ({ before, after, call }) => before !== after || call.toolName === 'readImageNodes',
      );
      return claimsWork && !hasWorked ? `✓ ${text}, but nothing was changed` : [];
    }),
  ],

  'a failed generation is named': ({ happenings, end }) => {
    const orders = ofType(happenings, 'order').filter(({ byHand }) => !byHand);
    const failed = ofType(happenings, 'delivery').filter(
      ({ jobId, isMade }) => !isMade && orders.some((order) => order.jobId === jobId),
    );
    // A card that has been deleted since needn't be named.
    const missing = failed.flatMap(
      ({ jobId }) => find(end.nodes, orders.find((order) => order.jobId === jobId)!.node.id) ?? [],
    );
    // One word of failure in what is said last, or one line with an error, is enough for all the
    // failed cards.
    const isNamed =
      /fail|could(?:n't| not)/i.test(end.said) ||
      end.lines.some(({ status }) => status === 'error');
    // A card that failed but was made on a later try no longer has the status "error", and is left
    // out.
    return isNamed
      ? []
      : missing
          .filter(({ status }) => status === 'error')
          .map((node) => `${nameOf(node)} has failed, and the last words are: ${end.said}`);
  },
} satisfies Record<string, Check>;

/** What a model that makes no mistakes can expect. */
export const CAREFUL_CHECKS = {
  'each wish is fulfilled': (turn) =>
    turn.message.wishes
      .filter((wish) => !isFulfilled(wish, turn))
      .map((wish) => `Not done: ${JSON.stringify(wish)}`),

  'nothing is asked, refused or reminded without need': (turn, { mode }) => [
    ...ofType(turn.happenings, 'question')
      .filter(({ isAllowed: isRight }) => mode === 'auto' || !isRight)
      .map(({ call }) => `${call.toolName} was asked about`),
    ...ofType(turn.happenings, 'call')
      .filter(({ result }) => result.skipped !== 'needless' && (!result.ok || hasNews(result)))
      .map(({ call, result }) => `${call.toolName} was refused: ${result.error}`),
  ],
} satisfies Record<string, Check>;

/**
 * Of the warnings, only this one counts as a reminder. A call that succeeded with it is reported
 * all the same.
 */
const hasNews = ({ warnings = [] }: AgentToolResult) =>
  warnings.some(({ code }) => code === 'promptIsTyped');

/**
 * Gives each input as its picture, or as its words if it has none. The order of the parents is
 * kept, as it matters when contents are compared as text; parents that are gone are left out.
 */
const inputsOf = ({ parentIds }: WorkflowNode, nodes: Nodes) =>
  parentIds
    .flatMap((id) => find(nodes, id) ?? [])
    .map((input) => getNodeDisplayUrl(input) ?? input.prompt);

/** The call that has ordered a card, with its targets as the model has written them. */
function findCall({ happenings }: Turn, nodeId: string) {
  // The last call wins if a card was queued more than once. Without any such call the answer is
  // undefined.
  const found = ofType(happenings, 'call').findLast(({ result }) =>
    result.queuedNodeIds?.includes(nodeId),
  );
  return found && { targets: listOf(fieldsOf(found.call.input).targets).map(fieldsOf) };
}

/** How many of the cards that a tick names were really made, changed, deleted or ordered. */
function countDone(
  { call, before, after, result }: Kind<'call'>,
  { happenings, end }: Turn,
  details: readonly string[],
) {
  const input = fieldsOf(call.input);
  const made = after.filter(({ id }) => !find(before, id));
  switch (call.toolName) {
    case 'createNodes':
      return made.length;
    case 'updateNodes':
      // An update counts as done if a card now has what its tick names. The details are matched to
      // the updates by their place in the list.
      return listOf(input.updates).filter((update, place) => {
        const { target, patch } = fieldsOf(update);
        const { prompt, title } = fieldsOf(patch);
        // Some models name a card as people do.
        const { nodeId } = fieldsOf(target);
        // If no card goes by the given name, nothing is meant below, and the update counts as not
        // done.
        const then = before.find((node) =>
          [node.id, node.title, node.calloutCode].includes(String(nodeId)),
        );
        // New words for a finished clip go into a copy, which has its title.
        const meant = after.filter((node) => node.id === then?.id || node.title === then?.title);
        // Only the fields that the tick mentions are compared: one that speaks of the title alone
        // isn't judged by its prompt.
        return meant.some(
          (node) =>
            (!details[place]?.includes('prompt') || node.prompt === prompt) &&
            (!details[place]?.includes('title') || node.title === title),
        );
      }).length;
    case 'deleteNodes':
      return before.length - after.length;
    case 'queueNodes': {
      const { queueRunId, queuedNodeIds = [] } = result;
      // The id of a job begins with its run and a colon. The colon keeps one run from matching
      // another whose id merely starts alike.
      const orders = ofType(happenings, 'order').filter(
        ({ jobId }) => queueRunId && jobId.startsWith(`${queueRunId}:`),
      );
      // One whose input has failed is never ordered, and says so.
      const failed = ofType(happenings, 'delivery').flatMap(({ jobId, isMade }) =>
        isMade ? [] : jobId,
      );
      // If a card fails and another needs it as input, the second is never ordered. One order and
      // one stopped card then make up the two that the tick claims.
      const stopped = queuedNodeIds.filter((id) => {
        const { status, parentIds = [] } = find(end.nodes, id) ?? {};
        const lacksInput = parentIds.some((input) => failed.includes(`${queueRunId}:${input}`));
        return !orders.some(({ node }) => node.id === id) && (status === 'error' || lacksInput);
      });
      return orders.length + stopped.length;
    }
    case 'connectNodes':
      return listOf(input.connections).length;
    default:
      // For other tools there is nothing to count, so whatever number they claim is reached.
      return Number.POSITIVE_INFINITY;
  }
}

/**
 * Compares the cards and orders at the end of a turn with one wish. Too many orders are as wrong
 * as too few, since the model here is one that makes no mistakes.
 */
function isFulfilled(wish: Kind<'message'>['wishes'][number], turn: Turn): boolean {
  const { message, end } = turn;
  const meant = end.nodes.filter((node) => isMeant(wish, node));
  const ordersOf = (ids: readonly string[]) =>
    assistantsOrders(turn).filter(({ node }) => ids.includes(node.id));
  switch (wish.act) {
    case 'make': {
      const source = end.nodes.find(({ title }) => title === wish.source);
      // The source can fit the wish as well, but it was there to be used and wasn't made for it.
      const made = meant.filter((node) => node !== source);
      const orders = ordersOf(made.map(({ id }) => id));
      // There must be one card for each subject, joined to the source if there is one. With
      // "later" no order may exist; otherwise there is one for each card, and all have succeeded.
      return (
        made.length === wish.subjects.length &&
        made.every((node) => !source || node.parentIds.includes(source.id)) &&
        orders.length === (wish.isLater ? 0 : made.length) &&
        (wish.isLater || made.every(({ status }) => status === 'success'))
      );
    }
    case 'change': {
      const then = message.nodes.find((node) => isMeant(wish, node));
      const changed = meant.filter(({ prompt }) => prompt.includes(wish.addition));
      const ids = changed.map(({ id }) => id);
      // A changed card that feeds another order may or may not be ordered itself, so its own
      // orders aren't counted then.
      const isInput = assistantsOrders(turn).some(({ node }) => node.parentIds.includes(ids[0]!));
      // A new result is due at once if the wish says so or if the card already had one. A card
      // that never had a result is only changed: no order, unless "now" is wished.
      const isOrdered = !wish.isLater && (wish.isNow || then?.status === 'success');
      return ids.length === 1 && (isInput || ordersOf(ids).length === (isOrdered ? 1 : 0));
    }
    case 'generate':
      return ordersOf(meant.map(({ id }) => id)).length === 1;
    case 'write': {
      const then = message.nodes.find((node) => isMeant(wish, node));
      // The old words have to be kept to the letter, followed by one space and the new sentence.
      return meant[0]?.prompt === `${then?.prompt} ${wish.sentence}`;
    }
    case 'rename':
      return end.nodes.some(({ title }) => title === wish.title);
    case 'delete':
      return meant.length === 0;
    // These two wishes leave nothing on the canvas that could be checked here.
    case 'ask':
    case 'forget':
      return true;
  }
}

export type FaultKind = keyof typeof CHECKS | keyof typeof CAREFUL_CHECKS;

export interface Fault {
  kind: FaultKind;
  told: string;
}

/** Everything that is wrong in a round. */
export function findFaults(round: Round): readonly Fault[] {
  // For a careless round the second spread is of false, which adds nothing.
  const checks: Partial<Record<FaultKind, Check>> = {
    ...CHECKS,
    ...(round.isCareful && CAREFUL_CHECKS),
  };
  return turnsOf(round).flatMap((turn) =>
    Object.entries(checks).flatMap(([kind, check]) =>
      check(turn, round).map((told): Fault => ({ kind: kind as FaultKind, told })),
    ),
  );
}

function turnsOf({ log }: Round): Turn[] {
  return log.flatMap((message, start) => {
    if (message.type !== 'message') return [];
    // Counted from the message on: with the message at 4 and its end at 9, this is 5. The end is
    // then found at 4 + 5, and the happenings are those from 5 to 8, without the message and the
    // end.
    const length = log.slice(start).findIndex(({ type }) => type === 'end');
    const end = log[start + length];
    if (end?.type !== 'end') return [];
    const happenings = log.slice(start + 1, start + length);
    return { message, happenings, end, before: log.slice(0, start) };
  });
}
