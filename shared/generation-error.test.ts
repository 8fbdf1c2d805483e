/*
 * Checks how a failed generation is put into words for the person who asked for it. The first
 * table sends raw failures through `presentGenerationError`, which settles the provider and code,
 * chooses a sentence and then adds advice if the sentence has none. The second test holds the
 * short labels against the names in the catalog, and the last one covers the badge on its own. The
 * cases share no state, so their order doesn't matter.
 */
import { expect, test } from 'vitest';
import { PROVIDERS } from './catalog/provider-definitions.ts';
import { presentGenerationError, summarizeGenerationError } from './generation-error.ts';
import { MAY_HAVE_BEEN_CHARGED } from './services/charge-warning.ts';

// Several cases depend on which rule comes first. "Pika API" is looked up as `pika`, and since
// `insufficient_balance` has advice of its own and the message is a general one, the code goes
// into the sentence. `membership_required` wins over its status of 429 in the same way.
// `INTERNAL_ERROR` with 500 says nothing, so both are dropped and "Kie · Seedance 2.5" remains,
// while `ENOSPC` drops the whole detail line. For a possible charge, the warning is taken out
// first, "Try again later." is cut from the rest, and the warning is joined on again.
test.each([
  {
    what: 'a provider that is out of credit',
    given: {
      message: 'Managed model request failed',
      providerId: 'Pika API',
      code: 'insufficient_balance',
    },
    shown: {
      message: 'Pika rejected this request (insufficient_balance).',
      action: 'Add credit in Pika provider settings, then retry.',
      providerLabel: 'Pika',
    },
  },
  {
    what: 'a provider that gives only its own code and a status',
    given: {
      message: 'Managed model request failed',
      providerId: 'pika',
      statusCode: 429,
      code: 'membership_required',
    },
    shown: {
      message: 'Pika rejected this request (membership_required).',
      action: 'This Pika model needs an upgraded Pika account.',
    },
  },
  {
    what: 'a provider that is not connected',
    given: {
      message: 'OpenAI API key not configured. Add OPENAI_API_KEY to .env',
      providerId: 'openai',
      statusCode: 500,
      code: 'CREDENTIAL_MISSING',
    },
    shown: {
      message: 'OpenAI API key is not configured.',
      detail: 'OpenAI · 500 · credential_missing',
      action: 'Connect the provider in Settings → API Providers, then retry.',
    },
  },
  {
    what: 'a full disk, of which no provider knows',
    given: {
      message: 'The disk is full. Nothing was ordered.',
      providerId: 'fal',
      modelName: 'Lite',
      statusCode: 507,
      code: 'ENOSPC',
    },
    shown: {
      message: 'The disk is full. Nothing was ordered.',
      badge: 'The disk is full.',
      detail: undefined,
    },
  },
  {
    what: 'a prompt that a provider holds back, without a code of its own',
    given: {
      message: 'Kie failed: The prompt was flagged.',
      providerId: 'kie',
      modelName: 'Seedance 2.5',
      statusCode: 500,
      code: 'INTERNAL_ERROR',
    },
    shown: { message: 'Kie failed: The prompt was flagged.', detail: 'Kie · Seedance 2.5' },
  },
  {
    what: 'a provider without a reason',
    given: { message: 'The generation service is temporarily unavailable', providerId: 'fal' },
    shown: {
      message: 'Fal could not complete this generation.',
      action: expect.stringContaining('in the Fal dashboard'),
    },
  },
  {
    what: 'a refused key of an outside provider',
    given: { message: 'nope', providerId: 'fal', statusCode: 401 },
    shown: {
      message: 'Fal rejected this request. Check your key in Settings → API Providers.',
      detail: 'Fal · 401',
    },
  },
  {
    what: 'an account without access to the model',
    given: {
      message: 'nope',
      providerId: 'kie',
      statusCode: 403,
      providerError: { error: { message: 'This model is not in your plan.', code: 'Plan' } },
    },
    shown: { message: 'This model is not in your plan.', providerMessage: undefined, code: 'plan' },
  },
  {
    what: 'an account without credit, which no waiting helps',
    given: {
      message: 'Too many requests',
      providerId: 'openai',
      statusCode: 429,
      providerError: { message: 'You exceeded your current quota. Check your billing details.' },
    },
    shown: { message: 'You exceeded your current quota. Check your billing details.' },
  },
  {
    what: 'our own service, which gives no reason and has another name behind the gateway',
    given: {
      message: 'LiteLLM image generation failed.',
      providerId: 'morlavex',
      statusCode: 400,
    },
    shown: {
      message: 'Morlavex image generation failed.',
      action: expect.stringContaining('switch provider'),
    },
  },
  {
    what: 'references that are too large together',
    given: { message: 'Request entity too large', providerId: 'openai', statusCode: 413 },
    shown: { action: 'Use fewer or smaller references, then retry.' },
  },
  {
    what: 'a busy provider, which is not the managed service',
    given: { message: 'Too many requests', providerId: 'google', statusCode: 429 },
    shown: { message: 'Google request limit reached. Try again shortly.' },
  },
  {
    what: 'a text with a secret in it',
    given: { message: 'Authorization: Bearer abcdefghijkl was refused', providerId: 'runware' },
    shown: { message: 'Runware could not complete this generation.' },
  },
  {
    what: 'an input picture that Veo refuses',
    given: { message: 'INVALID_ARGUMENT', modelId: 'Veo-3.1-fast' },
    shown: {
      message:
        'Google Veo rejected the input image after preprocessing. Try Auto, or retry with a simpler JPEG/PNG.',
      action: undefined,
    },
  },
  {
    what: 'a sentence that says what to do already',
    given: { message: 'Too big. Try again with less.', code: 'rate_limited' },
    shown: { message: 'Too big. Try again with less.', action: undefined },
  },
  {
    what: 'a failure that may have been charged, without advice to try again',
    given: {
      message: `Fal failed: It broke. Try again later. ${MAY_HAVE_BEEN_CHARGED}`,
      providerId: 'fal',
      statusCode: 500,
      providerError: { message: 'It broke. Try again later.' },
    },
    shown: {
      message: `Fal failed: It broke. ${MAY_HAVE_BEEN_CHARGED}`,
      action: undefined,
      providerMessage: undefined,
    },
  },
  {
    what: 'an account that has to be connected again',
    given: {
      message: 'Managed model authorization failed. Reconnect and try again.',
      statusCode: 403,
    },
    shown: { action: undefined },
  },
  {
    what: 'a code deep in the provider error',
    given: {
      message: 'Stopped',
      providerId: 'pika',
      providerError: { providerError: { error: { code: 'INTERNAL' } } },
    },
    shown: { code: 'internal', action: 'Retry shortly. If it keeps failing, switch provider.' },
  },
])('$what', ({ given, shown }) => {
  // Fields that a case leaves out aren't compared, so a case names just what it is about. A field
  // listed as `undefined` is compared: `action: undefined` demands that no advice is given.
  expect(presentGenerationError(given)).toMatchObject(shown);
});

test.each(PROVIDERS)('$name is called so on cards, or shorter', ({ id, name }) => {
  // With nothing but an id, the detail line consists of the label alone. The label must be a part
  // of the catalog's name, in the same case, so a shortened label that strays from that name fails
  // here. A provider added to the catalog is tested without a change to this file.
  expect(name).toContain(presentGenerationError({ providerId: id }).detail);
});

test('a badge is the first sentence, unless that is long', () => {
  // The first sentence has 65 characters, 12 times 5 and "long.", which is above the limit of 56.
  const long = `${'very '.repeat(12)}long. Retry.`;
  expect(summarizeGenerationError('No credit. Add some.')).toBe('No credit.');
  expect(summarizeGenerationError(long)).toBe('Generation failed');
  // The reported name is turned into the id `google-vertex` first, whose label is "Vertex".
  expect(summarizeGenerationError(long, 'google vertex')).toBe('Vertex generation failed');
  // An empty message is answered before length or provider are looked at.
  expect(summarizeGenerationError('')).toBe('Task failed');
});
