/*
 * Lays an invisible-to-the-math row of ticks under a native range input, which handles the input
 * itself. Values are turned into a part of the range and then into a tick, and the ticks between
 * the origin and the value are lit. A change passes through the slider gesture, which receives a
 * function from the earlier snapshot to the next.
 */
import { playTickCue } from '../../ui/sounds/ui-cues.ts';
import { useSliderGesture } from '../slider-gesture.ts';
import type { CurrentEffect } from './adjust-state.ts';
import styles from './effect-slider.module.css';

const EFFECT_SLIDER_TICK_COUNT = 41;
/**
 * 41 ticks have 40 gaps, so a range from -100 to 100 moves in steps of 5 and one from 0 to 100 in
 * steps of 2.5.
 */
const STEPS = EFFECT_SLIDER_TICK_COUNT - 1;

interface EffectSliderProps {
  effect: CurrentEffect;
  disabled: boolean;
}

/** A slider drawn as a row of ticks, one for each step. */
export function EffectSlider({ effect, disabled }: EffectSliderProps) {
  const { label, min, max, defaultValue, value, setTo } = effect;
  const slider = useSliderGesture();
  const partOf = (place: number) => (place - min) / (max - min);
  // For -100 to 100, a value of 30 is at 0.65 of the range, which is tick 26.
  const tickOf = (place: number) => Math.round(partOf(place) * STEPS);
  const activeTick = tickOf(value);
  // The strength of a look is drawn from 0, whatever its default value is.
  const origin = tickOf(min < 0 ? defaultValue : min);
  // Sorted, because a lowered value lies left of the origin: -35 lights ticks 13 to 20.
  const [from, to] = [Math.min(origin, activeTick), Math.max(origin, activeTick)];
  return (
    <div
      className={styles.slider}
      data-slider-percent={(partOf(value) * 100).toFixed(1)}
      data-disabled={disabled}
    >
      {Array.from({ length: EFFECT_SLIDER_TICK_COUNT }, (_, tick) => (
        <span
          // biome-ignore lint/suspicious/noArrayIndexKey: they are all that ever will be.
          key={tick}
          className={styles.tick}
          data-active={tick === activeTick}
          data-lit={tick >= from && tick <= to}
        />
      ))}
      <span
        className={styles.marker}
        style={{ left: `calc(1px + (100% - 2px) * ${activeTick / STEPS})` }}
      />
      {min < 0 && <span className={styles.zero} style={{ left: `${partOf(0) * 100}%` }} />}
      <input
        type="range"
        className={styles.input}
        data-testid="image-edit-effect-slider"
        aria-label={`${label} intensity`}
        aria-valuetext={String(value)}
        min={min}
        max={max}
        step={(max - min) / STEPS}
        value={value}
        disabled={disabled}
        onChange={({ target }) => {
          if (slider.isHeld()) playTickCue();
          // Only the effects are replaced, and the other fields of the snapshot are carried over.
          slider.change((before) => ({ ...before, effects: setTo(target.valueAsNumber) }));
        }}
        {...slider.handlers}
      />
    </div>
  );
}
