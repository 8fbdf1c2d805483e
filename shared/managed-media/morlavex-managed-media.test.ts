/*
 * Runs the media client against a small local HTTP service that plays the gateway, and checks both
 * what the client returns and what it sent. Most tests give setUp a list of answers for each
 * route, let the client generate something, and then read the recorded requests and the mocks for
 * saving and key renewal. Counting requests matters as much as the results, because a repeated
 * order could be paid twice. A few tests at the end call the helpers for links, clip sizes and
 * task ids directly.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { Failure } from '../failure.ts';
import { videoGenerationRequest } from '../generation-requests.ts';
import { type ServiceAnswer, startLocalService } from '../testing/local-service.ts';
import { imageObjectToDataUrl } from './images.ts';
import {
  createMorlavexManagedMediaClient,
  type ManagedMediaOptions,
  pinLiteLLMVideoTaskId,
} from './morlavex-managed-media.ts';
import type { ManagedAsset } from './options.ts';
import { veoBody } from './veo.ts';
import type { VideoInput } from './video-inputs.ts';

const PNG = 'data:image/png;base64,AAAA';
const IMAGE = { imageModel: 'morlavex-nano-banana-2', prompt: 'a cat' };
const VEO = { videoModel: 'morlavex-veo-3.1-lite', prompt: 'a cat' };
const OMNI = { videoModel: 'morlavex-gemini-omni', prompt: 'a cat' };

// The stubbed page origin and the analytics settings would otherwise reach the tests that follow.
afterEach(() => {
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
});

/** Creates a client whose gateway gives the answers of each route in turn, and repeats the last one. */
async function setUp(
  routes: Record<string, ServiceAnswer[]>,
  options: Partial<ManagedMediaOptions> = {},
) {
  // Answers are used up until one is left, and that one repeats: with [401, 200] the first request
  // is refused and all later ones succeed. A route that isn't listed answers 404.
  const gateway = await startLocalService(({ method, path }) => {
    const answers = routes[`${method} ${path}`];
    return (
      (answers && answers.length > 1 ? answers.shift() : answers?.[0]) ?? { status: 404, body: '' }
    );
  });
  // The address repeats what was saved, either the data URL or the path of a file, so that a test
  // can read it from the result.
  const saveAsset = vi.fn(async ({ data }: Pick<ManagedAsset, 'data'>) => ({
    url: `saved ${typeof data === 'string' ? data : data.path}`,
  }));
  // The address has spaces around it and extra slashes behind it, while routes must match exactly,
  // so the client has to tidy it before it adds a path.
  const credential = { baseUrl: ` ${gateway.url}// `, userId: 'u', usageRequestId: 'trace' };
  // The different keys, "old" and "new", let a test tell from a request's authorization whether
  // the renewal took place.
  const repairCredential = vi.fn(async () => ({ ...credential, apiKey: 'new' }));
  const client = createMorlavexManagedMediaClient({
    getCredential: () => ({ ...credential, apiKey: 'old' }),
    repairCredential,
    saveAsset,
    // Waits between polls and retries end at once. The options of a test come after these defaults
    // and replace them.
    sleep: async () => {},
    ...options,
  });
  // Spreading the service also copies its disposer, which is why callers can write "await using"
  // and have the service stopped when the test ends.
  return { ...gateway, client, saveAsset, repairCredential };
}

test('pictures are saved in the order of the gateway', async () => {
  await using gateway = await setUp({
    'POST /v1/images/generations': [{ body: { data: [{ b64_json: 'AA' }, { b64_json: 'BB' }] } }],
  });
  // The two spellings differ on purpose: "auto" must arrive as aspect_ratio, while "Auto" must
  // leave image_size out. The exact comparison of the body below checks both.
  const request = { ...IMAGE, aspectRatio: 'auto', resolution: 'Auto' };
  expect(await gateway.client.generateImage(request)).toEqual({
    resultUrl: 'saved data:image/png;base64,AA',
    resultUrls: ['saved data:image/png;base64,AA', 'saved data:image/png;base64,BB'],
    providerGeneration: {
      providerId: 'morlavex',
      modelId: 'morlavex-nano-banana-2',
      apiModelId: 'morlavex/vertex/nano-banana-2',
      statefulEditable: false,
    },
  });
  const [sent] = gateway.requests;
  expect(JSON.parse(sent!.body)).toEqual({
    model: 'morlavex/vertex/nano-banana-2',
    prompt: 'a cat',
    n: 1,
    aspect_ratio: 'auto',
  });
  expect(sent!.headers).toMatchObject({
    authorization: 'Bearer old',
    'x-litellm-end-user-id': 'u',
    'x-litellm-tags': 'app:morlavex,feature:managed-media,modality:image,provider:morlavex',
    'x-litellm-trace-id': 'trace',
  });
  // The header is JSON text, so it is parsed before the comparison and the order of its fields
  // doesn't matter.
  expect(JSON.parse(String(sent!.headers['x-litellm-spend-logs-metadata']))).toEqual({
    app: 'morlavex',
    feature: 'managed-media',
    modality: 'image',
    provider: 'morlavex',
    user_id: 'u',
    model_alias: 'morlavex/vertex/nano-banana-2',
    surface: 'desktop',
    litellm_trace_id: 'trace',
  });
});

