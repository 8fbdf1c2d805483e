/*
 * Checks how the settings of an image request are translated into the body for Google, and which
 * settings are refused. The bodies are built without a network from a minimal request plus the
 * settings of a table row, so a row shows the effect of its settings alone. Refusals are tested
 * through `generateGeminiImage`, the function that would also send the order.
 */
import { expect, test, vi } from 'vitest';
import {
  buildGeminiImageInteraction,
  type GeminiImageRequest,
  generateGeminiImage,
} from './images.ts';

const build = (request: Partial<GeminiImageRequest>) =>
  buildGeminiImageInteraction({ prompt: 'A fox', apiKey: 'key', ...request });

// Covers the fallbacks too: an unknown model becomes the pro model, '2k' in lower case isn't a
// known size and gives '1K', flash-lite stays at '1K' even when asked for '4K', and the unlisted
// ratio '7:5' becomes '1:1'.
test.each<[Partial<GeminiImageRequest>, string, object]>([
  [{}, 'gemini-3-pro-image', { image_size: '1K' }],
  [
    { modelId: ' Gemini-Flash ', resolution: '0.5K' },
    'gemini-3.1-flash-image',
    { image_size: '512' },
  ],
  [
    { modelId: 'gemini-flash-lite', resolution: '4K' },
    'gemini-3.1-flash-lite-image',
    { image_size: '1K' },
  ],
  [{ modelId: 'nano-banana-pro', resolution: '4K' }, 'gemini-3-pro-image', { image_size: '4K' }],
  [{ resolution: '2k' }, 'gemini-3-pro-image', { image_size: '1K' }],
  [{ aspectRatio: 'AUTO' }, 'gemini-3-pro-image', { image_size: '1K' }],
  [{ aspectRatio: ' 4:1 ' }, 'gemini-3-pro-image', { image_size: '1K', aspect_ratio: '4:1' }],
  [{ aspectRatio: '7:5' }, 'gemini-3-pro-image', { image_size: '1K', aspect_ratio: '1:1' }],
])('%o asks %s for %o', (request, model, format) => {
  expect(build(request).body).toEqual({
    model,
    input: [{ type: 'text', text: 'A fox' }],
    response_format: { type: 'image', mime_type: 'image/jpeg', ...format },
  });
});

test.each<[Partial<GeminiImageRequest>, object]>([
  [
    { modelId: 'gemini-flash', thinkingLevel: 'LOW ' },
    { generation_config: { thinking_level: 'minimal' } },
  ],
  [
    { modelId: 'gemini-flash-lite', thinkingLevel: 'high' },
    { generation_config: { thinking_level: 'high' } },
  ],
  [{ webSearch: true }, { tools: [{ type: 'google_search' }] }],
  [{ previousInteractionId: ' v1_a ' }, { previous_interaction_id: 'v1_a' }],
])('%o adds %o', (request, controls) => {
  // Compares with a plain request for the same model, so that nothing but the expected controls
  // may differ.
  const plain = build({ modelId: request.modelId });
  expect(build(request).body).toEqual({ ...plain.body, ...controls });
  // A blank interaction id and an empty thinking level count as not set.
  expect(build({ previousInteractionId: '  ', thinkingLevel: '' }).body).toEqual(build({}).body);
});

test('at most 14 pictures go along, bare base64 as PNG', () => {
  const pictures = ['data:image/webp;base64,YQ==', ...Array(14).fill('Yg==')];
  const { body, requestSummary } = build({ imageBase64Array: pictures });
  // Of the 15 pictures given, 14 remain, and the prompt is the first of the 15 parts.
  expect(body.input).toHaveLength(15);
  expect(body.input.slice(1, 3)).toEqual([
    { type: 'image', mime_type: 'image/webp', data: 'YQ==' },
    { type: 'image', mime_type: 'image/png', data: 'Yg==' },
  ]);
  expect(requestSummary.imageReferenceCount).toBe(14);
});

// The message names the model as requested, in lower case, even if it is unknown and would fall
// back to the pro model.
test.each<[Partial<GeminiImageRequest>, string]>([
  [
    { modelId: 'gemini-flash-lite', webSearch: true },
    'Google Search is not supported by gemini-flash-lite.',
  ],
  [{ modelId: 'Imagen-9', webSearch: true }, 'Google Search is not supported by imagen-9.'],
  [
    { imageSearch: true },
    'Google Image Search is deferred until Morlavex renders the required Google search suggestions.',
  ],
  [{ thinkingLevel: 'low' }, 'thinkingLevel is only supported by Gemini 3.1 Flash image models.'],
  [
    { modelId: 'gemini-flash', thinkingLevel: 'medium' },
    'thinkingLevel must be either "low" or "high".',
  ],
])('%o is refused before anything is sent', async (request, message) => {
  // If a request were sent after all, it would go to this computer instead of Google, and its
  // error would not match the expected message and status.
  vi.stubEnv('MORLAVEX_GEMINI_API_URL', 'http://127.0.0.1:9');
  const answer = generateGeminiImage({ prompt: 'A fox', apiKey: 'key', ...request });
  await expect(answer).rejects.toMatchObject({ message, statusCode: 400 });
  vi.unstubAllEnvs();
});
