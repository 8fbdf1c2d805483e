import type { Fields } from '../../http/call.ts';
import { createCarelessModel } from '../careless/careless-model.ts';
import { latestTurn, type Message } from '../messages.ts';
import { everyday } from './everyday.ts';
import { hostile, overgrown } from './hostile.ts';
import { nightTrain } from './night-train.ts';
import { orbitShot } from './orbit-shot.ts';
import { paperBoat } from './paper-boat.ts';
import { readSituation } from './scene.ts';
import type { Conversation, Reply } from './script.ts';
import { troubles } from './troubles.ts';

/**
 * Prepared conversations that always run the same, for tests, benchmarks and work on the
 * assistant's panel. To start one, write "sandbox:" and its name to the assistant, such as
 * "sandbox:stall", or the request in its `asks`.
 */
const CONVERSATIONS: Readonly<Record<string, Conversation>> = {
  'paper-boat': paperBoat,
  'night-train': nightTrain,
  'orbit-shot': orbitShot,
  hostile,
  overgrown,
  ...everyday,
  ...troubles,
};

/**
 * Plays the conversations, and remembers for each run which step comes next. After "sandbox:careless",
 * a model reads the message that makes the mistakes of real ones.
 */
export function createConversationPlayer() {
  const positions = new Map<string, number>();
  const playCarelessly = createCarelessModel({ seed: String(Date.now()) });

  /**
   * The next reply of the conversation that the user's message names, or nothing when it names
   * none.
   */
  return function play(request: Fields, runId: string): Reply | undefined {
    const messages = request.messages as Message[];
    const { wish } = latestTurn(messages);
    if (wish.startsWith('sandbox:careless ')) return playCarelessly(request, runId);
    const name = nameIn(wish);
    const conversation = CONVERSATIONS[name];
    const isForced = typeof request.tool_choice === 'object';
    if (!conversation || (isForced && !conversation.isStubborn)) return undefined;

    const { steps } = conversation;
    const scene = readSituation(messages);
    const place = `${runId} ${name}`;
    const begin = Math.min(positions.get(place) ?? 0, steps.length - 1);
    for (const [index, step] of steps.slice(begin).entries()) {
      const reply = typeof step === 'function' ? step(scene) : step;
      if (!reply) continue;
      positions.set(place, begin + index + 1);
      return reply;
    }
  };
}

function nameIn(wish: string) {
  const [, named] = /\bsandbox:([\w-]+)/.exec(wish) ?? [];
  if (named && Object.hasOwn(CONVERSATIONS, named)) return named;
  const plain = wish.trim().toLowerCase();
  const asked = Object.entries(CONVERSATIONS).find(([, { asks }]) => asks && plain.includes(asks));
  return asked?.[0] ?? '';
}