test('input pictures go along as files, those of the library too', async () => {
  await using gateway = await setUp(
    { 'POST /v1/images/edits': [{ body: { data: [{ b64_json: 'AA' }] } }] },
    {
      readLibraryAsset: async (path) =>
        path === '/library/images/a.webp'
          ? { bytes: new TextEncoder().encode('from the library'), mediaType: 'image/webp' }
          : undefined,
    },
  );
  // The empty entry is dropped before the files are numbered, so the third input becomes input-2.
  // Its percent-encoded bytes C3 A9 are the UTF-8 form of "é".
  const imageBase64 = ['/library/images/a.webp', '', 'data:text/plain,%C3%A9'];
  await gateway.client.generateImage({ ...IMAGE, imageBase64, aspectRatio: '16:9' });
  const { body, headers } = gateway.requests[0]!;
  // The recorded body is text with one character for each byte. Reading it as latin1 restores the
  // bytes, and the response then parses the form with the boundary from the sent header.
  const form = await new Response(Buffer.from(body, 'latin1'), {
    headers: { 'Content-Type': headers['content-type']! },
  }).formData();
  expect(form.get('size')).toBe('1792x1024');
  const files = form.getAll('image') as File[];
  expect(files.map(({ name, type }) => [name, type])).toEqual([
    ['input-1.png', 'image/webp'],
    ['input-2.png', 'text/plain'],
  ]);
  expect(await files[0]!.text()).toBe('from the library');
  expect(await files[1]!.text()).toBe('é');
  // A path outside the library is refused while the inputs are read, so the number of requests
  // stays at one.
  await expect(
    gateway.client.generateImage({ ...IMAGE, imageBase64: '/etc/passwd' }),
  ).rejects.toThrow('Managed media input must be a data URL.');
  expect(gateway.requests).toHaveLength(1);
});

test('in a page, the library lies beside the page', async () => {
  await using page = await startLocalService(() => ({ type: 'image/gif', body: 'GIF' }));
  await using gateway = await setUp({
    'POST /v1/videos': [{ body: { id: 'task', status: 'completed' } }],
    'GET /v1/videos/task/content': [{ type: 'video/mp4', body: 'clip' }],
  });
  // No library reader is given here, so the client takes the page's origin and fetches the picture
  // from there.
  vi.stubGlobal('location', { origin: page.url });
  await gateway.client.generateVideo({ ...VEO, imageBase64: '/library/images/a.gif' });
  // The three bytes "GIF" are "R0lG" in base64; this body takes the bare data and the media type
  // as separate fields, not as a data URL.
  const image = { bytesBase64Encoded: btoa('GIF'), mimeType: 'image/gif' };
  expect(JSON.parse(gateway.requests[0]!.body)).toMatchObject({ image });
  await expect(
    gateway.client.generateVideo({ ...VEO, imageBase64: '/library/../api/keys' }),
  ).rejects.toThrow('must be a data URL');
  // The path with ".." never reached the page: it was refused before a fetch, which would have
  // resolved it to an address outside the library.
  expect(page.requests.map(({ path }) => path)).toEqual(['/library/images/a.gif']);
});

