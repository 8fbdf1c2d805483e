const PEAKS = 96;

type Samples = Pick<AudioBuffer, 'numberOfChannels' | 'length' | 'getChannelData'>;

/** The loudness of a sound in equal slices of its length, from 0 to 1 for the loudest slice. */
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

/** Made-up peaks to show until the sound is decoded. The same seed always gives the same peaks. */
export function placeholderAudioPeaks(seed: string, count = PEAKS) {
  let hash = 0;
  for (let i = 0; i < seed.length; i++) hash = (Math.imul(hash, 31) + seed.charCodeAt(i)) >>> 0;
  return Array.from({ length: count }, (_, i) => {
    hash = (Math.imul(hash, 1664525) + 1013904223) >>> 0;
    const envelope = 0.4 + 0.55 * Math.sin((Math.PI * i) / Math.max(count - 1, 1));
    return Math.min(1, Math.max(0.08, (0.22 + 0.78 * (hash / 4294967295)) * envelope));
  });
}
