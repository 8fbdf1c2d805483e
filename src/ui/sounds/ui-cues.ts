import { play } from 'cuelume';
import { isAppAudioMuted } from './audio-mode.ts';

/**
 * Plays a short synthetic sound. Browsers keep it silent until the person has clicked or pressed a key.
 */
export const playUiCue = play;

const unlessMuted = (cue: Parameters<typeof play>[0]) => () => {
  if (!isAppAudioMuted()) playUiCue(cue);
};

export const playSuccessCue = unlessMuted('success');
/** The sound of a slider's step. */
export const playTickCue = unlessMuted('tick');
