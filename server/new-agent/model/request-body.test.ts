/*
 * Checks how a request body is rewritten before it goes to a model: the form of the reasoning
 * level, and the type of pictures given as bare base64. Both tables compare whole bodies, so a
 * leftover `reasoning_effort` also fails a case.
 */
import { expect, test } from 'vitest';
import { normalizeManagedChatRequestBody } from './request-body.ts';

const FLASH = 'morlavex/openrouter/glm-5.3-flash-nitro';

// The first three cases give no `modelOptions`. Flash then turns the body's `low` into `high`,
// because its level comes from the options and not from the body.
test.each([
  {
    name: 'an OpenRouter model gets its level in an object',
    body: { model: 'openrouter/a', reasoning_effort: 'low' },
    sent: { model: 'openrouter/a', reasoning: { effort: 'low', exclude: false } },
  },
  {
    name: 'the provider’s own level is not spelled out',
    body: { model: 'openrouter/a', reasoning_effort: 'provider-default' },
    sent: { model: 'openrouter/a' },
  },
  {
    name: 'Flash always thinks',
    body: { model: FLASH, reasoning_effort: 'low' },
    sent: { model: FLASH, reasoning: { effort: 'high', exclude: false } },
  },
  {
    name: 'Flash thinks as hard as the run wants',
    modelOptions: { modelName: FLASH, reasoning: 'low' },
    body: { model: FLASH },
    sent: { model: FLASH, reasoning: { effort: 'low', exclude: false } },
  },
])('$name', ({ body, sent, modelOptions }) => {
  expect(normalizeManagedChatRequestBody(body, modelOptions)).toEqual(sent);
});

/**
 * 120 characters, enough to count as a picture. Cut to 60 it is too short and must stay as it is.
 */
const jpeg = `/9j/${'A'.repeat(116)}`;

test.each([
  [` ${jpeg} `, `data:image/jpeg;base64,${jpeg}`],
  [`UklGR${'b'.repeat(100)}==`, `data:image/webp;base64,UklGR${'b'.repeat(100)}==`],
  ['A'.repeat(120), `data:image/png;base64,${'A'.repeat(120)}`],
  [jpeg.slice(0, 60), jpeg.slice(0, 60)],
  [`https://host/${'a'.repeat(100)}`, `https://host/${'a'.repeat(100)}`],
])('a bare picture says what it is: %s', (url, sent) => {
  // Model `a` is not routed, so `reasoning_effort` must survive, as must the message whose content
  // is plain text.
  const body = (address: string) => ({
    model: 'a',
    reasoning_effort: 'low',
    messages: [
      { role: 'system', content: 'text' },
      { role: 'user', content: [{ type: 'image_url', image_url: { url: address } }] },
    ],
  });
  const given = body(url);
  const normalized = normalizeManagedChatRequestBody(given);
  expect(normalized).toEqual(body(sent));
  // Equal content is not enough here: an unchanged body must be the very same object.
  if (url === sent) expect(normalized).toBe(given);
});
