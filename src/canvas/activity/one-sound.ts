import { useOpenView } from '../../ui/open-view.ts';

const pauseAllIn = (place: ParentNode, except?: HTMLMediaElement) => {
  for (const recording of place.querySelectorAll<HTMLMediaElement>('video, audio')) {
    if (recording !== except && !recording.muted) recording.pause();
  }
};

/** Whichever recording is started pauses the others, and the media viewer pauses those on the canvas. */
export function letOneSound(surface: HTMLElement) {
  const isBehindViewer = (recording: HTMLMediaElement) =>
    useOpenView.getState().media !== undefined && surface.contains(recording);
  const onPlay = ({ target }: Event) => {
    const started = target as HTMLMediaElement;
    // The second click of the double click that opens the viewer also reaches the card's player.
    if (isBehindViewer(started)) started.pause();
    else if (!started.muted) pauseAllIn(document, started);
  };
  const unsubscribe = useOpenView.subscribe(({ media }) => media && pauseAllIn(surface));
  // This event doesn't bubble.
  document.addEventListener('play', onPlay, { capture: true });
  return () => {
    unsubscribe();
    document.removeEventListener('play', onPlay, { capture: true });
  };
}
