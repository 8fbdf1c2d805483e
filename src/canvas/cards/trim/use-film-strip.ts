/*
 * Takes still pictures of a clip for the timeline of the video editor and delivers them as one
 * list; another URL or an unmount aborts the work under way.
 */
import { useEffect, useState } from 'react';
import { messageOf } from '../../../../shared/failure.ts';
import { takeFilmStrip } from '../../../generation/video-frames.ts';

const FRAMES = 9;

/** Pictures taken at equal steps of a clip; undefined until all are there. */
export function useFilmStrip(videoUrl: string) {
  const [frames, setFrames] = useState<readonly string[]>([]);
  useEffect(() => {
    const wanted = new AbortController();
    takeFilmStrip(videoUrl, FRAMES, wanted.signal).then(setFrames, (error) => {
      // A rejection after an abort is expected, so it isn't logged.
      if (wanted.signal.aborted) return;
      console.warn('Failed to generate trim timeline frames:', messageOf(error));
    });
    return () => wanted.abort();
  }, [videoUrl]);
  return frames;
}
