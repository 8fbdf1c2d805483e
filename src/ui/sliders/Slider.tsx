/*
 * Draws a slider with one thumb, or two for a range, and reports new values without keeping them
 * itself. Drags from `useSliderPointer`, the native range input in each thumb and numbers typed in
 * `ValueLabel` all end in `set`. It snaps the raw number to the scale and calls `onChange`, and
 * the thumbs move once the caller passes the new `value`. On the way, a place on the bar becomes a
 * fraction from 0 to 1, and the fraction a number on the scale.
 */
import { type ComponentProps, type CSSProperties, type Ref, useRef } from 'react';
import { clamp } from '../../../shared/clamp.ts';
import styles from './slider.module.css';
import hints from './slider-hints.module.css';
import { type BarPlace, previewOf, useSliderPointer } from './slider-pointer.ts';
import {
  fractionOf,
  nearest,
  type SliderScale,
  scaleOf,
  snap,
  snapApart,
  stopsOf,
} from './slider-scale.ts';
import { ValueLabel } from './ValueLabel.tsx';

/** The area around a thumb that can be grabbed. Its visible dot is smaller. */
const SLIDER_THUMB_SIZE = 20;

type Range = readonly [start: number, end: number];

interface SliderProps<Value extends number | Range>
  extends Omit<ComponentProps<'div'>, 'onChange' | 'defaultValue'> {
  /** The value, or two values for a range. */
  value: Value;
  /** Called on every move, even if the value stays the same. */
  onChange(value: Value extends number ? number : Range): void;
  min?: number;
  max?: number;
  step?: number;
  /** The only allowed values, which replace `min`, `max` and `step`. */
  steps?: readonly number[];
  showSteps?: boolean;
  showValue?: boolean;
  /**
   * With `tooltip` the value moves from the label to a tip at each thumb, and the tip that follows
   * a resting pointer is left out.
   */
  valuePosition?: 'left' | 'right' | 'top' | 'bottom' | 'tooltip';
  formatValue?(value: number): string;
  label?: string;
  disabled?: boolean;
  trackClassName?: string;
  trackStyle?: CSSProperties;
  fillClassName?: string;
  fillStyle?: CSSProperties;
  hideFill?: boolean;
  thumbColor?: string;
  thumbBorderColor?: string;
}

/** The position of a thumb's middle, which stays inside the bar. */
const middleOf = (fraction: number) =>
  `calc(${SLIDER_THUMB_SIZE / 2}px + (100% - ${SLIDER_THUMB_SIZE}px) * ${fraction})`;

/**
 * The distance that a thumb's middle can travel. A bar of 220 pixels leaves 200, so the fraction
 * 0.5 lies at pixel 10 + 100 = 110. `pixelOf` has to agree with `middleOf`, which says the same in
 * CSS.
 */
const reachOf = ({ width }: BarPlace) => Math.max(0, width - SLIDER_THUMB_SIZE);
const pixelOf = (place: BarPlace, fraction: number) =>
  SLIDER_THUMB_SIZE / 2 + fraction * reachOf(place);
/**
 * The reverse of `pixelOf`: on a bar of 220 pixels, x = 60 gives 50 / 200 = 0.25. The first and
 * last 10 pixels count as the ends. A bar no wider than a thumb gives 0 instead of a division by
 * zero.
 */
const fractionAt = (place: BarPlace) =>
  reachOf(place) && clamp((place.x - SLIDER_THUMB_SIZE / 2) / reachOf(place), 0, 1);