test('a key refused at the start or while the clip is made is replaced, and the clip paid once', async () => {
  const refused = { status: 401, body: { error: 'expired' } };
  // The answers also vary in form: the id comes as request_id, the state as " Succeeded " with
  // spaces and a capital, and the clip as a data URL inside JSON. The slash in the id has to be
  // encoded as %2F, or the route wouldn't match.
  await using gateway = await setUp({
    'POST /v1/videos': [refused, { body: { request_id: 'a/b', state: 'queued' } }],
    'GET /v1/videos/a%2Fb': [refused, { body: { status: ' Succeeded ' } }],
    'GET /v1/videos/a%2Fb/content': [{ body: { data: [{ url: 'data:video/mp4;base64,AAAA' }] } }],
  });
  const onTask = vi.fn();
  const { resultUrl, providerGeneration } = await gateway.client.generateVideo(VEO, { onTask });
  expect(resultUrl).toBe('saved data:video/mp4;base64,AAAA');
  expect(providerGeneration).toMatchObject({ providerTaskId: 'a/b', providerTaskKind: 'videos' });
  // The caller gets the task's id as soon as there is one, in the plain form "a/b" and not in the
  // encoded form of the route.
  expect(onTask).toHaveBeenCalledWith({ providerTaskId: 'a/b', providerTaskKind: 'videos' });
  expect(gateway.repairCredential).toHaveBeenCalledTimes(2);
  // The first POST and the first GET are the refused ones. Each is repeated with a new key, and
  // the last GET fetches the clip, so only one order was accepted.
  expect(gateway.requests.map(({ method }) => method)).toEqual([
    'POST',
    'POST',
    'GET',
    'GET',
    'GET',
  ]);
});

test('a clip is written down while it comes, as soon as the disk takes it', async () => {
  const onStatus = vi.fn();
  await using gateway = await setUp(
    {
      'POST /v1/videos': [{ body: { id: 'a', status: 'completed' } }],
      'GET /v1/videos/a': [{ body: { status: 'completed' } }],
      'GET /v1/videos/a/content': [{ type: 'video/webm', body: 'film' }],
    },
    {
      // The first try fails after it has read the whole body. A stream can be read only once, so
      // the second try needs the clip to be fetched again.
      async receiveFile(body) {
        const film = await new Response(body).text();
        if (onStatus.mock.calls.length > 0) return `/disk/${film}`;
        throw new Failure('The disk is full', { code: 'NOT_WRITTEN' });
      },
    },
  );
  expect(await gateway.client.generateVideo(VEO, { onStatus })).toMatchObject({
    resultUrl: 'saved /disk/film',
  });
  // The list must have this length, so the trouble is reported exactly once, and under the
  // failure's own message.
  expect(onStatus.mock.calls).toMatchObject([[{ label: 'The disk is full' }]]);
  // A clip that was written to disk is handed on as a path with its media type; its bytes don't go
  // through the save call.
  const data = { path: '/disk/film', mediaType: 'video/webm' };
  expect(gateway.saveAsset).toHaveBeenCalledWith(expect.objectContaining({ data }));
});

test('a clip whose file goes before it is saved is fetched again', async () => {
  const gone = new Failure('no such file', { code: 'ENOENT' });
  const files = ['/disk/1', '/disk/2'];
  const saveAsset = vi.fn(async ({ data }: ManagedAsset) => {
    // Only the first file is missing. The client has to get the clip again, which then lies at
    // /disk/2, and save that one.
    if ((data as { path: string }).path === '/disk/1') throw gone;
    return { url: 'saved' };
  });
  await using gateway = await setUp(
    {
      'POST /v1/videos': [{ body: { id: 'a', status: 'completed' } }],
      'GET /v1/videos/a': [{ body: { status: 'completed' } }],
      'GET /v1/videos/a/content': [{ type: 'video/webm', body: 'film' }],
    },
    { saveAsset, receiveFile: async () => files.shift() ?? '' },
  );
  expect(await gateway.client.generateVideo(VEO)).toMatchObject({ resultUrl: 'saved' });
  // Fetching again must use the finished task; a second POST would be a second paid clip.
  expect(gateway.requests.filter(({ method }) => method === 'POST')).toHaveLength(1);
});

