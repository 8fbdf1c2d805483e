import { createStore } from 'zustand/vanilla';
import { messageOf } from '../../shared/failure.ts';
import { joinWords } from './insert-text.ts';
import { VOICE_LEVEL_BARS } from './level-meter.ts';
import {
  askForMicrophone,
  explainMicrophone,
  isVoiceInputSupported,
  type Recording,
  record,
} from './microphone.ts';

interface VoiceState {
  /** "unwritten" when the transcription has failed. The recording is kept for another try. */
  phase: 'idle' | 'starting' | 'listening' | 'transcribing' | 'unwritten';
  error: string | undefined;
}

type Transcribe = (recording: Blob, durationSeconds: number) => Promise<{ text?: unknown }>;

/** Voice input with one recording at a time, from the request for the microphone to the text. */
export function createVoiceInput(transcribe: Transcribe) {
  const store = createStore<VoiceState>(() => ({ phase: 'idle', error: undefined }));
  const levelsRef = { current: new Float32Array(VOICE_LEVEL_BARS) };
  let recording: Recording | undefined;
  let recorded: Awaited<ReturnType<Recording['finish']>> | undefined;
  /** Releases the microphone. */
  let release = () => {};

  async function start() {
    if (store.getState().phase !== 'idle') return;
    if (!isVoiceInputSupported()) {
      store.setState({ error: 'Voice input is not supported in this runtime.' });
      return;
    }
    store.setState({ phase: 'starting', error: undefined });
    const ending = new AbortController();
    release = () => ending.abort();
    try {
      await askForMicrophone();
      ending.signal.throwIfAborted();
      recording = await record(levelsRef.current, ending.signal);
      store.setState({ phase: 'listening' });
    } catch (failure) {
      if (ending.signal.aborted) return;
      release();
      store.setState({ phase: 'idle', error: explainMicrophone(failure) });
    }
  }

  /**
   * Ends the recording and answers the text; an empty one after an error. If the transcription has failed,
   * it is tried again.
   */
  async function confirm() {
    const { phase } = store.getState();
    if (phase !== 'listening' && phase !== 'unwritten') return '';
    store.setState({ phase: 'transcribing', error: undefined });
    try {
      recorded ??= await recording!.finish();
      release();
      const { text = '' } = await transcribe(recorded.audio, recorded.durationSeconds);
      recorded = undefined;
      const words = joinWords(String(text));
      store.setState({ error: words ? undefined : 'No words were heard.' });
      return words;
    } catch (failure) {
      store.setState({ error: messageOf(failure) || 'Could not transcribe voice input.' });
      return '';
    } finally {
      release();
      recording = undefined;
      store.setState({ phase: recorded ? 'unwritten' : 'idle' });
    }
  }

  /** Discards the recording or the error. A text that is already being written is still returned. */
  function cancel() {
    if (store.getState().phase === 'transcribing') return;
    release();
    recording = undefined;
    recorded = undefined;
    store.setState({ phase: 'idle', error: undefined });
  }

  return { store, levelsRef, start, confirm, cancel };
}
