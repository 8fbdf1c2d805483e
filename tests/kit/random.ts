import { createSeededRandom } from '../../src/workspace/toolbar/seeded-colors.ts';

declare const process: { env: Record<string, string | undefined> };

export type Random = ReturnType<typeof createRandom>;

/**
 * The seeds of the rounds that a test plays. The environment can ask for more of them by the name
 * `setting`, and begin them at another seed: `MORLAVEX_RANDOM_SEED=17` alone plays only that round.
 */
export function chooseSeeds(setting: string, usual: number) {
  const { [setting]: asked, MORLAVEX_RANDOM_SEED: first } = process.env;
  const count = Number(asked ?? (first ? 1 : usual));
  return Array.from({ length: count }, (_, place) => Number(first ?? 1) + place);
}

/** The same, and one that no run has played yet, unless others were asked for. A failure must name it. */
export function chooseSeedsAndNew(setting: string, usual: number) {
  const { [setting]: asked, MORLAVEX_RANDOM_SEED: first } = process.env;
  const seeds = chooseSeeds(setting, usual);
  return asked || first ? seeds : [...seeds, Math.floor(Math.random() * 1e9)];
}

/** Creates random values, which are the same for the same seed. */
export function createRandom(seed: number) {
  const next = createSeededRandom(seed);
  return {
    chance: (share: number) => next() < share,
    between: (low: number, high: number) => low + next() * (high - low),
    pick: <One>(list: readonly One[]) => list[Math.floor(next() * list.length)] as One,
  };
}
