import { play } from 'cuelume';
import { isAppAudioMuted } from './audio-mode.ts';
import { pauseAfterSound } from './pause-after-sound.ts';

let output: AudioContext | undefined;

/**
 * Plays a short synthetic sound. Browsers keep it silent until the person has clicked or pressed a key.
 */
export function playUiCue(cue: Parameters<typeof play>[0]) {
  if (output) play(cue);
  else playFirst(cue);
  if (output) pauseAfterSound(output);
}

/** With its first sound, the package opens an audio output and keeps it to itself. This notes which one. */
function playFirst(cue: Parameters<typeof play>[0]) {
  const { AudioContext } = window;
  window.AudioContext = class extends AudioContext {
    constructor() {
      super();
      output = this;
    }
  };
  play(cue);
  window.AudioContext = AudioContext;
}

const unlessMuted = (cue: Parameters<typeof play>[0]) => () => {
  if (!isAppAudioMuted()) playUiCue(cue);
};

export const playSuccessCue = unlessMuted('success');
/** The sound of a slider's step. */
export const playTickCue = unlessMuted('tick');
