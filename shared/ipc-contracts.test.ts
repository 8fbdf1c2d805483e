/*
 * Runs tables of payloads through validateIpcPayload. Accepted ones must come back in the expected
 * form, refused ones must throw one uniform error that names the request and not the content, and
 * requests without a contract must pass through. The constants at the top are valid bases that the
 * rows spread and then alter in one or two fields.
 */
import { expect, test } from 'vitest';
import type { RequestName } from './contracts/index.ts';
import { validateIpcPayload } from './ipc-contracts.ts';

const models = [{ id: 'model' }];
/**
 * Has no prompt on purpose: with an input that is accepted and filled in as empty text, while a
 * blank prompt without inputs is refused.
 */
const improve = {
  mode: 'improve',
  nodeType: 'image',
  nodeVariant: 'text-to-image',
  availableModels: models,
};
const input = { kind: 'image', url: 'https://pictures/1' };
/**
 * The capital A at the end of mutationId must come back as it is, not in lower case.
 */
const step = {
  idToken: 'token',
  tutorialId: 'first-steps',
  version: 1,
  mutationId: '00000000-0000-0000-0000-00000000000A',
};
const feedback = { idToken: 'token', message: 'It is too slow' };
/**
 * The size is the length of the whole data URL, including its 22 characters of prefix, so 40
 * leaves 18 letters of content.
 */
const picture = (size: number, more = {}) => ({
  name: 'shot.png',
  mediaType: 'image/png',
  dataUrl: 'data:image/png;base64,'.padEnd(size, 'A'),
  ...more,
});
const audio = (audioDataUrl: string) => ({ idToken: 'token', audioDataUrl });

/**
 * The third entry is what must come back; without it, the payload itself is expected. Rows that
 * have one show what a contract changes: unknown fields like price are dropped, ' model ' is
 * trimmed, and absent fields get defaults such as an empty list of screenshots.
 */
const accepted: [RequestName, unknown, unknown?][] = [
  ['get-workflow', { workflowId: 'a', title: 'b' }, { workflowId: 'a' }],
  ['save-workflow', { id: 'a', nodes: [{ id: 1 }] }],
  ['update-blueprint', { blueprintId: 'a', title: 'b' }],
  ['recent-workflows', undefined, {}],
  ['recent-workflows', '', {}],
  ['recent-workflows', { limit: 100, offset: 0 }],
  ['cookie-browsers', { any: 1 }, {}],
  ['write-clipboard', { text: '', html: '<b>' }],
  ['import-image-url', { url: 'http://localhost:1/a b' }],
  ['save-keys', { providerId: 'fal', keys: { FAL_KEY: '' }, activate: true }],
  ['outpaint', { imageDataUrl: 'data:', idToken: 'token', targetAspectRatio: '16:9' }],
  [
    'improve-prompt',
    { ...improve, availableModels: [{ id: ' model ', price: 1 }], inputs: [input] },
    { ...improve, prompt: '', currentModelId: '', inputs: [input] },
  ],
  [
    'onboarding-progress',
    { ...step, tutorialId: ' first-steps ', action: 'step_completed', stepId: ' 1 ' },
    { ...step, action: 'step_completed', stepId: '1' },
  ],
  ['onboarding-progress', { ...step, action: 'started' }],
  ['feedback', { ...feedback, message: ' It is too slow ' }, { ...feedback, screenshots: [] }],
  ['voice-transcription', audio('DATA:audio/webm;codecs=opus;base64,AA')],
];

test.each(accepted)('%s takes %j', (name, payload, received = payload) => {
  // toEqual ignores keys whose value is undefined, so a field may be absent or undefined here.
  expect(validateIpcPayload(name, payload)).toEqual(received);
});

/**
 * Several rows sit just past a limit: 0 and 101 around a list limit that accepts 100, or 'short'
 * behind ten spaces, which is 15 characters long but 5 once trimmed. The audio row with 8,000,000
 * parameters is 32 million characters without a base64 part, and it must end in the same error as
 * the small ones.
 */
const refused: [RequestName, unknown][] = [
  ['save-workflow', []],
  ['save-workflow', 'text'],
  ['save-workflow', true],
  ['recent-workflows', { limit: 0 }],
  ['recent-workflows', { limit: 101 }],
  ['recent-workflows', { limit: 2.5 }],
  ['upload-documents', { workflowId: 'a'.repeat(129) }],
  ['write-clipboard', { text: '', html: '' }],
  ['save-all-media-to-device', { items: [] }],
  ['trim-video', { videoUrl: 'a', startTime: -1, endTime: 2 }],
  ['import-image-url', { url: '/library/images/a.png' }],
  ['save-keys', { providerId: 'fal', keys: { FAL_KEY: 1 } }],
  ['provider-balance', { providerId: 'google' }],
  ['improve-prompt', { ...improve, prompt: '  ' }],
  ['improve-prompt', { ...improve, prompt: 'a', availableModels: [{ id: '  ' }] }],
  ['onboarding-progress', { ...step, action: 'step_completed' }],
  ['onboarding-progress', { ...step, action: 'started', stepId: '1' }],
  ['onboarding-progress', { ...step, action: 'started', mutationId: '1234' }],
  ['feedback', { ...feedback, message: `${' '.repeat(10)}short` }],
  ['feedback', { ...feedback, screenshots: [picture(40, { kind: 'node', nodeId: ' ' })] }],
  ['feedback', { ...feedback, screenshots: Array(4).fill(picture(7_700_001)) }],
  ['voice-transcription', audio('data:audio/webm;codecs;base64,AA')],
  ['voice-transcription', audio('data:video/webm;base64,AA')],
  ['voice-transcription', audio(`data:audio/webm${';a=b'.repeat(8_000_000)}`)],
  ...['16/9', '16:', '12345:1'].map((targetAspectRatio): [RequestName, unknown] => [
    'outpaint',
    { imageDataUrl: 'data:', idToken: 'token', targetAspectRatio },
  ]),
];

test('what breaks a contract is refused without a word about its content', () => {
  for (const [name, payload] of refused) {
    // The loop stops at the first row that fails, so the label tells which one it was. It is cut
    // to 99 characters because some payloads are millions long.
    expect(
      () => validateIpcPayload(name, payload),
      `${name} ${JSON.stringify(payload).slice(0, 99)}`,
    ).toThrow(
      expect.objectContaining({
        message: `Invalid payload for ${name}`,
        code: 'VALIDATION_ERROR',
        statusCode: 400,
      }),
    );
  }
});

test('a message without a contract keeps its payload', () => {
  // The name constructor exists on plain objects by inheritance and must not be taken for a
  // contract.
  expect(validateIpcPayload('constructor', { a: 1 })).toEqual({ a: 1 });
  // Even without a contract, null becomes an empty object.
  expect(validateIpcPayload('other', null)).toEqual({});
});
