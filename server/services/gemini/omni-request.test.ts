/*
 * Checks how a request for an Omni video turns into a plan, with no network call or upload. Each
 * test sends a partial request through the plan helper and compares a part of the result: task and
 * prompt, media, response format, the interaction to continue, or the error thrown. The tests
 * share only constants, so their order does not matter.
 */
import { expect, test } from 'vitest';
import { type GeminiOmniRequest, planGeminiOmniRequest } from './omni-request.ts';

/**
 * The spaces around Rain let the expected prompts prove the trimming as well.
 */
const plan = (request: Partial<GeminiOmniRequest>) =>
  planGeminiOmniRequest({ prompt: ' Rain ', apiKey: 'key', ...request });

const TARGET = '\n\nTarget final video duration: 8 seconds.';
const REFERENCES =
  '\n\nUse the given media as references for video generation. The images should not be used as literal initial frames.';
/**
 * Only a source video is checked for the data: prefix, so the pictures can be plain words.
 */
const [frame, end, picture, clip] = ['frame', 'end', 'picture', 'data:clip'];

// The empty string in referenceImages is dropped before counting, so three pictures give
// IMAGE_REF_0 to IMAGE_REF_2, and the start frame gets no tag beside them. A clip alone means
// extend, but with a start frame the task stays image_to_video.
test.each<[Partial<GeminiOmniRequest>, string, string]>([
  [{}, 'text_to_video', `Rain${TARGET}`],
  [
    { imageBase64: frame },
    'image_to_video',
    `[# Sources <FIRST_FRAME>@Image1] Rain\n\nUse this image as the starting frame.${TARGET}`,
  ],
  [
    { imageBase64: frame, lastFrameBase64: end, motionReferenceUrl: clip },
    'image_to_video',
    `[# Sources <FIRST_FRAME>@Image1 <LAST_FRAME>@Image2] Rain\n\nAnimate a smooth transition from the first image to the last image.${TARGET}`,
  ],
  [
    {
      referenceImages: [picture, '', picture, picture],
      referenceVideos: [clip],
      imageBase64: frame,
    },
    'reference_to_video',
    `[# References <IMAGE_REF_0>@Image1 <IMAGE_REF_1>@Image2 <IMAGE_REF_2>@Image3 <VIDEO_REF_0>@Video1] Rain${REFERENCES}${TARGET}`,
  ],
  [{ videoMode: 'extend', motionReferenceUrl: clip, prompt: ' ' }, 'extend', 'Continue the scene.'],
  [{ motionReferenceUrl: clip }, 'extend', 'Rain'],
  [{ videoMode: 'video-edit', motionReferenceUrl: clip, imageBase64: frame }, 'edit', 'Rain'],
])('%o is the task %s', (request, task, text) => {
  expect(plan(request)).toMatchObject({ text, requestSummary: { task } });
});

test('the tags name the pictures that are sent', () => {
  const frames = plan({ imageBase64: frame, lastFrameBase64: end, referenceVideos: [clip] });
  expect(frames).toMatchObject({ images: [frame, end], videos: [clip] });
  expect(frames.text).toContain('<IMAGE_REF_0>@Image1 <IMAGE_REF_1>@Image2 <VIDEO_REF_0>@Video1]');
  // The tags are numbered after the cut from 12 pictures to 6 and from 4 clips to 3, so none names
  // a medium that is not sent.
  const many = plan({
    referenceImages: Array(12).fill(picture),
    referenceVideos: Array(4).fill(clip),
  });
  expect([many.images.length, many.videos.length]).toEqual([6, 3]);
  expect(many.text).toContain('<IMAGE_REF_5>@Image6 <VIDEO_REF_0>@Video1');
  expect(many.text).toContain('<VIDEO_REF_2>@Video3]');
});

// Values that are not accepted fall back: 4:3 becomes 16:9, and 12 or 5.5 seconds become 8s.
test.each<[Partial<GeminiOmniRequest>, object]>([
  [{}, { resolution: '720p', aspect_ratio: '16:9', duration: '8s' }],
  [
    { aspectRatio: '4:3', resolution: ' 4K', duration: 12 },
    { resolution: '4k', aspect_ratio: '16:9', duration: '8s' },
  ],
  [
    { aspectRatio: '9:16', resolution: '360p', duration: 5 },
    { resolution: '360p', aspect_ratio: '9:16', duration: '5s' },
  ],
  [
    { motionReferenceUrl: clip, duration: 5.5 },
    { resolution: '720p', duration: '8s' },
  ],
  [{ motionReferenceUrl: clip, videoMode: 'video-edit', duration: 3 }, { resolution: '720p' }],
])('%o has the format %o', (request, format) => {
  const { response_format } = plan(request).settings;
  // An extra key fails toEqual, which proves that extend has no aspect_ratio and edit has no
  // duration either.
  expect(response_format).toEqual({ type: 'video', delivery: 'uri', ...format });
});

const own = { providerId: 'google', modelId: 'gemini-omni', interactionId: 'v1_a' };
// A missing apiModelId still counts as own, but a different one does not.
test.each([
  [own, 'v1_a'],
  [{ ...own, apiModelId: 'gemini-omni-1.1-flash' }, 'v1_a'],
  [{ ...own, apiModelId: 'gemini-omni-2' }, undefined],
  [{ ...own, providerId: 'google-vertex' }, undefined],
  [{ ...own, interactionId: '' }, undefined],
  [undefined, undefined],
])('a video made by %o goes on from the interaction %s', (generation, interactionId) => {
  const request = { motionReferenceUrl: clip, sourceVideoProviderGeneration: generation };
  for (const videoMode of ['video-edit', 'extend'] as const) {
    const { settings, sourceVideo, text } = plan({ ...request, videoMode });
    expect(settings.previous_interaction_id).toBe(interactionId);
    expect(sourceVideo).toBe(interactionId ? undefined : clip);
    expect('generation_config' in settings).toBe(!interactionId);
    // Without a task field, only the prompt can say that the video is to be extended.
    const isInWords = text === 'Extend the video after its last frame. Rain';
    expect(isInWords).toBe(videoMode === 'extend' && interactionId !== undefined);
  }
});

test.each<[Partial<GeminiOmniRequest>, string]>([
  [{ lastFrameBase64: end }, 'Gemini Omni interpolation requires a start frame and an end frame.'],
  [{ videoMode: 'video-edit' }, 'Gemini Omni video edit requires one source video input.'],
  [
    { videoMode: 'extend', motionReferenceUrl: '/library/videos/gone.mp4' },
    'Gemini Omni extend requires one source video input.',
  ],
])('%o is refused', (request, message) => {
  expect(() => plan(request)).toThrow(message);
});
