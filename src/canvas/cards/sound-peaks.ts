import { useEffect, useState } from 'react';
import { Failure } from '../../../shared/failure.ts';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { computeAudioPeaks, placeholderAudioPeaks } from './audio-peaks.ts';

const known = new Map<string, Promise<number[]>>();
let last: Promise<unknown> = Promise.resolve();

/** Decodes one sound at a time: a decoded song takes a hundred times the memory of its file. */
function readPeaks(url: string) {
  const read = known.get(url);
  if (read) return read;
  const peaks = last.then(() => decodePeaks(url));
  known.set(url, peaks);
  last = peaks.catch(() => {});
  return peaks;
}

async function decodePeaks(url: string) {
  const response = await fetch(resolveMediaUrl(url));
  if (!response.ok) throw new Failure(`Audio fetch failed: ${response.status}`);
  // An offline context needs no sound device, and a low sample rate is enough for the peaks.
  const decoder = new OfflineAudioContext(1, 1, 8000);
  return computeAudioPeaks(await decoder.decodeAudioData(await response.arrayBuffer()));
}

/**
 * The loudness of a sound over its length. Made-up peaks stand in until it is decoded, or if that fails.
 */
export function useSoundPeaks(url: string, title: string) {
  const [read, setRead] = useState<{ url: string; peaks?: number[] }>({ url: '' });
  useEffect(() => {
    let isWanted = true;
    readPeaks(url).then(
      (peaks) => isWanted && setRead({ url, peaks }),
      (error) => {
        console.debug('Audio waveform decode failed:', error);
        if (isWanted) setRead({ url });
      },
    );
    return () => {
      isWanted = false;
    };
  }, [url]);
  const isRead = read.url === url;
  return {
    peaks: (isRead && read.peaks) || placeholderAudioPeaks(`${url}:${title}`),
    hasFailed: isRead && !read.peaks,
  };
}
