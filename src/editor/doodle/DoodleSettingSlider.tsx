/*
 * Shows a number setting as a slider that stands only on its visible steps. The stored value is
 * snapped before it is drawn, and what the range input reports is snapped again before it goes to
 * `onChange`. The component keeps no state, so the thumb moves only when the parent passes the new
 * value back.
 */
import type { CSSProperties } from 'react';
import { clamp } from '../../../shared/clamp.ts';
import { isAppAudioMuted } from '../../ui/sounds/audio-mode.ts';
import { playUiCue } from '../../ui/sounds/ui-cues.ts';
import styles from './doodle-setting-slider.module.css';

interface DoodleSettingSliderProps {
  label: string;
  testId: string;
  value: number;
  min: number;
  max: number;
  step: number;
  suffix: string;
  /** The value for screen readers, where the number is not enough. */
  spokenValue?: string;
  disabled?: boolean;
  onChange(value: number): void;
}

/**
 * Steps count from `min`, not from zero: with 2 to 20 in steps of 2, a 7 lies 2.5 steps up, rounds
 * to 3 and becomes 8. The second clamp matters when the range is no whole number of steps: with 0
 * to 10 in steps of 4, a 10 would round up to 12.
 */
export function snapToStep(value: number, min: number, max: number, step: number) {
  const within = clamp(value, min, max);
  return clamp(min + Math.round((within - min) / step) * step, min, max);
}

/** A slider with a few visible steps and a sound for each. */
export function DoodleSettingSlider({
  label,
  testId,
  value,
  min,
  max,
  step,
  suffix,
  spokenValue,
  disabled,
  onChange,
}: DoodleSettingSliderProps) {
  const shown = snapToStep(value, min, max, step);
  // A range of 2 to 20 in steps of 2 gives 9 steps. A shown 8 is place 3, which leaves 6 dots, at
  // places 4 to 9.
  const steps = Math.round((max - min) / step);
  const place = Math.round((shown - min) / step);
  // Hands the style sheet a position from 0 to 1. The lower limit of 1 avoids dividing by zero
  // when `min` equals `max`.
  const at = (place: number) => ({ '--at': place / Math.max(1, steps) }) as CSSProperties;
  return (
    <div className={styles.slider}>
      <div className={styles.words}>
        <span>{label}</span>
        <span className={styles.value}>
          {shown}
          {suffix}
        </span>
      </div>
      <div className={styles.track} style={at(place)} data-testid={`${testId}-track`}>
        <span className={styles.bar} />
        {Array.from({ length: steps - place }, (_, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: they are all alike.
          <span key={index} className={styles.dot} style={at(place + index + 1)} />
        ))}
        <span className={styles.thumb} />
        <input
          type="range"
          min={min}
          max={max}
          step={step}
          value={shown}
          aria-label={label}
          aria-valuetext={spokenValue}
          disabled={disabled}
          data-testid={testId}
          onChange={({ currentTarget }) => {
            const next = snapToStep(currentTarget.valueAsNumber, min, max, step);
            // Movement within the same step makes no sound and no change. A stored value between
            // two steps is therefore kept until another step is chosen.
            if (next === shown) return;
            if (!isAppAudioMuted()) playUiCue('tick');
            onChange(next);
          }}
        />
      </div>
    </div>
  );
}
