const PEAKS = 96;

type Samples = Pick<AudioBuffer, 'numberOfChannels' | 'length' | 'getChannelData'>;

/** How loud a sound is in equal slices of its time, the loudest being 1. */
export function computeAudioPeaks(sound: Samples, count = PEAKS) {
  const channels = Array.from({ length: Math.max(sound.numberOfChannels, 1) }, (_, i) =>
    sound.getChannelData(i),
  );
  const slice = Math.max(1, Math.floor(sound.length / count));
  const peaks = Array.from({ length: count }, (_, i) => {
    let loudest = 0;
    const end = Math.min((i + 1) * slice, sound.length);
    for (const samples of channels) {
      for (let at = i * slice; at < end; at++) {
        loudest = Math.max(loudest, Math.abs(samples[at] ?? 0));
      }
    }
    return loudest;
  });
  const most = Math.max(0.01, ...peaks);
  return peaks.map((peak) => Math.min(1, Math.max(0.04, peak / most)));
}

/** A likely shape until a sound is read: always the same one for the same text. */
export function placeholderAudioPeaks(seed: string, count = PEAKS) {
  let hash = 0;
  for (let i = 0; i < seed.length; i++) hash = (Math.imul(hash, 31) + seed.charCodeAt(i)) >>> 0;
  return Array.from({ length: count }, (_, i) => {
    hash = (Math.imul(hash, 1664525) + 1013904223) >>> 0;
    const envelope = 0.4 + 0.55 * Math.sin((Math.PI * i) / Math.max(count - 1, 1));
    return Math.min(1, Math.max(0.08, (0.22 + 0.78 * (hash / 4294967295)) * envelope));
  });
}
