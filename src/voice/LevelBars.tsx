/*
 * Draws a row of bars whose height and opacity follow the levels in `levelsRef`. React renders the
 * spans once, and a loop of animation frames then reads the shared array and writes the styles
 * directly, so a new level causes no render.
 */
import { type RefObject, useEffect, useRef } from 'react';
import { VOICE_LEVEL_BARS } from './level-meter.ts';
import styles from './voice-recorder-overlay.module.css';

const BARS = Array.from({ length: VOICE_LEVEL_BARS }, (_, index) => index);

/** Shows the volume of the microphone. The bars are drawn in each frame without React. */
export function LevelBars({ levelsRef }: { levelsRef: RefObject<Float32Array> }) {
  const bars = useRef<HTMLDivElement>(null);
  useEffect(() => {
    let frame = requestAnimationFrame(draw);
    function draw() {
      for (const [index, bar] of Array.from(bars.current?.children ?? []).entries()) {
        // Bars and levels are matched by index; a bar without a level counts as silent.
        const level = levelsRef.current[index] ?? 0;
        const { style } = bar as HTMLElement;
        // Silence leaves a thin line. Any sound jumps to at least 0.18, and a level of 0.5 gives
        // 0.18 + 0.35 = 0.53.
        style.transform = `scaleY(${level > 0 ? 0.18 + 0.7 * level : 0.045})`;
        style.opacity = String(level > 0 ? 0.72 + 0.28 * level : 0.38);
      }
      frame = requestAnimationFrame(draw);
    }
    // `frame` holds the latest request, so this ends the loop whenever it runs.
    return () => cancelAnimationFrame(frame);
  }, [levelsRef]);
  return (
    <div ref={bars} className={styles.bars} data-testid="voice-waveform" aria-hidden>
      {BARS.map((index) => (
        <span key={index} />
      ))}
    </div>
  );
}
