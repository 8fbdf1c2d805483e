/*
 * Drives the audio or video element of a range editor and keeps its playback within the range. The
 * caller spreads `mediaProps` on the element and puts `line` around the strip; loaded metadata
 * then leads to `measure`, which sets the range. Toggling, moving a handle, a starting cut and the
 * end of the file all go through `rest`, which pauses, seeks and redraws the line. `isPlaying`
 * follows the element's own play and pause events.
 */
import { type SyntheticEvent, useCallback, useEffect, useRef, useState } from 'react';
import { resolveMediaUrl } from '../../../backend/media-url.ts';
import { isOnlySelected, useIsAtWork, useScene } from '../../../document/store.ts';
import { findLength } from '../../../generation/video-frames.ts';
import { useSpaceKey } from '../use-space-key.ts';
import type { TrimRange } from './trim-range.ts';
import type { Trimming } from './use-trimming.ts';

/** Plays only the range: at its end, playback starts again from its beginning. */
export function useRangePlayer<Media extends HTMLMediaElement>(id: string, trimming: Trimming) {
  const { sourceUrl, measure, setRange } = trimming;
  const { start, end } = trimming.range;
  const media = useRef<Media>(null);
  /** The line at the current time. Its `--progress` holds the time's share of the length. */
  const line = useRef<HTMLDivElement>(null);
  const [isPlaying, setPlaying] = useState(false);

  // Writes the style directly, so playback doesn't render the component on each frame.
  const show = useCallback(() => {
    const { currentTime = 0, duration = 0 } = media.current ?? {};
    const progress = duration > 0 ? currentTime / duration : 0;
    line.current?.style.setProperty('--progress', String(progress));
  }, []);
  const rest = useCallback(
    (seconds: number) => {
      if (!media.current) return;
      media.current.pause();
      media.current.currentTime = seconds;
      show();
    },
    [show],
  );
  const toggle = () => {
    // Read before `rest`, which pauses the element and would make every press look like a start.
    const wasPlaying = media.current?.paused === false;
    rest(start);
    if (!wasPlaying && end > start) media.current?.play().catch(() => {});
  };
  const isCutting = useIsAtWork(id);
  const isAlone = useScene((state) => isOnlySelected(state, id));
  useSpaceKey(isAlone && !isCutting, toggle);
  useEffect(() => {
    if (isCutting) rest(start);
  }, [isCutting, start, rest]);

  useEffect(() => {
    if (!isPlaying) return;
    // Looks on each frame, since `timeupdate` events come too seldom to stop close to the range's
    // end. There `rest` pauses the element, and its pause event ends this loop.
    const look = () => {
      show();
      if ((media.current?.currentTime ?? 0) >= end) rest(start);
      frame = requestAnimationFrame(look);
    };
    let frame = requestAnimationFrame(look);
    return () => cancelAnimationFrame(frame);
  }, [isPlaying, start, end, show, rest]);

  return {
    line,
    isPlaying,
    toggle,
    /** Shows the frame at the handle that was moved. */
    move(range: TrimRange, time: number) {
      setRange(range);
      rest(time);
    },
    mediaProps: {
      ref: media,
      src: resolveMediaUrl(sourceUrl),
      // Uses the range that `measure` returns, because `start` in this render still dates from
      // before the measurement.
      onLoadedMetadata: ({ currentTarget }: SyntheticEvent<Media>) =>
        findLength(currentTarget).then((length) => rest(measure(length).start)),
      onPlay: () => setPlaying(true),
      onPause: () => setPlaying(false),
      onEnded: () => rest(start),
    },
  };
}
