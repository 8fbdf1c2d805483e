/*
 * Shares one lazily created AudioContext between decoded files and blips. A file plays from its
 * decoded buffer once that is ready; until then a media element can take its place while decoding
 * goes on in the background. Whatever plays through the context first resumes it and restarts the
 * countdown to its suspension, so the output rests between sounds.
 */
import { bundledMediaUrl } from '../../backend/media-url.ts';
import { pauseAfterSound } from './pause-after-sound.ts';

/** Plays sound files and two synthetic sounds. Errors are ignored, and then nothing is heard. */

type Stop = () => void;
const silent: Stop = () => {};

let shared: AudioContext | undefined;
function audio() {
  if (!shared) {
    shared = new AudioContext();
    // The context may be created just for decoding, with no sound following, so its countdown
    // starts here too.
    pauseAfterSound(shared);
  }
  return shared;
}

const decoded = new Map<string, AudioBuffer>();
const decoding = new Map<string, Promise<void>>();
const elements = new Map<string, HTMLAudioElement>();

async function decode(src: string) {
  const response = await fetch(bundledMediaUrl(src), { cache: 'force-cache' });
  if (!response.ok) throw new Error(`Failed to load sound: ${response.status}`);
  decoded.set(src, await audio().decodeAudioData(await response.arrayBuffer()));
}

/** Loads a file once. After an error, the next play loads it again. */
function load(src: string) {
  if (decoded.has(src) || decoding.has(src)) return;
  // The callback of `finally` runs asynchronously, so it can't delete the entry before
  // `decoding.set` below has added it.
  const loading = decode(src)
    .catch(() => {})
    .finally(() => decoding.delete(src));
  decoding.set(src, loading);
}

function elementFor(src: string) {
  let element = elements.get(src);
  if (!element) {
    element = new Audio(bundledMediaUrl(src));
    element.preload = 'auto';
    element.load();
    elements.set(src, element);
  }
  return element;
}

export function warmUp(sources: readonly string[]) {
  try {
    for (const src of sources) {
      elementFor(src);
      load(src);
    }
  } catch {}
}

/** Browsers allow sound only after the person has clicked or pressed a key. */
export function resumeAudio() {
  try {
    const output = audio();
    if (output.state === 'suspended') output.resume().catch(silent);
    pauseAfterSound(output);
  } catch {}
}

/**
 * Returns a function that stops the sound. With `skipCold`, a file that isn't decoded yet is
 * loaded but not heard this time.
 */
export function playFile(src: string, volume: number, { skipCold = false } = {}): Stop {
  try {
    const buffer = decoded.get(src);
    if (buffer) return playBuffer(buffer, volume);
    load(src);
    return skipCold ? silent : playElement(src, volume);
  } catch {
    return silent;
  }
}

function playBuffer(buffer: AudioBuffer, volume: number): Stop {
  resumeAudio();
  // A source node can be started only once, so each play builds new nodes around the shared
  // buffer.
  const source = new AudioBufferSourceNode(audio(), { buffer });
  const gain = new GainNode(audio(), { gain: volume });
  const release = () => {
    source.disconnect();
    gain.disconnect();
  };
  source.connect(gain).connect(audio().destination);
  source.onended = release;
  source.start();
  // Stopping makes `onended` fire later, so `release` runs twice. Disconnecting a node that has no
  // connections left does nothing.
  return () => {
    source.stop();
    release();
  };
}

function playElement(src: string, volume: number): Stop {
  // The clone lets quick repeats of a file overlap. The kept element itself is never played.
  const element = elementFor(src).cloneNode() as HTMLAudioElement;
  element.volume = volume;
  element.play().catch(silent);
  return () => {
    element.pause();
    element.currentTime = 0;
  };
}

const BLIP_SECONDS = 0.05;
const blips = {
  open: { type: 'square', from: 150, to: 100, loudness: 0.1 },
  item: { type: 'sine', from: 800, to: 1200, loudness: 0.05 },
} as const;

export function playBlip(name: keyof typeof blips, volume: number) {
  try {
    resumeAudio();
    const { type, from, to, loudness } = blips[name];
    const context = audio();
    const [start, end] = [context.currentTime, context.currentTime + BLIP_SECONDS];
    const oscillator = new OscillatorNode(context, { type, frequency: from });
    const gain = new GainNode(context, { gain: loudness * volume });
    oscillator.frequency.setValueAtTime(from, start);
    oscillator.frequency.exponentialRampToValueAtTime(to, end);
    // At volume 0.06 the 'open' blip starts at a gain of 0.1 * 0.06 = 0.006 and fades to 0.001,
    // since 0.0006 is below the floor.
    gain.gain.setValueAtTime(loudness * volume, start);
    // An exponential ramp can't end at 0.
    gain.gain.exponentialRampToValueAtTime(Math.max(0.001, 0.01 * volume), end);
    oscillator.connect(gain).connect(context.destination);
    oscillator.onended = () => gain.disconnect();
    oscillator.start(start);
    oscillator.stop(end);
  } catch {}
}
