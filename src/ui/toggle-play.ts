/** Starts a clip or a sound that rests, and pauses one that plays. */
export function togglePlay(recording: HTMLMediaElement | null) {
  if (recording?.paused) recording.play().catch(() => {});
  else recording?.pause();
}
