import { afterEach, expect, test, vi } from 'vitest';
import { warnOfMissingKeys } from './missing-keys.ts';

afterEach(() => vi.restoreAllMocks());

test('warns of the missing keys of the services that there are', () => {
  const said = vi.spyOn(console, 'error').mockImplementation(() => {});
  const providers = ['fal', 'openrouter', 'openai', 'kling'].map((id) => ({ id }));
  warnOfMissingKeys(providers, { OPENROUTER_KEY: 'key', KLING_ACCESS_KEY: 'key' });
  expect(said.mock.calls.flat()).toEqual([
    'SERVER WARNING: KLING_ACCESS_KEY or KLING_SECRET_KEY not set. Kling AI models will not work.',
    'SERVER WARNING: OPENAI_API_KEY not set. OpenAI GPT Image models will not work.',
    'SERVER WARNING: FAL_API_KEY not set. Fal AI models will not work.',
  ]);
});
