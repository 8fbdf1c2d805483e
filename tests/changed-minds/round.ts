/*
 * Plays random deeds on a canvas of its own until enough of them have counted, a finding stops it
 * or the tries run out. One seed settles the keys, FFmpeg and the deeds. The round object travels
 * through the deeds and both checks, which read and extend it, and goes back to the caller with
 * its story and findings.
 */
import { messageOf } from '../../shared/failure.ts';
import { ALL_MODEL_IDS } from '../../shared/providers.ts';
import { createRandom } from '../kit/random.ts';
import { deeds } from './deeds/index.ts';
import { look } from './look.ts';
import { makeSources } from './media.ts';
import { complain, type Round } from './memory.ts';
import { checkOrders } from './orders.ts';
import { OWN_PROVIDERS, type PlayedWindow } from './window.ts';

/** Lets somebody change their mind on a canvas of their own. */
export async function playRound(seed: number, window: PlayedWindow, length = 25): Promise<Round> {
  const random = createRandom(seed);
  const { nodes, sounds } = await makeSources();
  // The window outlives a round, so orders that nobody has asked about are dropped and its credit
  // is restored.
  window.takeSent();
  window.setCredit(true);
  const hasFFmpeg = random.chance(0.7);
  window.setFFmpeg(hasFFmpeg);
  const round: Round = {
    seed,
    random,
    window,
    knowledge: { marks: window.marks, clips: new Map(), sounds },
    story: [],
    findings: [],
    done: 0,
    given: nodes.map(({ id }) => id),
    made: [],
    cards: [],
    keys: new Set(OWN_PROVIDERS.filter(() => random.chance(0.8))),
    off: new Set(),
    seen: { alerts: [], steps: 0 },
    wishes: new Map(),
    isShapeChosen: false,
    foreign: new Set(),
    usual: new Map(),
    sentWith: new Map(),
    madeFrom: new Map(),
    panels: new Map(),
    asked: new Map(),
    moments: new Map(),
    surroundings: 0,
  };
  await window.call('forget');
  await window.call('switchOn', ALL_MODEL_IDS);
  await window.call('putKeys', [...round.keys]);
  await window.call('openProject', { nodes, workflowId: `film-${seed}` });
  round.story.push(
    `Seed ${seed}, with keys for ${[...round.keys].join(', ')}${hasFFmpeg ? '' : ', without FFmpeg'}`,
  );

  // A deed with a weight of 3 stands here three times, and is picked three times as often as one
  // without a weight.
  const names = Object.entries(deeds).flatMap(([name, { weight = 1 }]) => Array(weight).fill(name));
  // Tries without effect count here but not in `done`, so a round can end with fewer deeds than
  // `length`.
  for (let tries = 0; round.done < length && tries < 100; tries += 1) {
    const name = round.cards.length === 0 ? 'addCard' : random.pick(names);
    const { seen } = round;
    const selected = await window.call<string[]>('selected');
    // A new change takes the place of those that were taken back.
    if (name !== 'undo' && name !== 'redo') {
      // With 4 steps to undo, the moments of steps 5 and 6 go and that of step 4 stays.
      for (const step of round.moments.keys()) if (step > seen.steps) round.moments.delete(step);
    }
    const told = await deeds[name]!.act(round).catch((error) => {
      complain(round, 'stuck', `${name}: ${messageOf(error)}`);
    });
    if (round.findings.length > 0) break;
    const hasBegun = (await window.look()).steps !== seen.steps;
    // Nothing was told and no step was added, so the selection and the last look are put back, and
    // the try does not count.
    if (told === undefined && !hasBegun) {
      await window.call('select', selected);
      round.seen = seen;
      continue;
    }
    round.done += 1;
    round.story.push(`${round.done}. ${told ?? `begins “${name}”, and leaves it`}`);
    await checkOrders(round);
    await look(round);
  }
  // An order with slow uploads is listed as sent only after this, so the last check has to follow
  // it.
  await window.deliver();
  await checkOrders(round);
  return round;
}