test('the inputs of a clip are made ready, and an edit has the size of its source', async () => {
  // Only the source of an edit gets measures here, so the expected 1080p can't come from a
  // reference clip.
  const prepareVideoInput = vi.fn(async ({ isSource }: VideoInput) => ({
    dataUrl: 'data:video/mp4;base64,READY',
    measures: isSource ? { width: 1080, height: 1920, seconds: 4 } : undefined,
  }));
  // The gateway refuses both orders, as only the bodies that were sent matter. That is also why
  // each call below is expected to reject.
  const answers = { 'POST /v1beta/interactions': [{ status: 400, body: {} }] };
  await using gateway = await setUp(answers, { prepareVideoInput });
  const clip = 'data:video/mp4;base64,AAAA';
  const request = { ...OMNI, videoModel: 'morlavex-gemini-omni-1.1', resolution: '360p' };
  for (const inputs of [
    { videoMode: 'reference', referenceVideos: [clip], referenceImages: [PNG] },
    { videoMode: 'video-edit', motionReferenceUrl: clip },
  ]) {
    await expect(gateway.client.generateVideo({ ...request, ...inputs })).rejects.toThrow();
  }
  // Pictures are prepared before clips, although the request names the clips first. The same clip
  // counts as a source only in the edit mode.
  expect(prepareVideoInput.mock.calls).toEqual([
    [{ type: 'image', isSource: false, dataUrl: PNG }],
    [{ type: 'video', isSource: false, dataUrl: clip }],
    [{ type: 'video', isSource: true, dataUrl: clip }],
  ]);
  const [made, edited] = gateway.requests.map(({ body }) => JSON.parse(body));
  expect(made.input).toMatchObject([{ data: 'READY' }, { data: 'READY' }, { type: 'text' }]);
  expect(made.response_format[0].resolution).toBe('360p');
  // The source measures 1080 by 1920, so its shorter side gives 1080p, and the requested 360p is
  // set aside. The order above without a source keeps its 360p.
  expect(edited.response_format[0].resolution).toBe('1080p');
});

test('where only the window could measure a clip, its edit has that size, too', async () => {
  await using gateway = await setUp({ 'POST /v1beta/interactions': [{ status: 400, body: {} }] });
  // There is no prepareVideoInput in this test, so the measures that came with the request are the
  // only hint of the clip's size: 1920 by 1080 gives 1080p.
  const edit = {
    ...OMNI,
    videoModel: 'morlavex-gemini-omni-1.1',
    videoMode: 'video-edit',
    motionReferenceUrl: 'data:video/mp4;base64,AAAA',
    motionReferenceMeasures: { width: 1920, height: 1080, seconds: 4 },
  };
  await expect(gateway.client.generateVideo(edit)).rejects.toThrow();
  // If nothing was sent, the body becomes an empty text and parsing it fails the test.
  const [{ body = '' } = {}] = gateway.requests;
  expect(JSON.parse(body).response_format[0].resolution).toBe('1080p');
});

test('interactions go through the account service, or straight to the gateway when it has none', async () => {
  const content = [{ type: 'video', data: 'AAAA', mime_type: 'video/webm' }];
  const steps = [{ type: 'model_output', content }];
  // The account service answers 405, which makes the client send the order to the gateway itself.
  // The state "succeeded" without steps leads to another poll; the clip comes with "completed".
  await using gateway = await setUp(
    {
      'POST /v1beta/interactions': [{ body: { interaction_id: 'i' } }],
      'GET /v1beta/interactions/i': [
        { body: { status: 'succeeded' } },
        { body: { status: 'completed', steps } },
      ],
    },
    { createInteraction: async () => new Response('', { status: 405 }) },
  );
  const { resultUrl, providerGeneration } = await gateway.client.generateVideo(OMNI);
  expect(resultUrl).toBe('saved data:video/webm;base64,AAAA');
  expect(providerGeneration).toMatchObject({
    providerTaskKind: 'interactions',
    interactionId: 'i',
    statefulEditable: true,
    generatedAt: expect.any(String),
  });
  // One order and two polls. The try through the account service doesn't appear here, as it went
  // to the function in the options.
  expect(gateway.requests).toHaveLength(3);
});

// Each state here ends the task for good. A message from the service is passed on, and a state
// without one gets a text built for it. "completed" is a failure, too, when there is no clip in
// the answer.
test.each([
  {
    request: VEO,
    answer: { status: 'failed', error: { message: 'The prompt was refused' } },
    failure: { message: 'The prompt was refused' },
  },
  {
    request: VEO,
    answer: { status: 'expired' },
    failure: { message: 'LiteLLM video generation expired.' },
  },
  {
    request: OMNI,
    answer: { status: 'budget_exceeded' },
    failure: { code: 'MANAGED_MEDIA_PROVIDER_REJECTED', statusCode: 422 },
  },
  {
    request: OMNI,
    answer: { status: 'completed' },
    failure: { message: 'LiteLLM Video Omni returned no generated video.' },
  },
])('$answer.status ends the task: $failure', async ({ request, answer, failure }) => {
  // Both routes share this list, which works because a single answer is repeated and never taken
  // out. The final state comes with the order's own answer.
  const created = [{ body: { id: 'task', ...answer } }];
  await using gateway = await setUp({
    'POST /v1/videos': created,
    'POST /v1beta/interactions': created,
  });
  await expect(gateway.client.generateVideo(request)).rejects.toMatchObject({
    ...failure,
    taskEnded: true,
  });
  // The first answer settles it, so there must be neither a poll nor a second order.
  expect(gateway.requests).toHaveLength(1);
});

