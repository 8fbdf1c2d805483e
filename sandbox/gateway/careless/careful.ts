import type { Fields } from '../../http/call.ts';
import { readSituation } from '../conversations/scene.ts';
import type { Reply } from '../conversations/script.ts';
import { latestTurn, type Message, textOf } from '../messages.ts';
import { type Answers, makePlan, type Plan, type Step, wordsOf } from './plan.ts';
import { readShownCanvas, type ShownCanvas } from './shown-canvas.ts';
import { readWishes, type Wish } from './wishes.ts';

const MOST_TRIES = 3;

/** How many steps of its plan a model takes in one answer. */
export const PACES = ['one step', 'changes before orders', 'everything at once'] as const;
export type Pace = (typeof PACES)[number];

export interface Turn {
  wishes: readonly Wish[];
  canvas: ShownCanvas;
  plan: Plan;
  /** All calls of this turn with their answers, in order. */
  calls: readonly { id: string; name: string; input: unknown; answer: Fields }[];
  /** The latest answer to each step of the plan. */
  answers: Answers;
  /** Whether the application has just asked for a forgotten generation. */
  isReminded: boolean;
  /** The generations that have failed. */
  failures: readonly { nodeId: string; error?: string }[];
}

/** Finds out what the person wants, what is planned for it and what has been done already. */
export function readTurn(messages: readonly Message[]): Turn {
  const { turn, wish } = latestTurn(messages);
  const wishes = readWishes(wish);
  const canvas = readShownCanvas(messages);
  const plan = makePlan(wishes, canvas);
  const answerTo = new Map(
    turn.flatMap((message) =>
      message.role === 'tool'
        ? [[message.tool_call_id, JSON.parse(textOf(message)) as Fields] as const]
        : [],
    ),
  );
  const calls = turn.flatMap(({ tool_calls = [] }) =>
    tool_calls.map(({ id = '', function: called }) => ({
      id,
      name: called.name,
      input: JSON.parse(called.arguments ?? '{}') as unknown,
      answer: answerTo.get(id) ?? {},
    })),
  );
  const answers = Object.fromEntries(
    plan.steps.map(({ id }) => [id, calls.findLast((call) => isOf(call, id))?.answer]),
  );
  return {
    wishes,
    canvas,
    plan,
    calls,
    answers,
    isReminded: /Call queueNodes on those nodes now/.test(textOf(messages.at(-1))),
    failures: readSituation(messages).jobs.filter(({ status }) => status === 'failed'),
  };
}

/** Whether the call was made for this step. All calls of a turn are numbered. */
const isOf = ({ id }: { id: string }, step: string) => id.replace(/#\d+$/, '') === step;

/** Whether what a call was made for is done, by itself or by an earlier one. */
export const isDone = (answer: Fields | undefined) =>
  answer?.ok === true
    ? !wordsOf(answer).includes('these words instead')
    : wordsOf(answer).includes('was ordered before');

/** The next answer of a model that makes no mistakes. */
export function answerCarefully(turn: Turn, pace: Pace): Reply {
  const steps = findNextSteps(turn, pace);
  if (steps.length === 0) return { text: sumUp(turn) };
  return { toolCalls: steps.map((step) => callOf(step, turn)) };
}

export const callOf = ({ id, name, input }: Step, { answers }: Turn) => ({
  id,
  name,
  input: input(answers),
});

/** The steps that can be taken now. */
export function findNextSteps({ plan, calls, answers }: Turn, pace: Pace): readonly Step[] {
  const triesOf = ({ id }: Step) => calls.filter((call) => isOf(call, id)).length;
  const latestOf = (id: string) => calls.findLastIndex((call) => isOf(call, id));
  /** An order that came before a change has to be repeated, since it lacks that. */
  const isOpen = ({ id, after }: Step) =>
    !isDone(answers[id]) || after.some((other) => latestOf(other) > latestOf(id));
  const open = plan.steps.filter((step) => isOpen(step) && triesOf(step) < MOST_TRIES);
  const ready: Step[] = [];
  for (const step of open) {
    const isReady = step.after.every(
      (id) =>
        isDone(answers[id]) ||
        (pace !== 'one step' && ready.some((other) => other.id === id && mayJoin(step))),
    );
    if (isReady) ready.push(step);
  }
  return pace === 'one step' ? ready.slice(0, 1) : ready;

  function mayJoin({ name }: Step) {
    return pace === 'everything at once' || name !== 'queueNodes';
  }
}

function sumUp({ plan, answers, failures }: Turn) {
  const missing = plan.steps.filter(({ id }) => !isDone(answers[id]));
  const sentences = [
    ...plan.remarks,
    ...missing.map(({ id, name }) => `${name} failed: ${wordsOf(answers[id])}`),
    ...failures.map(({ error }) => `A generation failed: ${error ?? 'no reason was given'}.`),
  ];
  return sentences.join(' ') || (plan.steps.length ? 'All of it is done.' : 'How can I help?');
}
