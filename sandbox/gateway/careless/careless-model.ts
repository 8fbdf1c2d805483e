import type { Fields } from '../../http/call.ts';
import type { Reply } from '../conversations/script.ts';
import type { Message } from '../messages.ts';
import { createRandom, type Random } from '../random.ts';
import { answerCarefully, PACES, type Pace, readTurn } from './careful.ts';
import { MISTAKES, type MistakeName } from './mistakes.ts';

const NAMES = Object.keys(MISTAKES) as MistakeName[];
/** Each model has a few weaknesses, and makes the other mistakes rarely. */
const MOST_WEAKNESSES = 3;
const SHARE_OF_WEAKNESS = 0.5;
const SHARE_OF_OTHERS = 0.02;

interface Habits {
  random: Random;
  pace: Pace;
  weaknesses: readonly MistakeName[];
  lastCalls: NonNullable<Reply['toolCalls']>;
}

/**
 * A chat model that understands the wishes of `wishes.ts` and fulfils them sensibly, but with the
 * mistakes of real models. The same seed makes the same mistakes. With `isCareful` it makes none.
 */
export function createCarelessModel({
  seed,
  isCareful = false,
  onMistake,
}: {
  seed: string;
  isCareful?: boolean;
  onMistake?(name: MistakeName): void;
}) {
  const runs = new Map<string, Habits>();

  function habitsOf(runId: string) {
    const known = runs.get(runId);
    if (known) return known;
    const random = createRandom(`${seed} ${runs.size}`);
    const habits: Habits = {
      random,
      pace: random.pick(PACES),
      weaknesses: Array.from({ length: MOST_WEAKNESSES }, () => random.pick(NAMES)),
      lastCalls: [],
    };
    runs.set(runId, habits);
    return habits;
  }

  return function answer(request: Fields, runId: string): Reply {
    const forced = (request.tool_choice as { function?: { name: string } })?.function?.name;
    if (forced) return { toolCalls: [{ name: forced, input: { skillId: 'skill-index' } }] };
    const habits = habitsOf(runId);
    const { random, weaknesses, lastCalls } = habits;
    const turn = readTurn(request.messages as Message[]);
    let reply = answerCarefully(turn, habits.pace);
    for (const name of isCareful ? [] : NAMES) {
      const isWeakness = weaknesses.includes(name);
      if (!random.chance(isWeakness ? SHARE_OF_WEAKNESS : SHARE_OF_OTHERS)) continue;
      const careless = MISTAKES[name]({ turn, careful: reply, lastCalls, random });
      if (!careless) continue;
      onMistake?.(name);
      reply = careless;
    }
    const toolCalls = reply.toolCalls?.map((call, place) => ({
      ...call,
      // The ids of a turn's calls are numbered, so that a repeated call is another one.
      id: `${call.id?.replace(/#.*/, '')}#${turn.calls.length + place + 1}`,
    }));
    habits.lastCalls = toolCalls ?? [];
    return toolCalls ? { ...reply, toolCalls } : reply;
  };
}
