/*
 * Checks which providers are listed and in what order, when keys can be checked, and how an xAI
 * account is described. The functions work on plain values, so the tests build their states from
 * idle and valid and need no mocks.
 */
import { expect, test } from 'vitest';
import { PROVIDERS } from '../../../shared/providers.ts';
import type { ProviderKeyState } from '../../providers/provider-status.ts';
import { describeXaiAccount, isReadyToCheck, listProviders } from './provider-list.ts';

const idle: ProviderKeyState = { status: 'idle', keyValues: {} };
/**
 * Without an argument the connection has no time. listProviders then ranks it 0, still above the
 * -1 of providers that aren't connected.
 */
const valid = (connectedAt?: number): ProviderKeyState => ({
  ...idle,
  status: 'valid',
  connectedAt,
});

// Gives just the start of the expected order. In the second row xai ranks 9 and kie 5, and the
// others, all -1, keep their order from PROVIDERS because the sort is stable.
test.each<{ states: Record<string, ProviderKeyState>; listed: string }>([
  { states: {}, listed: 'google openai openrouter fal kie xai runware pika' },
  { states: { kie: valid(5), xai: valid(9) }, listed: 'xai kie google openai openrouter fal' },
  { states: { fal: valid() }, listed: 'fal google openai openrouter kie' },
])('providers stand as $listed', ({ states, listed }) => {
  const all = Object.fromEntries(PROVIDERS.map(({ id }) => [id, idle]));
  const idsFor = (given: typeof all) => listProviders(given).map(({ id }) => id);
  const ids = idsFor({ ...all, ...states });
  expect(ids.join(' ')).toMatch(new RegExp(`^${listed}`));
  // A connection may move a provider, but must not drop, add or repeat one.
  expect(ids.toSorted()).toEqual(idsFor(all).toSorted());
});

test('Kling is listed as long as its keys can be deleted', () => {
  expect(listProviders({ kling: valid(), xai: idle }).map(({ id }) => id)).toEqual([
    'kling',
    'xai',
  ]);
  expect(listProviders({ kling: idle })).toEqual([]);
});

// The states are given with xai first, but the result follows the order of PROVIDERS.
test('only providers that the backend works with are listed', () => {
  expect(listProviders({ xai: idle, fal: idle }).map(({ id }) => id)).toEqual(['fal', 'xai']);
});

test.each([
  [{ KLING_ACCESS_KEY: 'a', KLING_SECRET_KEY: 'b' }, {}, true],
  [{ KLING_ACCESS_KEY: 'a', KLING_SECRET_KEY: '  ' }, {}, false],
  [{ KLING_ACCESS_KEY: 'a' }, {}, false],
  [{ KLING_ACCESS_KEY: 'a', KLING_SECRET_KEY: 'b' }, { status: 'validating' } as const, false],
  [{ KLING_ACCESS_KEY: 'a', KLING_SECRET_KEY: 'b' }, { apiKeyValidating: true }, false],
])('%o with %o can be checked: %s', (keyValues, rest, isReady) => {
  // Kling has two keys, so a row can leave one of them out or blank.
  const provider = PROVIDERS.find(({ id }) => id === 'kling')!;
  expect(isReadyToCheck(provider, { ...idle, ...rest, keyValues })).toBe(isReady);
});

// 100 - 37.4 is 62.6 and 100 - 37.5 is 62.5, and Math.round takes both to 63. Without usage, the
// percentage is left out and the plan falls back to "SuperGrok".
test.each([
  [{ weeklyUsedPercent: 37.4, plan: 'SuperGrok Heavy' }, 'SuperGrok Heavy · a@b.c · 63% remaining'],
  [{ weeklyUsedPercent: 37.5 }, 'SuperGrok · a@b.c · 63% remaining'],
  [undefined, 'SuperGrok · a@b.c'],
])('an account with %o reads "%s"', (usage, words) => {
  expect(describeXaiAccount({ ...idle, accountEmail: 'a@b.c', usage })).toBe(words);
});