// The rows show which texts reach the person. A readable refusal such as "Unsupported size" passes
// through, while internal text that holds a key is replaced by a general sentence. An answer of
// unknown form gets the fallback text of the image order, and one that can't be read is told as a
// lost answer.
test.each([
  {
    answer: { status: 429, body: 'slow down' },
    failure: {
      message: 'Managed model request limit reached. Try again shortly.',
      code: 'MANAGED_MEDIA_RATE_LIMITED',
    },
  },
  {
    answer: { status: 400, body: { error: { message: 'Unsupported size' } } },
    failure: { message: 'Unsupported size', code: 'MANAGED_MEDIA_REQUEST_FAILED', statusCode: 400 },
  },
  {
    answer: { status: 500, body: { error: 'litellm.APIConnectionError: key sk-123456789' } },
    failure: { message: 'The generation service is temporarily unavailable. Try again.' },
  },
  {
    answer: { status: 400, body: { detail: 'unknown form' } },
    failure: { message: 'LiteLLM image generation failed.' },
  },
  {
    answer: { body: '<html>' },
    failure: { code: 'SERVICE_ANSWER_LOST' },
  },
  { answer: undefined, failure: { code: 'SERVICE_ANSWER_LOST' } },
])('$answer is told as $failure', async ({ answer, failure }) => {
  await using service = await startLocalService(() => answer);
  await using gateway = await setUp(
    {},
    { getCredential: () => ({ baseUrl: service.url, apiKey: 'key' }) },
  );
  await expect(gateway.client.generateImage(IMAGE)).rejects.toMatchObject(failure);
  // None of these answers may lead to a second order. After a lost answer above all, the first one
  // may already have been carried out and charged.
  expect(service.requests).toHaveLength(1);
});

test('an order that is given up while the gateway is busy stays here', async () => {
  const busy = new Response('', { status: 429, headers: { 'Retry-After': '60' } });
  const askGateway = vi.fn(async () => busy);
  await using gateway = await setUp({}, { askGateway });
  const cancellation = new AbortController();
  // The order is given up from within the report about the wait. The sleep ends at once in these
  // tests, so it is the cancellation that has to keep the second request back.
  const onStatus = vi.fn(() => cancellation.abort());
  const { signal } = cancellation;
  const order = gateway.client.generateImage(IMAGE, { onStatus, cancelSignal: signal });
  await expect(order).rejects.toThrow('Generation cancelled');
  expect(onStatus).toHaveBeenCalledWith(
    expect.objectContaining({ label: 'the model service is busy', detail: 'Trying again in 60 s' }),
  );
  expect(askGateway).toHaveBeenCalledOnce();
});

test('an order that is given up while its key is renewed stays here', async () => {
  const cancellation = new AbortController();
  const askGateway = vi.fn(async () => new Response('', { status: 401 }));
  await using gateway = await setUp({}, { askGateway });
  // The cancellation comes while the new key is fetched, which still succeeds. The client has to
  // look at the signal again before it sends the order with that key.
  gateway.repairCredential.mockImplementation(async () => {
    cancellation.abort();
    return { baseUrl: gateway.url, userId: 'u', usageRequestId: '', apiKey: 'new' };
  });
  // Both orders start before the first one is awaited, and they share one signal. Pictures and
  // interactions are sent in different ways, so both are covered.
  for (const order of [
    gateway.client.generateImage(IMAGE, { cancelSignal: cancellation.signal }),
    gateway.client.generateVideo(OMNI, { cancelSignal: cancellation.signal }),
  ]) {
    await expect(order).rejects.toThrow('Generation cancelled');
  }
});

