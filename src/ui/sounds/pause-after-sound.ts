/** Longer than any sound of the interface. */
const SOUND_MS = 2000;

const pauses = new WeakMap<AudioContext, ReturnType<typeof setTimeout>>();

/**
 * Pauses the audio output after a sound that begins now. While it runs, even silence keeps the sound device
 * and the processor busy.
 */
export function pauseAfterSound(output: AudioContext) {
  clearTimeout(pauses.get(output));
  const pause = () => void output.suspend().catch(() => {});
  pauses.set(output, setTimeout(pause, SOUND_MS));
}
