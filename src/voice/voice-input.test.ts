/*
 * Runs the voice input through its phases against a fake microphone, recorder and shell, with a
 * mock in place of the transcription service. Each test gets fresh globals and a fresh
 * `microphone`, whose fields decide what the next recording yields. The tests then compare the
 * store's phase and error, the returned words and whether the track was stopped.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createVoiceInput } from './voice-input.ts';

/** A fake microphone and recorder. */
function fakeMicrophone() {
  const track = { stop: vi.fn() };
  const getUserMedia = vi.fn(async () => ({ getTracks: () => [track] }));
  // `sound` and `fails` are read only when the recorder stops, so a test can change them after the
  // globals are in place.
  const device = { track, getUserMedia, sound: 'sound', fails: false };
  class Recorder extends EventTarget {
    mimeType = 'audio/webm;codecs=opus';
    state = 'inactive';
    start() {
      this.state = 'recording';
    }
    stop() {
      this.state = 'inactive';
      // The data must come before the end event, because `finish` builds the audio from the chunks
      // as soon as that event has settled its promise. An empty `sound` makes a blob of size 0.
      const data = new Blob([device.sound]);
      this.dispatchEvent(Object.assign(new Event('dataavailable'), { data }));
      this.dispatchEvent(new Event(device.fails ? 'error' : 'stop'));
    }
  }
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia } });
  vi.stubGlobal('MediaRecorder', Recorder);
  return device;
}

const grant = { ok: true, value: { granted: true, status: 'granted' } };
const answerOfShell = vi.fn(async () => JSON.stringify(grant));
let microphone: ReturnType<typeof fakeMicrophone>;

beforeEach(() => {
  answerOfShell.mockClear();
  // Without `morlavex` on the window, `askForMicrophone` returns at once and the shell's answer
  // would play no part.
  vi.stubGlobal('window', { morlavex: { invoke: answerOfShell } });
  microphone = fakeMicrophone();
});
afterEach(() => void vi.unstubAllGlobals());

const heard = (text: string) => vi.fn(async (_audio: Blob, _seconds: number) => ({ text }));

test('what is said is written down once, with single blanks, and the microphone is let go', async () => {
  const transcribe = heard(' a  red\nfox ');
  const { store, start, confirm } = createVoiceInput(transcribe);
  // The first call sets the phase to "starting" before it awaits anything, so the second finds it
  // no longer idle and returns.
  await Promise.all([start(), start()]);
  expect(microphone.getUserMedia).toHaveBeenCalledTimes(1);
  expect(store.getState().phase).toBe('listening');

  const words = confirm();
  // The phase changes synchronously within `confirm`, so it can be seen before the words arrive.
  expect(store.getState().phase).toBe('transcribing');
  // The second `confirm` begins after the first has finished. It finds the phase idle and answers
  // an empty text without calling the service.
  expect([await words, await confirm()]).toEqual(['a red fox', '']);
  expect(store.getState()).toEqual({ phase: 'idle', error: undefined });
  expect(microphone.track.stop).toHaveBeenCalled();
  const [[audio, seconds] = []] = transcribe.mock.calls;
  expect([audio?.type, await audio?.text()]).toEqual(['audio/webm;codecs=opus', 'sound']);
  expect(seconds).toBeGreaterThanOrEqual(0);
});

const ACCESS_REQUIRED = 'Microphone access is required for voice input.';

// AbortError has no advice of its own, so the general sentence stands alone.
test.each([
  { name: 'NotAllowedError', says: /^Microphone access is required.* Allow it in the settings/ },
  { name: 'NotFoundError', says: /^Microphone access is required.* Connect a microphone/ },
  { name: 'AbortError', says: ACCESS_REQUIRED },
])('after $name it says what helps, and can be tried again', async ({ name, says }) => {
  const { store, start } = createVoiceInput(heard(''));
  // Only the next request is rejected; the second `start` gets the usual stream.
  microphone.getUserMedia.mockRejectedValueOnce(new DOMException('', name));
  await start();
  expect(store.getState()).toEqual({ phase: 'idle', error: expect.stringMatching(says) });
  await start();
  expect(store.getState()).toEqual({ phase: 'listening', error: undefined });
});

