/*
 * Checks how a model name and its reasoning options become the gateway's name, the reasoning level
 * and the option for a streamed call.
 */
import { expect, test } from 'vitest';
import {
  getNewAgentStreamOptions,
  normalizeManagedModelName,
  normalizeNewAgentModelOptions,
} from './model-options.ts';

const LUNA = 'morlavex/openai/gpt-5.6-luna';
const FLASH = 'morlavex/openrouter/glm-5.3-flash-nitro';

// The order of the rules shows here. A name that begins with 'openrouter/' stays as it is even if
// it contains 'MiMo', while 'some/MiMo-v1' becomes the default model.
test.each([
  ['  ', {}, 'xiaomi/mimo-v2.5'],
  [LUNA, { reasoning: 'xhigh' }, `${LUNA}-pro`],
  [LUNA, { dazoRedaring: true }, `${LUNA}-pro`],
  [LUNA, { reasoning: 'medium' }, LUNA],
  ['xiaomi/mimo-v2.5-pro', {}, 'xiaomi/mimo-v2.5-pro'],
  ['openrouter/some/MiMo', {}, 'openrouter/some/MiMo'],
  ['some/MiMo-v1', {}, 'xiaomi/mimo-v2.5'],
  ['deepseek/deepseek-v4-flash-0731', {}, 'openrouter/deepseek/deepseek-v4-flash-0731'],
  [' other/model ', {}, 'other/model'],
])('the gateway knows %j with %j as %s', (name, options, sent) => {
  expect(normalizeManagedModelName(name, options)).toBe(sent);
});

// For the flash model the flag turns 'high' into 'max', also when 'high' is merely its default. An
// unknown level falls back to the model's default, and for Luna the flag then has no effect.
test.each([
  [FLASH, {}, 'high', false],
  [FLASH, { dazoRedaring: true }, 'max', true],
  ['morlavex-glm-5.3-flash-nitro', { reasoning: 'high', dazoRedaring: true }, 'max', true],
  [FLASH, { reasoning: 'enormous' }, 'high', false],
  [FLASH, { reasoning: 'low' }, 'low', false],
  [LUNA, {}, 'provider-default', false],
  [LUNA, { dazoRedaring: true }, 'high', true],
  [LUNA, { reasoning: 'enormous', dazoRedaring: true }, 'provider-default', false],
  [LUNA, { reasoning: 'xhigh' }, 'xhigh', true],
])('%s with %j thinks at %s', (modelName, options, reasoning, dazoRedaring) => {
  const given = { modelName, ...options };
  expect(normalizeNewAgentModelOptions(given)).toEqual({ reasoning, dazoRedaring });
  // 'provider-default' is left out of the call, so that the provider decides.
  const streamed = reasoning === 'provider-default' ? {} : { reasoning };
  expect(getNewAgentStreamOptions(given)).toEqual(streamed);
});
