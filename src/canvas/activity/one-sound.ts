import { useOpenView } from '../../ui/open-view.ts';

const recordingsIn = (place: ParentNode) => [
  ...place.querySelectorAll<HTMLMediaElement>('video, audio'),
];

/** The recording that is heard now. */
export const findHeard = () =>
  recordingsIn(document).find((recording) => !recording.paused && !recording.muted);

/**
 * Whichever recording is started pauses the others. Behind the media viewer, no clip plays on the canvas, and no
 * sound begins.
 */
export function letOneSound(surface: HTMLElement) {
  const onPlay = ({ target }: Event) => {
    const started = target as HTMLMediaElement;
    const isBehindViewer = useOpenView.getState().media && surface.contains(started);
    // The second click of the double click that opens the viewer also reaches the card's player.
    if (isBehindViewer) return started.pause();
    if (started.muted) return;
    for (const recording of recordingsIn(document)) {
      if (recording !== started && !recording.muted) recording.pause();
    }
  };
  const unsubscribe = useOpenView.subscribe(({ media }) => {
    if (media) for (const clip of surface.querySelectorAll('video')) clip.pause();
  });
  // This event doesn't bubble.
  document.addEventListener('play', onPlay, { capture: true });
  return () => {
    unsubscribe();
    document.removeEventListener('play', onPlay, { capture: true });
  };
}