export function Slider<Value extends number | Range>({
  value,
  onChange,
  min,
  max,
  step,
  steps,
  showSteps = false,
  showValue = true,
  valuePosition = 'left',
  formatValue = String,
  label,
  disabled = false,
  trackClassName = '',
  trackStyle,
  fillClassName = '',
  fillStyle,
  hideFill = false,
  thumbColor = '#fff',
  thumbBorderColor,
  className = '',
  style,
  ...rest
}: SliderProps<Value>) {
  const thumbs = useRef<(HTMLInputElement | null)[]>([]);
  // The index of the thumb that the last press chose. Later moves keep it, so a drag doesn't
  // switch to the other thumb when it comes near. It is a ref, since nothing drawn depends on it.
  const active = useRef(0);
  const scale = scaleOf({ min, max, step, steps });
  const values: readonly number[] = typeof value === 'number' ? [value] : value;
  const fractions = values.map((one) => fractionOf(scale, one));
  const isRange = values.length > 1;
  const name = label ?? rest['aria-label'];

  /** Sets a value. The start and the end of a range can't pass each other. */
  function set(index: number, raw: number, gap = 0) {
    const [start = 0, end = 0] = values;
    // Each end of a range is limited by the current value of the other, with `gap` between them.
    // Keys and typed numbers pass no gap, so they can make both ends equal.
    const next = isRange
      ? snapApart(scale, raw, (free) => (index === 0 ? free <= end - gap : free >= start + gap))
      : snap(scale, raw);
    // No allowed value is free on this side, so the range stays as it is and `onChange` isn't
    // called.
    if (next === undefined) return;
    // `with` copies the pair, so the caller's array isn't changed. The cast is needed because the
    // compiler can't link `isRange` to the type `Value`.
    onChange((isRange ? values.with(index, next) : next) as Parameters<typeof onChange>[0]);
  }

  const rawOf = (fraction: number) => scale.min + fraction * (scale.max - scale.min);
  // A single value has no second fraction, so that distance is infinite and the answer is 0. At
  // equal distances the start wins.
  const nearestThumb = (fraction: number) => {
    const [start = 0, end = Number.POSITIVE_INFINITY] = fractions;
    return Math.abs(fraction - start) <= Math.abs(fraction - end) ? 0 : 1;
  };

  const { drag, place, isHovered, isResting, handlers } = useSliderPointer({
    disabled,
    onDrag(reached, isPress) {
      const fraction = fractionAt(reached);
      if (isPress) {
        active.current = nearestThumb(fraction);
        // The pressed thumb takes the focus, so that the arrow keys move it.
        thumbs.current[active.current]?.focus({ preventScroll: true });
      }
      // Dragged thumbs stay at least half a thumb apart. On a bar of 220 pixels with a scale from
      // 0 to 100 this is 10 / 200 = 0.05, a gap of 5: with the end at 60, the start can be dragged
      // to 55 at most.
      const apart = SLIDER_THUMB_SIZE / 2 / (reachOf(reached) || 1);
      set(active.current, rawOf(fraction), apart * (scale.max - scale.min));
    },
  });

  // The hovered place is snapped first, so that the preview and the tip show a value of the scale
  // and not the raw number under the pointer.
  const hoveredValue = snap(scale, rawOf(fractionAt(place)));
  const hoveredFraction = fractionOf(scale, hoveredValue);
  const hoveredAt = pixelOf(place, hoveredFraction);
  const anchor = pixelOf(place, fractions[nearestThumb(hoveredFraction)] ?? 0);
  // The fill runs between the two thumbs of a range, or from the track's inset to the only thumb.
  const [from, to] = isRange
    ? fractions.map(middleOf)
    : ['var(--track-inset)', middleOf(fractions[0] ?? 0)];
  return (
    // biome-ignore lint/a11y/useSemanticElements: it may stand in a row with its value.
    <div
      role="group"
      aria-label={label}
      {...rest}
      className={`${styles.slider} ${className}`}
      style={{ '--thumb': `${SLIDER_THUMB_SIZE}px`, ...style } as CSSProperties}
      data-value-position={showValue ? valuePosition : undefined}
      data-disabled={disabled}
      data-drag={drag}
    >
      {showValue && valuePosition !== 'tooltip' && (
        <ValueLabel scale={scale} values={values} label={label} format={formatValue} onEdit={set} />
      )}
      <div className={styles.bar} {...handlers}>
        <div className={`${styles.track} ${trackClassName}`} style={trackStyle} />
        {!hideFill && (
          <div
            className={`${styles.fill} ${fillClassName}`}
            style={{ ...fillStyle, left: from, right: `calc(100% - ${to})` }}
          />
        )}
        <div
          className={`${hints.preview} ${styles.preview}`}
          style={previewOf(hoveredFraction, anchor, hoveredAt, place.width)}
          data-shown={isHovered}
        />
        {showSteps && (
          <div className={styles.steps} style={{ '--from': from, '--to': to } as CSSProperties}>
            {stopsOf(scale).map((stop) => (
              <span key={stop} style={{ left: middleOf(fractionOf(scale, stop)) }} />
            ))}
          </div>
        )}
        {values.map((one, index) => (
          <div
            // biome-ignore lint/suspicious/noArrayIndexKey: the start and the end.
            key={index}
            className={styles.thumb}
            style={{ left: middleOf(fractions[index] ?? 0) }}
          >
            <span
              className={styles.dot}
              style={{ background: thumbColor, borderColor: thumbBorderColor }}
            />
            <ThumbKeys
              ref={(input) => {
                // Kept by index, so that `onDrag` can focus the thumb it has chosen.
                thumbs.current[index] = input;
              }}
              scale={scale}
              disabled={disabled}
              name={isRange ? endName(name, index) : name}
              value={one}
              format={formatValue}
              onChange={(next) => !drag && set(index, next)}
            />
            {showValue && valuePosition === 'tooltip' && (
              <Tip isShown={isHovered || drag !== undefined}>{formatValue(one)}</Tip>
            )}
          </div>
        ))}
        {valuePosition !== 'tooltip' && (
          <Tip isShown={isResting} left={hoveredAt}>
            {formatValue(hoveredValue)}
          </Tip>
        )}
      </div>
    </div>
  );
}