test('a refusal of the shell ends it, trouble with the question does not', async () => {
  const { store, start } = createVoiceInput(heard(''));
  const message = 'Enable microphone access.';
  const refusal = { ok: true, value: { granted: false, status: 'denied', message } };
  answerOfShell.mockResolvedValueOnce(JSON.stringify(refusal));
  await start();
  expect(store.getState()).toEqual({ phase: 'idle', error: message });
  // The refusal is thrown before the browser is asked, and its message reaches the store
  // unchanged.
  expect(microphone.getUserMedia).not.toHaveBeenCalled();

  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  // A rejected question is only logged, and the recording goes on with `getUserMedia`.
  answerOfShell.mockRejectedValueOnce(new Error('gone'));
  await start();
  expect(store.getState().phase).toBe('listening');
  expect(warn).toHaveBeenCalledOnce();
});

test('access that is granted after the end of it opens nothing', async () => {
  const { store, start, cancel } = createVoiceInput(heard(''));
  // Fetches the stream for later use. This call counts too, which is why the poll below waits for
  // the second one.
  const stream = await microphone.getUserMedia();
  const late = Promise.withResolvers<typeof stream>();
  microphone.getUserMedia.mockReturnValueOnce(late.promise);
  const starting = start();
  // `start` asks the shell first. Cancelling before the browser has been asked would end it
  // earlier and leave the late stream untested.
  await expect.poll(() => microphone.getUserMedia).toHaveBeenCalledTimes(2);
  cancel();
  // The signal is aborted by now, so the arriving stream has its tracks stopped at once, and
  // `start` ends without setting an error.
  late.resolve(stream);
  await starting;
  expect(microphone.track.stop).toHaveBeenCalled();
  expect(store.getState()).toEqual({ phase: 'idle', error: undefined });
});

// The first two fail in `finish`, before the service is called. In the last one the service
// answers " ", which is empty once trimmed.
test.each([
  { trouble: 'a silent recorder', sound: '', error: 'No voice audio was captured.' },
  { trouble: 'a broken recorder', fails: true, error: 'Could not capture voice input.' },
  { trouble: 'silence', text: ' ', error: 'No words were heard.' },
])('$trouble gives no words but the reason', async ({ error, text = '', ...device }) => {
  Object.assign(microphone, device);
  const { store, start, confirm } = createVoiceInput(heard(text));
  await start();
  expect(await confirm()).toBe('');
  // No recording is kept in these cases, so the phase is idle and not "unwritten".
  expect(store.getState()).toEqual({ phase: 'idle', error });
  expect(microphone.track.stop).toHaveBeenCalled();
});

test('what was said outlasts a failure of the service until it is written down or given up', async () => {
  const transcribe = heard('a red fox');
  // Two tries fail and the third gets the text. The second error has an empty message, which
  // brings up the general one.
  transcribe.mockRejectedValueOnce(new Error('Offline')).mockRejectedValueOnce(new Error(''));
  const { store, start, confirm, cancel } = createVoiceInput(transcribe);
  await start();
  expect(await confirm()).toBe('');
  expect(store.getState()).toEqual({ phase: 'unwritten', error: 'Offline' });
  // The microphone is released once the audio is complete, although the recording itself is kept
  // for another try.
  expect(microphone.track.stop).toHaveBeenCalled();
  expect(await confirm()).toBe('');
  expect(store.getState().error).toBe('Could not transcribe voice input.');
  expect(await confirm()).toBe('a red fox');
  expect(store.getState()).toEqual({ phase: 'idle', error: undefined });
  const [first, ...others] = transcribe.mock.calls.map(([audio]) => audio);
  // Each retry passes on the audio kept from the first try, since `finish` runs only while nothing
  // is recorded.
  expect(others).toEqual([first, first]);

  transcribe.mockRejectedValueOnce(new Error('Offline'));
  await start();
  await confirm();
  // Cancelling in the "unwritten" phase drops the kept recording, so the next `confirm` has
  // nothing to send and answers an empty text.
  cancel();
  expect([store.getState().phase, await confirm()]).toEqual(['idle', '']);
});
