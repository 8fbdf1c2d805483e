import { play } from 'cuelume';
import { isAppAudioMuted } from './audio-mode.ts';

/** A short synthetic sound; silent until somebody has touched the page. */
export const playUiCue = play;

const unlessMuted = (cue: Parameters<typeof play>[0]) => () => {
  if (!isAppAudioMuted()) playUiCue(cue);
};

export const playSuccessCue = unlessMuted('success');
/** A slider has reached its next mark. */
export const playTickCue = unlessMuted('tick');
