import { memo, type Ref } from 'react';
import styles from './audio-content.module.css';

const STEP = 4;
const HEIGHT = 100;

interface WaveformProps {
  peaks: readonly number[];
  isGuess: boolean;
  label?: string;
  /** The element's `--progress` holds the played share, from 0 to 1. */
  ref?: Ref<SVGSVGElement>;
}

/** A waveform as SVG, which stays sharp at any zoom without being rendered again. */
export const Waveform = memo(function Waveform({
  peaks,
  isGuess,
  label = 'Audio waveform',
  ref,
}: WaveformProps) {
  const bars = peaks
    .map((peak, i) => {
      const half = (peak * (HEIGHT - STEP)) / 2;
      return `M${i * STEP + STEP / 2} ${HEIGHT / 2 - half}v${half * 2}`;
    })
    .join('');
  return (
    <svg
      ref={ref}
      className={styles.waveform}
      role="img"
      aria-label={label}
      data-guess={isGuess || undefined}
      viewBox={`0 0 ${peaks.length * STEP} ${HEIGHT}`}
      preserveAspectRatio="none"
    >
      <path d={bars} />
      <path d={bars} className={styles.heard} />
    </svg>
  );
});