interface TipProps {
  isShown: boolean;
  left?: number;
  children: string;
}

/**
 * Hidden from screen readers, since the range input already tells its value through
 * `aria-valuetext`. Without `left`, the place is up to the style sheet.
 */
const Tip = ({ isShown, left, children }: TipProps) => (
  <span className={`${hints.tip} ${styles.tip}`} style={{ left }} data-shown={isShown} aria-hidden>
    {children}
  </span>
);

/**
 * `Price` becomes `Price minimum` or `Price maximum`. Without a name, `replace` changes just the
 * first m, which gives `Minimum` or `Maximum`.
 */
const endName = (name: string | undefined, index: number) => {
  const end = index === 0 ? 'minimum' : 'maximum';
  return name ? `${name} ${end}` : end.replace('m', 'M');
};

interface ThumbKeysProps {
  ref: Ref<HTMLInputElement>;
  scale: SliderScale;
  name?: string;
  value: number;
  disabled: boolean;
  format(value: number): string;
  onChange(value: number): void;
}

/**
 * The native slider inside a thumb, for the keyboard and screen readers. With a list of allowed values,
 * it counts them.
 */
function ThumbKeys({ scale, name, value, format, onChange, ...rest }: ThumbKeysProps) {
  const { min, max, step, allowed } = scale;
  // With the allowed values 0, 10 and 50 the input runs from 0 to 2, so one arrow key goes from 10
  // to 50. The value is brought to the nearest allowed one first, since `indexOf` gives -1 for a
  // number that isn't in the list.
  const range = allowed
    ? { min: 0, max: allowed.length - 1, value: allowed.indexOf(nearest(allowed, value)) }
    : { min, max, step, value };
  // `ref` and `disabled` arrive through `rest`. A change is turned back from an index into its
  // value, 2 into 50 in the example above. Without a list, the number is the value itself.
  return (
    <input
      type="range"
      aria-label={name}
      aria-valuetext={format(value)}
      {...range}
      {...rest}
      onChange={({ target: { valueAsNumber } }) =>
        onChange(allowed?.[valueAsNumber] ?? valueAsNumber)
      }
    />
  );
}
