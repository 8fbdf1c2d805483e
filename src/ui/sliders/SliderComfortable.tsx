/*
 * Draws a tall bar that is filled up to its value. Presses and drags go through `useSliderPointer`
 * to `valueAt`, which turns a place into a value of the scale, while the range input at the end
 * serves the keyboard and screen readers. Both report through `onChange`, and the bar moves when
 * the caller passes the new `value`.
 */
import type { ComponentProps, CSSProperties } from 'react';
import { clamp } from '../../../shared/clamp.ts';
import styles from './slider-comfortable.module.css';
import hints from './slider-hints.module.css';
import { type BarPlace, previewOf, useSliderPointer } from './slider-pointer.ts';
import { fractionOf, scaleOf, snap, stopsOf } from './slider-scale.ts';

interface SliderComfortableProps extends Omit<ComponentProps<'div'>, 'onChange'> {
  value: number;
  onChange(value: number): void;
  min?: number;
  max?: number;
  step?: number;
  /** "pips" draws a mark for each value, "scrubber" one long bar with a handle. */
  variant?: 'pips' | 'scrubber';
  label?: string;
  formatValue?(value: number): string;
  disabled?: boolean;
}

/** A tall slider with its label and value inside. */
export function SliderComfortable({
  value,
  onChange,
  min,
  max,
  step,
  variant = 'pips',
  label,
  formatValue = String,
  disabled = false,
  className = '',
  style,
  ...rest
}: SliderComfortableProps) {
  const scale = scaleOf({ min, max, step });
  const stops = stopsOf(scale);
  const hasPips = variant === 'pips';
  // Pips are chosen by index: with 5 stops on 400 pixels, x = 130 gives 0.325 × 4 = 1.3, so the
  // stop at index 1. The scrubber takes the number at that place and snaps it. The width isn't 0
  // here, since the hook starts with 1 and ignores a bar without a width.
  const valueAt = ({ x, width }: BarPlace) =>
    hasPips
      ? (stops[Math.round((x / width) * (stops.length - 1))] ?? scale.min)
      : snap(scale, scale.min + (x / width) * (scale.max - scale.min));
  const { drag, place, isHovered, isResting, handlers } = useSliderPointer({
    disabled,
    onDrag: (reached) => onChange(valueAt(reached)),
  });

  // A value outside the scale is drawn at the nearer end.
  const fraction = clamp(fractionOf(scale, value), 0, 1);
  // At the smallest value, a part of the bar stays visible to grab.
  const edge = value === scale.min ? (hasPips ? 8 : 17) : 0;
  // Pixels added to the fill of the pips: 10 at the fraction 0.5 and 0 at the largest value. At
  // the smallest value, the edge of 8 takes away the whole 20, which gives 0 too.
  const beyond = hasPips ? 20 - 20 * fraction - 2.5 * edge : 0;
  const at = (pixels: number) => `calc(${fraction * 100}% + ${pixels}px)`;
  const hovered = valueAt(place);
  const hoveredFraction = fractionOf(scale, hovered);
  const hoveredAt = hoveredFraction * place.width;
  // The pips show these words twice, before and after the fill, and the first copy is hidden from
  // screen readers so that they aren't read twice. Room for the formatted maximum, such as 3ch for
  // `100`, keeps the text from shifting as the value grows.
  const words = (
    <>
      <span>{label}</span>
      <span style={{ minWidth: `${formatValue(scale.max).length}ch` }}>{formatValue(value)}</span>
    </>
  );
  // The handlers come after `rest`, so they replace a caller's pointer handlers of the same names.
  return (
    <div
      {...rest}
      className={`${styles.bar} ${className}`}
      style={{ '--filled': at(beyond), ...style } as CSSProperties}
      data-variant={variant}
      data-disabled={disabled}
      data-drag={drag}
      {...handlers}
    >
      <div className={styles.face}>
        {hasPips && (
          <div className={styles.pips}>
            {stops.map((stop) => (
              <span key={stop} data-active={stop === value} />
            ))}
          </div>
        )}
        {hasPips && (
          <div className={`${styles.words} ${styles.under}`} aria-hidden>
            {words}
          </div>
        )}
        <div className={styles.fill} />
        <div
          className={`${hints.preview} ${styles.preview}`}
          style={previewOf(
            hoveredFraction,
            fraction * place.width + beyond,
            hoveredAt,
            place.width,
          )}
          data-shown={isHovered}
        />
        <div
          className={styles.line}
          style={{ left: at(hasPips ? 11 - 24 * fraction : edge - 9) }}
        />
        <div className={styles.words}>{words}</div>
      </div>
      <input
        type="range"
        aria-label={label}
        aria-valuetext={formatValue(value)}
        min={scale.min}
        max={scale.max}
        step={scale.step}
        value={value}
        disabled={disabled}
        onChange={({ target }) => onChange(target.valueAsNumber)}
      />
      <span
        className={`${hints.tip} ${styles.tip}`}
        aria-hidden
        style={{ left: hoveredAt }}
        data-shown={isResting}
      >
        {formatValue(hovered)}
      </span>
    </div>
  );
}
