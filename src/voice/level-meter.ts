export const VOICE_LEVEL_BARS = 60;

const WINDOW = 256;
const NOISE = 0.018;
const GAIN = 9;

/** The volume of a piece of sound, from 0 for silence to 1. */
export function loudnessOf(samples: Uint8Array) {
  const sum = samples.reduce((total, sample) => total + ((sample - 128) / 128) ** 2, 0);
  const rms = Math.sqrt(sum / samples.length);
  return rms < NOISE ? 0 : Math.min(1, (rms - NOISE) * GAIN);
}

/** Writes the volume of the microphone into `levels`, the newest value last, until the signal. */
export function measureLevels(stream: MediaStream, levels: Float32Array, signal: AbortSignal) {
  if (!('AudioContext' in globalThis)) return;
  const context = new AudioContext();
  const analyser = new AnalyserNode(context, { fftSize: WINDOW, smoothingTimeConstant: 0.18 });
  new MediaStreamAudioSourceNode(context, { mediaStream: stream }).connect(analyser);
  context.resume();

  const samples = new Uint8Array(WINDOW);
  let frame = requestAnimationFrame(measure);
  function measure() {
    analyser.getByteTimeDomainData(samples);
    levels.copyWithin(0, 1);
    levels[levels.length - 1] = loudnessOf(samples);
    frame = requestAnimationFrame(measure);
  }
  signal.addEventListener('abort', () => {
    cancelAnimationFrame(frame);
    context.close();
    levels.fill(0);
  });
}
