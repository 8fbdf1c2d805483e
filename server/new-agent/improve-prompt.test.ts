import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ServiceAnswer } from '../../shared/testing/local-service.ts';
import { createLibraryFolders } from '../services/library/library-dir.ts';
import { clearManagedProviderCredentials } from '../services/providers/managed-provider-credentials.ts';
import { spoken, startManagedServices } from '../testing/managed-services.ts';
import { PNG, record, tone } from '../testing/media-samples.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { improvePromptWithAgent } from './improve-prompt.ts';
import { summarizePromptRevision } from './improve-prompt-request.ts';

beforeEach(() => {
  const library = temporaryFolder('library');
  createLibraryFolders(library);
  vi.stubEnv('LIBRARY_DIR', library);
  // A real sound file is needed, because the sound is loaded from the library before it goes to
  // the model.
  record(...tone(), join(library, 'audios/rain.mp3'));
});
afterEach(() => {
  clearManagedProviderCredentials();
  vi.unstubAllEnvs();
});

const LUNA = 'morlavex/openai/gpt-5.6-luna';
const seedream = { id: 'kie-seedream-5', name: 'Seedream 5', provider: 'kie' };
/**
 * The catalog repeats one model and has another without name or provider; both must be accepted.
 */
const request = {
  prompt: ' a boat ',
  mode: 'improve',
  nodeType: 'image',
  nodeVariant: 'text-to-image',
  currentModelId: seedream.id,
  availableModels: [seedream, { id: 'plain' }, seedream],
};
const improve = (changes: object = {}) =>
  improvePromptWithAgent({ ...request, ...changes }, { idToken: 'token' });
/**
 * Wraps the JSON in a Markdown code fence, which the reader has to remove.
 */
const written = (improvedPrompt: string, ...recommendedModelIds: unknown[]) =>
  spoken(`\`\`\`json\n${JSON.stringify({ improvedPrompt, recommendedModelIds })}\n\`\`\``);

test('a prompt is written anew from what is connected and from what was changed since', async () => {
  // The picture is described first although the sound comes first in `inputs`, since sounds are
  // gathered and asked about last.
  await using services = await startManagedServices([
    spoken('A pier.'),
    spoken('Rain on wood.'),
    written(' A boat in the rain. ', 'plain', 'unknown', 7, 'plain'),
  ]);
  const inputs = [
    { kind: 'audio', url: '/library/audios/rain.mp3' },
    { kind: 'image', url: PNG },
  ];
  // Of the recommendations, `unknown` and 7 aren't in the catalog and `plain` counts once. The
  // analysis model is the one for pictures, which takes precedence over the one for sounds.
  expect(await improve({ inputs, previousImprovedPrompt: 'A boat.\nNight.' })).toEqual({
    improvedPrompt: 'A boat in the rain.',
    recommendedModelIds: ['plain'],
    analysisModel: LUNA,
    model: LUNA,
  });
  // The first request, about the picture, is skipped.
  const [, sound, question] = services.gateway.requests.map(({ body }) => JSON.parse(body));
  expect(sound.messages[0].content[1]).toEqual({
    type: 'input_audio',
    input_audio: { data: expect.stringMatching(/^data:audio.mpeg;base64,/) },
  });
  expect(question).toMatchObject({ temperature: 0.25, response_format: { type: 'json_object' } });
  const [system, user] = question.messages.map(({ content }: { content: unknown }) => content);
  expect(system).toContain('\n\nTask:\nImprove the image-generation prompt');
  expect(system).toContain('This is a revision of a previous Improvise output.');
  const analysis =
    'Input analysis:\nimage: A pier.\n\naudio: Rain on wood.\n\nUser prompt:\na boat';
  expect(user).toContain(analysis);
  // The new prompt shares no whole line with the previous one: `a boat` differs from `A boat.` in
  // case and full stop.
  expect(user).toContain('Added or changed:\n- a boat\n\nRemoved:\n- A boat.\n- Night.\n\n');
});

test('another model changes the words without a look at what is connected', async () => {
  await using services = await startManagedServices([written('A boat.')]);
  // No such video exists, so the test would fail if the input were loaded. The single request is
  // the one that writes the prompt.
  const inputs = [{ kind: 'video', url: '/library/videos/none.mp4' }];
  expect(await improve({ mode: 'adjust-model', inputs })).toMatchObject({ analysisModel: null });
  expect(services.gateway.requests).toHaveLength(1);
});

// Each row gives the expected message, the status, the changes to the request and the answers of
// the services. The rows without answers fail before a model has to answer. `extend` is a known
// variant, but of videos, so it is refused for an image node.
test.each<[string, number, object, ...ServiceAnswer[]]>([
  ['Prompt is too long.', 400, { prompt: 'a'.repeat(20_001) }],
  ['Use at most 8 input files.', 400, { inputs: Array(9).fill({ kind: 'image', url: PNG }) }],
  ['An input file is missing or too large.', 400, { inputs: [{ kind: 'image', url: ' ' }] }],
  ['Add a prompt or a media input first.', 400, { prompt: ' ' }],
  ['Invalid node type or variant.', 400, { nodeVariant: 'extend' }],
  ['Available models are required.', 400, { availableModels: [{ id: ' ' }] }],
  ['Could not load an input file', 400, { inputs: [{ kind: 'audio', url: '/library/none.wav' }] }],
  ['The agent returned an empty response.', 502, {}, spoken(' ')],
  ['The agent returned invalid recommendation data.', 502, {}, spoken('A boat.')],
  ['The agent returned an empty improved prompt.', 502, {}, written(' ')],
  ['Prompt improvement failed (500).', 500, {}, { status: 500, body: '' }],
])('a prompt stays as it is: %s', async (message, statusCode, changes, ...answers) => {
  await using _ = await startManagedServices(answers);
  await expect(improve(changes)).rejects.toMatchObject({
    message: expect.stringContaining(message),
    statusCode,
  });
});

test('a revision names the lines that came and went', () => {
  expect(summarizePromptRevision('One\n\nTwo', 'Two\nThree')).toMatchObject({
    added: ['Three'],
    removed: ['One'],
  });
  // Blanks at the ends are trimmed before the comparison, so they are no revision.
  expect(summarizePromptRevision('One', ' One ')).toBeUndefined();
});
