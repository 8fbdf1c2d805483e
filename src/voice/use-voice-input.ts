import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { isVoiceInputSupported } from './microphone.ts';
import { transcribeVoice } from './transcribe-voice.ts';
import { createVoiceInput } from './voice-input.ts';

/** Voice input that is cancelled when its component is removed. */
export function useVoiceInput() {
  const [{ store, levelsRef, start, confirm, cancel }] = useState(() =>
    createVoiceInput(transcribeVoice),
  );
  useEffect(() => cancel, [cancel]);
  const { phase, error } = useStore(store);
  return {
    supported: isVoiceInputSupported(),
    isStarting: phase === 'starting',
    isListening: phase === 'listening',
    isTranscribing: phase === 'transcribing',
    error,
    levelsRef,
    start,
    confirm,
    cancel,
  };
}
