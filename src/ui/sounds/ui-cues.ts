import { play } from 'cuelume';
import { isAppAudioMuted } from './audio-mode.ts';

/** A short synthetic sound; silent until somebody has touched the page. */
export const playUiCue = play;

export const playSuccessCue = () => {
  if (!isAppAudioMuted()) playUiCue('success');
};

export const playTickCue = () => {
  if (!isAppAudioMuted()) playUiCue('tick');
};
