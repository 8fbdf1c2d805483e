/*
 * Checks the planning, the format, the reading of answers and the retries of a busy creation, all
 * without a network. Requests go through `videoGenerationRequest.parse` first, so the expected
 * values also depend on what the schema does to them. The retry test replaces both the request and
 * the sleep, so it records the waits instead of spending them.
 */
import { expect, test } from 'vitest';
import { videoGenerationRequest } from '../generation-requests.ts';
import { fetchWithCapacityRetry } from './omni.ts';
import { interactionErrorMessage, interactionOutputVideo } from './omni-answer.ts';
import { omniFormat, planOmniTask } from './omni-request.ts';

/**
 * Twelve is more than either reference limit, so the cut to six images and three videos shows.
 */
const many = (name: string) => Array.from({ length: 12 }, (_, index) => `${name}${index}`);

// The row with both a start frame and references shows that the frame is dropped, and the edit row
// shows the same for a reference image.
test.each([
  { request: {}, task: 'text_to_video', inputs: [] },
  { request: { imageBase64: 'a' }, task: 'image_to_video', inputs: ['a'] },
  {
    request: { imageBase64: 'a', lastFrameBase64: 'b' },
    task: 'image_to_video',
    inputs: ['a', 'b'],
  },
  {
    request: { imageBase64: 'a', referenceImages: ['', ...many('i')], referenceVideos: many('v') },
    task: 'reference_to_video',
    inputs: [...many('i').slice(0, 6), 'v0', 'v1', 'v2'],
  },
  {
    request: { videoMode: 'video-edit', motionReferenceUrl: 'v', referenceImages: ['i'] },
    task: 'edit',
    inputs: ['v'],
  },
  { request: { videoMode: 'extend', motionReferenceUrl: 'v' }, task: 'extend', inputs: ['v'] },
])('$task takes $inputs', ({ request, task, inputs }) => {
  // The parse has to remove the empty reference. The planner only cuts the list, so `''` would
  // otherwise take one of the six places and push out `i5`.
  const plan = planOmniTask(videoGenerationRequest.parse(request));
  expect({ ...plan, inputs: plan.inputs.map(({ value }) => value) }).toEqual({ task, inputs });
});

test.each([
  [{ lastFrameBase64: 'b' }, 'Video Omni interpolation requires a start frame and an end frame.'],
  [{ videoMode: 'video-edit' }, 'Video Omni edit requires one source video.'],
  [{ videoMode: 'extend' }, 'Video Omni extend requires one source video.'],
])('%o is refused before it costs anything', (request, message) => {
  // The message is compared too, so a refusal by the schema with another text would not pass.
  expect(() => planOmniTask(videoGenerationRequest.parse(request))).toThrow(message);
});

const OMNI = 'morlavex-gemini-omni';
// Only the `-1.1` model gets `4k`; the other falls back to 720p for the same wish. The shape `1:1`
// becomes `16:9`, and a duration given as the text `2` is raised to 3 seconds.
test.each([
  [OMNI, 'text_to_video', {}, { resolution: '720p', aspect_ratio: '16:9', duration: '8s' }],
  [
    `${OMNI}-1.1`,
    'image_to_video',
    { resolution: ' 4K', duration: 12, aspectRatio: '1:1' },
    { resolution: '4k', aspect_ratio: '16:9', duration: '10s' },
  ],
  [
    OMNI,
    'text_to_video',
    { resolution: '4K', duration: '2', aspectRatio: '9:16' },
    { resolution: '720p', aspect_ratio: '9:16', duration: '3s' },
  ],
  [OMNI, 'extend', { duration: 5 }, { resolution: '720p', duration: '5s' }],
  [OMNI, 'edit', { duration: 5 }, { resolution: '720p' }],
] as const)('%s %s asks for the right clip', (model, task, request, format) => {
  expect(omniFormat(model, task, videoGenerationRequest.parse(request))).toEqual({
    type: 'video',
    delivery: 'inline',
    ...format,
  });
});

const output = (content: unknown) => ({ type: 'model_output', content });
/**
 * The upper-case type makes each search for a clip also prove that case doesn't matter.
 */
const clip = (uri: string) => ({ type: 'VIDEO', uri });

test.each([
  ['the first of several', [output([clip('a'), clip('b')])], 'a'],
  ['one deep inside', [output([{ type: 'text' }, { parts: { inner: [clip('deep')] } }])], 'deep'],
  ['one of a later step', [output([]), output([clip('later')])], 'later'],
  ['none of the input', [{ type: 'user_input', content: [clip('source')] }], undefined],
  ['none without a clip in it', [output([{ type: 'video' }])], undefined],
  ['none in nonsense', 'nonsense', undefined],
])('finds %s', (_name, steps, uri) => {
  expect(interactionOutputVideo({ steps })?.uri).toBe(uri);
});

// In the third row the error object has a code but no message, so the search must go on to the
// steps.
test.each([
  [{ error: { message: 'from the object' } }, 'from the object'],
  [{ error: 'plain' }, 'plain'],
  [{ error: { code: 3 }, steps: [{ ...output([]), error: 'from a step' }] }, 'from a step'],
  [{ steps: [{ type: 'user_input', error: 'not the model' }] }, undefined],
])('the error text of %o', (interaction, text) => {
  expect(interactionErrorMessage(interaction)).toBe(text);
});

// Three requests allow two waits, so the 200 after three 503 answers is never reached. A
// `Retry-After` of 10 seconds replaces the shorter 1500 ms, and one of an hour ends the attempts
// without any wait.
test.each([
  { answers: [503, 429, 200], status: 200, waits: [1500, 3000] },
  { answers: [503, 200], retryAfter: '10', status: 200, waits: [10_000] },
  { answers: [503, 503, 503, 200], status: 503, waits: [1500, 3000] },
  { answers: [429, 200], retryAfter: '3600', status: 429, waits: [] },
  { answers: [500, 200], status: 500, waits: [] },
])('a creation answered with $answers ends with $status', async (given) => {
  // The copy keeps `shift` from emptying the list in the table row.
  const answers = [...given.answers];
  const waits: number[] = [];
  const headers = { 'Retry-After': given.retryAfter ?? '' };
  const answer = await fetchWithCapacityRetry(
    async () => new Response('', { status: answers.shift(), headers }),
    async (ms) => waits.push(ms),
  );
  expect(answer.status).toBe(given.status);
  expect(waits).toEqual(given.waits);
});