test('a busy Video Omni is asked three times in all', async () => {
  const headers = { 'Retry-After': '10' };
  // A new response is made for each call, because the body of a response can be read only once.
  const askGateway = vi.fn(async () => new Response('', { status: 429, headers }));
  await using gateway = await setUp({}, { askGateway });
  await expect(gateway.client.generateVideo(OMNI)).rejects.toMatchObject({ statusCode: 429 });
  // The first request and two repeats; after that the 429 itself is passed on. A 429 without
  // Retry-After, as in the table above, isn't repeated for a picture.
  expect(askGateway).toHaveBeenCalledTimes(3);
});

test('an answer without end ends the order, not the process', async () => {
  const part = new TextEncoder().encode('A'.repeat(16 * 1024 ** 2));
  // Each pull hands out the same 16 MiB piece, so the body never ends. The client must count while
  // it reads and stop at its limit, since waiting for the end would fill the memory.
  const body = new ReadableStream({ pull: (stream) => stream.enqueue(part) });
  const headers = { 'Content-Type': 'application/json' };
  await using gateway = await setUp(
    {},
    { askGateway: async () => new Response(body, { headers }) },
  );
  await expect(gateway.client.generateImage(IMAGE)).rejects.toMatchObject({
    code: 'ANSWER_TOO_LARGE',
  });
});

test('a paid picture waits for a full disk as long as that takes, and for other troubles a while', async () => {
  const body = { data: [{ b64_json: 'AA' }] };
  const full = new Failure('The disk is full. Free some space.', { code: 'ENOSPC' });
  const saveAsset = vi.fn().mockResolvedValue({ url: 'saved' });
  // Five failures are queued in front of the lasting success, so the sixth try saves the picture.
  for (let tries = 0; tries < 5; tries += 1) saveAsset.mockRejectedValueOnce(full);
  // With no time allowed, any failure that is subject to the limit ends the order at once. The
  // full disk has to be exempt from it for the first order to succeed.
  const noPatience = { saveAsset, videoTimeoutMs: 0 };
  await using gateway = await setUp({ 'POST /v1/images/generations': [{ body }] }, noPatience);
  const onStatus = vi.fn();
  expect(await gateway.client.generateImage(IMAGE, { onStatus })).toMatchObject({
    resultUrl: 'saved',
  });
  // The label is the first sentence of the message without its full stop, and the detail is the
  // whole message.
  const label = 'The disk is full';
  expect(onStatus).toHaveBeenCalledWith({ phase: 'saving', label, detail: full.message });
  // The queued failures are used up by now, so this replaces the lasting answer. It has no code
  // for a full disk, and the time limit applies.
  saveAsset.mockRejectedValue(new Error('No picture'));
  await expect(gateway.client.generateImage(IMAGE)).rejects.toThrow('No picture');
});

test('a machine without network learns that nothing was sent', async () => {
  const { url, ...service } = await startLocalService(() => undefined);
  // The service is stopped before the order, so its address is real but nobody listens there. The
  // refused connection proves that nothing was sent, unlike a lost answer, after which a charge is
  // possible.
  await service[Symbol.asyncDispose]();
  await using gateway = await setUp({}, { getCredential: () => ({ baseUrl: url, apiKey: 'key' }) });
  await expect(gateway.client.generateImage(IMAGE)).rejects.toMatchObject({
    code: 'SERVICE_UNREACHABLE',
  });
});

test('without a key yet, one is asked for; other failures of the account end the request', async () => {
  // Only this code means that a key has yet to be made, and the client then turns to
  // repairCredential. The plain error further down has no such code and is passed on.
  const getCredential = vi.fn((): never => {
    throw new Failure('not ready', { code: 'MANAGED_PROVIDER_UNAVAILABLE' });
  });
  await using gateway = await setUp(
    { 'POST /v1/images/generations': [{ body: { data: [{ url: PNG }] } }] },
    { getCredential },
  );
  expect(await gateway.client.generateImage(IMAGE)).toMatchObject({ resultUrl: `saved ${PNG}` });
  getCredential.mockImplementation(() => {
    throw new Error('signed out');
  });
  await expect(gateway.client.generateImage(IMAGE)).rejects.toThrow('signed out');
  // These names are refused as picture models, the first being the clip model used above.
  // getCredential still throws "signed out" here, so the other message shows that the model is
  // checked before the account is asked.
  for (const imageModel of ['morlavex-veo-3.1-lite', 'morlavex-gpt-5.6-luna']) {
    await expect(gateway.client.generateImage({ imageModel })).rejects.toThrow(
      `Unsupported Morlavex image model: ${imageModel}`,
    );
  }
});

