import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { watchAccount } from '../backend/kept-for-account.ts';
import { showAlert } from '../ui/alerts.tsx';
import { isVoiceInputSupported } from './microphone.ts';
import { transcribeVoice } from './transcribe-voice.ts';
import { createVoiceInput } from './voice-input.ts';

/**
 * Voice input that is cancelled when its component is removed. A text that is already being written is still
 * returned, and whoever waits for it hears of a failure.
 */
export function useVoiceInput() {
  const [{ store, levelsRef, start, confirm, cancel }] = useState(() =>
    createVoiceInput(transcribeVoice),
  );
  useEffect(() => {
    // When the component is removed, the account may have signed out already.
    const isSameAccount = watchAccount();
    return () => {
      const unsubscribe = store.subscribe(({ phase, error }) => {
        if (phase === 'transcribing') return;
        unsubscribe();
        if (phase !== 'unwritten' || !isSameAccount()) return;
        showAlert(`What you said could not be written down. ${error}`);
      });
      cancel();
    };
  }, [store, cancel]);
  const { phase, error } = useStore(store);
  return {
    supported: isVoiceInputSupported(),
    isStarting: phase === 'starting',
    isListening: phase === 'listening',
    isTranscribing: phase === 'transcribing',
    isBusy: phase !== 'idle',
    error: phase === 'unwritten' ? undefined : error,
    /** Why the recording could not be written down. It is kept for another try. */
    trouble: phase === 'unwritten' ? error : undefined,
    levelsRef,
    start,
    /** Answers the text, and nothing if another person has signed in meanwhile. */
    async confirm() {
      const isSameAccount = watchAccount();
      const words = await confirm();
      return isSameAccount() ? words : '';
    },
    cancel,
  };
}
