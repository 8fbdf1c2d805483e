/*
 * Calls `warnOfMissingKeys` with a made-up environment and compares what reaches the console. The
 * warnings come in the order of the warning table, not of `keys`, and `OPENROUTER_KEY` satisfies
 * `OPENROUTER_API_KEY`.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { ProviderKeyName } from './app-locals.ts';
import { warnOfMissingKeys } from './missing-keys.ts';

afterEach(() => vi.restoreAllMocks());

test('warns of the missing keys of the services that there are', () => {
  const said = vi.spyOn(console, 'error').mockImplementation(() => {});
  const keys: ProviderKeyName[] = ['FAL_API_KEY', 'OPENROUTER_API_KEY', 'OPENAI_API_KEY'];
  warnOfMissingKeys([{ keys }], { OPENROUTER_KEY: 'key' });
  expect(said.mock.calls.flat()).toEqual([
    'SERVER WARNING: OPENAI_API_KEY not set. OpenAI GPT Image models will not work.',
    'SERVER WARNING: FAL_API_KEY not set. Fal AI models will not work.',
  ]);
});