test('a link of the answer is fetched without the managed key', async () => {
  await using host = await startLocalService(() => ({
    type: 'application/octet-stream',
    body: 'x',
  }));
  // The byte "x" is "eA==" in base64. The type application/octet-stream says nothing about the
  // picture, so image/png is assumed.
  expect(await imageObjectToDataUrl({ url: host.url })).toBe('data:image/png;base64,eA==');
  expect(host.requests[0]!.headers.authorization).toBeUndefined();
});

// The resolution picks the size and the ratio only its direction: 9:16 is upright, while 4:3 or no
// ratio lies flat. "Auto" and 4K fall back to 720p, and without a resolution no size is sent.
test.each([
  [{ resolution: '720p', aspectRatio: '4:3' }, '1280x720'],
  [{ resolution: '1080p', aspectRatio: '9:16' }, '1080x1920'],
  [{ resolution: '1080p' }, '1920x1080'],
  [{ resolution: 'Auto', aspectRatio: '9:16' }, '720x1280'],
  [{ resolution: '4K', aspectRatio: '16:9' }, '1280x720'],
  [{ aspectRatio: '4:3' }, undefined],
])('%o makes a clip of %s', (request, size) => {
  expect(veoBody('m', videoGenerationRequest.parse(request)).size).toBe(size);
});

/**
 * Builds an id in the form that is taken apart here: base64 of fields separated by semicolons,
 * behind "video_". Only model_id differs between the alias and the deployment.
 */
const task = (model: string) =>
  `video_${btoa(`litellm:custom_llm_provider:vertex_ai;model_id:${model};video_id:7`)}`;
// Spaces around the deployment and the id are trimmed. A semicolon in a deployment's name would
// split the fields of the id, so "a;b" changes nothing, and an id that can't be decoded comes back
// as it was.
test.each([
  ['the deployment replaces the alias', task('alias'), ' eu-1/b ', task('eu-1/b')],
  ['a deployment with odd letters is ignored', task('alias'), 'a;b', task('alias')],
  ['an id of another form stays', 'video_%%%', 'eu', 'video_%%%'],
  ['an id of another provider stays', ' task-1 ', 'eu', 'task-1'],
])('%s', (_name, id, deployment, pinned) => {
  expect(pinLiteLLMVideoTaskId(id, deployment)).toBe(pinned);
});

test('the analytics service hears how a generation went, and nothing of its content', async () => {
  await using analytics = await startLocalService(() => ({ body: '' }));
  // The settings are stubbed long after the client was imported, so they must be read when an
  // event is sent and not when the module loads.
  vi.stubEnv('POSTHOG_API_URL', analytics.url);
  vi.stubEnv('POSTHOG_API_KEY', 'token');
  const answers = [{ body: { data: [{ b64_json: 'AA' }] } }, { status: 503, body: 'Busy' }];
  await using gateway = await setUp({ 'POST /v1/images/generations': answers });
  await gateway.client.generateImage(IMAGE);
  await expect(gateway.client.generateImage(IMAGE)).rejects.toThrow();
  await expect(gateway.client.generateImage({ imageModel: 'other' })).rejects.toThrow();
  // The result doesn't wait for the analytics, so the test polls. Two orders with two events each
  // make four; the unknown model is refused before any event is sent.
  await expect.poll(() => analytics.requests).toHaveLength(4);

  // Each request carries a batch, of which the first event is taken.
  const events = analytics.requests.map(({ body }) => JSON.parse(body).batch[0]);
  const about = { kind: 'image', model: IMAGE.imageModel, provider: 'morlavex', managed: true };
  for (const { distinct_id, properties } of events) {
    expect([distinct_id, properties]).toMatchObject(['u', { ...about, surface: 'desktop' }]);
  }
  const find = (status: string) =>
    events.filter(({ event }) => event === `product.generation_${status}`);
  expect(find('started')).toHaveLength(2);
  expect(find('succeeded')[0].properties.latency_ms).toBeGreaterThanOrEqual(0);
  expect(find('failed')[0].properties).toMatchObject({ error_class: 'morlavex', http_status: 503 });
  // The searched texts are the prompt, the key and the picture's data. All three were part of the
  // orders, so any of them in an event would be a leak.
  expect(JSON.stringify(events)).not.toMatch(/a cat|old|AA/);
});
