import { Failure } from '../../shared/failure.ts';
import { callShell } from '../backend/shell.ts';
import { measureLevels } from './level-meter.ts';

export const isVoiceInputSupported = () =>
  Boolean(globalThis.navigator?.mediaDevices?.getUserMedia) && 'MediaRecorder' in globalThis;

const ACCESS_REQUIRED = 'Microphone access is required for voice input.';

/** Advice for each of the browser's errors. */
const REMEDIES: Record<string, string> = {
  NotAllowedError: 'Allow it in the settings of your system or browser, then try again.',
  NotFoundError: 'Connect a microphone, then try again.',
  NotReadableError: 'Close other programs that may be using it, then try again.',
};

/**
 * Some systems allow the microphone for each application separately, and only the shell can ask for
 * that.
 */
export async function askForMicrophone() {
  if (!window.morlavex) return;
  const answer = await callShell('microphone-access').catch((failure) => {
    console.warn('Microphone preflight failed; falling back to getUserMedia.', failure);
  });
  if (answer && !answer.granted) throw new Failure(answer.message || ACCESS_REQUIRED);
}

export type Recording = Awaited<ReturnType<typeof record>>;

/** Starts a recording. The signal releases the microphone. */
export async function record(levels: Float32Array, signal: AbortSignal) {
  const stream = await openMicrophone(signal);
  const recorder = new MediaRecorder(stream);
  const chunks: Blob[] = [];
  recorder.addEventListener('dataavailable', ({ data }) => data.size > 0 && chunks.push(data));
  // Listens from the start, since unplugging the microphone ends the recording.
  const stopped = new Promise<boolean>((resolve) => {
    recorder.addEventListener('stop', () => resolve(true));
    recorder.addEventListener('error', () => resolve(false));
  });
  recorder.start();
  const startedAt = performance.now();
  measureLevels(stream, levels, signal);

  return {
    async finish() {
      const durationSeconds = (performance.now() - startedAt) / 1000;
      if (recorder.state !== 'inactive') recorder.stop();
      if (!(await stopped)) throw new Failure('Could not capture voice input.');
      const type = recorder.mimeType || chunks[0]?.type || 'audio/webm';
      const audio = new Blob(chunks, { type });
      if (audio.size === 0) throw new Failure('No voice audio was captured.');
      return { audio, durationSeconds };
    },
  };
}

async function openMicrophone(signal: AbortSignal) {
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
  const release = () => {
    for (const track of stream.getTracks()) track.stop();
  };
  signal.addEventListener('abort', release);
  // The permission may be given after the person has cancelled.
  if (signal.aborted) release();
  signal.throwIfAborted();
  return stream;
}

/** Explains why there is no recording, with advice. */
export function explainMicrophone(failure: unknown) {
  if (failure instanceof Failure) return failure.message;
  const remedy = REMEDIES[(failure as Error | undefined)?.name ?? ''];
  return remedy ? `${ACCESS_REQUIRED} ${remedy}` : ACCESS_REQUIRED;
}
