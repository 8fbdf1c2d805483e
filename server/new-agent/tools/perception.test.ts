/*
 * Runs the analysis of pictures and films against locally started services, and checks what is
 * sent to the model, what comes back and how failures read. Each test gets its own library and
 * temporary folder through environment variables. Films are recorded while the tests run, so
 * FFmpeg must be installed. Several tests end by checking that the temporary folder is empty,
 * which shows that the work on a film removes its files after success, failure and a stop.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sanitizeToolError } from '../../../shared/agent/tool-error-text.ts';
import { messageOf } from '../../../shared/failure.ts';
import type { ServiceRequest } from '../../../shared/testing/local-service.ts';
import { createLibraryFolders } from '../../services/library/library-dir.ts';
import { clearManagedProviderCredentials } from '../../services/providers/managed-provider-credentials.ts';
import { spoken, startManagedServices } from '../../testing/managed-services.ts';
import { film, PNG, record, tone } from '../../testing/media-samples.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { readRecording } from '../../utils/ffmpeg.ts';
import { analyzeVideo, readImage } from './perception.ts';
import { resizeVideoForAnalysis } from './video-for-analysis.ts';

let library: string;
let temporary: string;

beforeEach(() => {
  library = temporaryFolder('library');
  temporary = temporaryFolder('temporary');
  createLibraryFolders(library);
  vi.stubEnv('LIBRARY_DIR', library);
  // The working files of the video analysis land here, in a folder of this test's own. That is
  // what makes the later checks for an empty folder meaningful.
  vi.stubEnv('TMPDIR', temporary);
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => {
  clearManagedProviderCredentials();
  // Restoring mocks doesn't undo stubbed environment variables, so both calls are needed.
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

/**
 * Relies on the order in which `perceiveMedia` sends its content: the text first, then the media.
 */
const questionOf = ({ body }: ServiceRequest) => {
  const { model, messages } = JSON.parse(body);
  const [text, media] = messages[0].content;
  return { model, text: text.text, media };
};

test('a picture is described by the model that sees, thinking as hard as the run', async () => {
  // `PNG` is a data URL, so only the part after its comma is decoded. The picture is small enough
  // to be sent unchanged, so the library file and the data URL must arrive as the same media
  // below.
  writeFileSync(join(library, 'images/boat.png'), Buffer.from(PNG.split(',')[1]!, 'base64'));
  await using services = await startManagedServices([
    spoken([{ text: ' A ' }, { text: 'boat. ' }]),
  ]);
  // The query must not keep the file from being found.
  const address = '/library/images/boat.png?t=1';
  const luna = 'morlavex/openai/gpt-5.6-luna';
  expect(await readImage(address)).toEqual({ analysis: 'A boat.', model: luna });
  // `modelName` must have no effect here, because `perceiveMedia` puts its own after the given
  // options. Otherwise the answer would come from `another`.
  const deep = { dazoRedaring: true, modelName: 'another' };
  expect((await readImage(PNG, 'What is it?', deep)).model).toBe(`${luna}-pro`);
  const [first, second] = services.gateway.requests.map(questionOf);
  // The first call had no prompt of its own, so the default one goes out, and "composition" is one
  // of its words.
  expect(first).toMatchObject({ model: luna, text: expect.stringContaining('composition') });
  const media = { type: 'image_url', image_url: { url: PNG } };
  expect(first?.media).toEqual(media);
  expect(second).toEqual({ model: `${luna}-pro`, text: 'What is it?', media });
});

// Each row holds the expected message, the address and the queued answers. The first row needs no
// answer, since loading fails before a model is asked. A 500 with an empty body falls back to the
// general failure text with the status, while the 400 passes on the service's own message.
test.each([
  ['Could not load image for analysis.', '/library/images/none.png', []],
  ['The image analysis model returned an empty response.', PNG, [spoken(' ')]],
  ['Image analysis failed (500)', PNG, [{ status: 500, body: '' }]],
  ['Too dark', PNG, [{ status: 400, body: { error: { message: 'Too dark' } } }]],
])('an analysis fails: %s', async (message, address, answers) => {
  await using _ = await startManagedServices(answers);
  await expect(readImage(address)).rejects.toThrow(message);
});

test('a refused key is repaired only for somebody who is signed in', async () => {
  // The first refusal is used up by the call without a token, which fails at once. The second
  // meets the signed-in call, which contacts the account service once and then gets an answer on
  // its next try.
  const refused = { status: 401, body: { error: 'Invalid key' } };
  await using services = await startManagedServices([refused, refused]);
  await expect(readImage(PNG)).rejects.toMatchObject({ statusCode: 401 });
  expect(services.account.requests).toHaveLength(0);
  expect(await readImage(PNG, '', { idToken: 'token' })).toMatchObject({ analysis: 'Hello' });
  expect(services.account.requests).toHaveLength(1);
});

