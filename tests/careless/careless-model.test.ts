/*
 * Plays one round for each seed, first with a careful model and then with a careless one, and has
 * each round checked for faults. A fault doesn't stop the run: all seeds are played, and one error
 * at the end counts the kinds and tells the first few stories.
 */
import { test } from 'vitest';
import { countWithNoun } from '../../shared/count.ts';
import { chooseSeedsAndNew } from '../kit/random.ts';
import { playWithoutWaiting } from '../kit/without-waiting.ts';
import { type FaultKind, findFaults } from './checks.ts';
import { describeRound } from './describe-round.ts';
import { playRound } from './round.ts';

/** More with `MORLAVEX_CARELESS_ROUNDS=5000`; from another one on with `MORLAVEX_RANDOM_SEED=17`. */
const seeds = chooseSeedsAndNew('MORLAVEX_CARELESS_ROUNDS', 40);
const MOST_TOLD = 3;
/**
 * Up to 90 seeds share three minutes. Beyond that each adds two seconds, so 5000 get 10,000,000
 * milliseconds.
 */
const TIMEOUT = Math.max(180_000, seeds.length * 2000);

playWithoutWaiting();

test(
  'a model that makes no mistakes fulfils each wish, and notices none of our rules',
  () => playAll({ isCareful: true }),
  TIMEOUT,
);

test(
  'whatever mistakes a model makes, nobody loses work or pays for them',
  () => playAll({ isCareful: false }),
  TIMEOUT,
);

async function playAll(how: { isCareful: boolean }) {
  const stories: string[] = [];
  const counts: Partial<Record<FaultKind, number>> = {};
  for (const seed of seeds) {
    const round = await playRound(seed, how);
    const faults = findFaults(round);
    // The set makes a kind count once for a round, however many faults of it there are.
    for (const kind of new Set(faults.map((fault) => fault.kind)))
      counts[kind] = (counts[kind] ?? 0) + 1;
    if (faults.length > 0) stories.push(describeRound(round, faults));
  }
  if (stories.length === 0) return;
  const kinds = Object.entries(counts).map(
    ([kind, times]) => `${String(times).padStart(6)} × ${kind}`,
  );
  throw new Error(
    [
      `${stories.length} of ${countWithNoun(seeds.length, 'round')} went wrong:`,
      ...kinds,
      ...stories.slice(0, MOST_TOLD).map((story) => `\n${story}`),
    ].join('\n'),
  );
}