test('a film goes out as a small copy with its sound', async () => {
  // Both sides are odd and the colour is stored at full resolution, so the copy can't simply keep
  // the format of the source.
  const sizes = ['-vf', 'scale=1281:721', '-pix_fmt', 'yuv444p'];
  record(...film('red'), ...tone(), ...sizes, join(library, 'videos/boat.mkv'));
  await using services = await startManagedServices();
  const model = 'morlavex/vertex/gemini-2.5-flash-lite';
  const heard = await analyzeVideo('/library/videos/boat.mkv');
  expect(heard).toEqual({ analysis: 'Hello', model });
  const [request] = services.gateway.requests;
  expect(request?.headers.authorization).toBe('Bearer media-old');
  const { media } = questionOf(request!);
  const copy = join(library, 'copy.mp4');
  // A film is sent as a `file` part, unlike a picture, which goes out as `image_url`.
  expect(media).toMatchObject({ type: 'file' });
  writeFileSync(copy, Buffer.from(media.file.file_data.split(',')[1], 'base64'));
  const { video, audio } = await readRecording(copy);
  expect([video?.codec_name, audio?.codec_name]).toEqual(['h264', 'aac']);
  // A raw grey frame takes one byte per pixel, so its length is width times height. At a height of
  // 480, a film of 1281 × 721 would be about 852.8 wide; the even width 852 gives 408,960 bytes.
  expect(
    record('-i', copy, '-frames:v', '1', '-f', 'rawvideo', '-pix_fmt', 'gray', '-').length,
  ).toBe(852 * 480);
  // The copy decoded above lies in the library folder, so anything found here would be left over
  // from the analysis.
  expect(readdirSync(temporary)).toEqual([]);

  // A file with sound but no picture must fail in the same way as a file that doesn't exist.
  record(...tone(), join(library, 'videos/sound.mp4'));
  for (const address of ['/library/videos/sound.mp4', '/library/videos/none.mp4']) {
    await expect(analyzeVideo(address)).rejects.toThrow('Could not load video for analysis.');
  }
});

test('without FFmpeg, the answer says how to get it', async () => {
  record(...film('red'), join(library, 'videos/boat.mp4'));
  await using _ = await startManagedServices();
  // Nothing exists at this path, so FFmpeg can't be started.
  vi.stubEnv('FFMPEG_PATH', join(library, 'ffmpeg'));
  vi.spyOn(console, 'error').mockReturnValue();
  const reason = await analyzeVideo('/library/videos/boat.mp4').catch(messageOf);
  expect(reason).toMatch(/^FFmpeg could not be started.*install/);
  // The text must pass through the clean-up of tool errors unchanged, or the hint about installing
  // would be lost.
  expect(sanitizeToolError('analyze_video', `${reason}`)).toBe(reason);
});

const inline = (path: string, type = 'video/mp4') =>
  `data:${type};base64,${readFileSync(path, 'base64')}`;

test('what cannot be made small enough, or is no film, leaves nothing behind', async () => {
  const path = join(library, 'film.mp4');
  record(...film('red'), path);
  // The last argument is a limit that no copy of this film can meet.
  await expect(resizeVideoForAnalysis(inline(path), undefined, 100)).rejects.toThrow(
    'The analysis copy is still too large after adaptive compression. Trim the video, then try again.',
  );
  // The bytes are the same readable film; only the declared type differs.
  const other = resizeVideoForAnalysis(inline(path, 'video/x-msvideo'));
  await expect(other).rejects.toThrow('Could not decode video for analysis.');
  const broken = resizeVideoForAnalysis('data:video/webm;base64,AAAA');
  await expect(broken).rejects.toThrow('This recording is damaged');
  expect(readdirSync(temporary)).toEqual([]);
});

test('a stopped run ends the work on its film before the folder goes', async () => {
  const path = join(library, 'long.mp4');
  record(...film('red', 60), path);
  // It reads the film no faster than it plays.
  const slowly = join(library, 'ffmpeg');
  // `exec` replaces the shell with FFmpeg, so ending the started process ends FFmpeg itself and
  // not just a shell around it.
  writeFileSync(slowly, '#!/bin/sh\nexec ffmpeg -re "$@"\n', { mode: 0o755 });
  vi.stubEnv('FFMPEG_PATH', slowly);
  const stop = new AbortController();
  const copy = resizeVideoForAnalysis(inline(path), stop.signal);
  // The copy may reject while the test is still polling. Without a handler by then, Node would
  // report an unhandled rejection. The original promise still rejects for the check below.
  copy.catch(() => {});
  const made = () => readdirSync(temporary, { recursive: true }).join();
  // Waits until the output file exists, so that the stop arrives in the middle of the work and not
  // before it.
  await expect.poll(made).toContain('analysis-480p-30fps.mp4');
  stop.abort();
  await expect(copy).rejects.toMatchObject({ name: 'AbortError' });
  // There is no polling here: the folder must already be gone when the promise rejects.
  expect(readdirSync(temporary)).toEqual([]);
});
