/*
 * Lets a person choose a colour by area, sliders, eyedropper or swatches, and keeps it as hue,
 * saturation, brightness and alpha. Each of these controls ends in `change`, which stores the
 * exact colour, remembers the text made from it and reports both. A new `value` from outside is
 * taken over while rendering, unless it is the text that the picker has just reported.
 */
import { type ComponentProps, useMemo, useState } from 'react';
import { Slider } from '../sliders/Slider.tsx';
import { type Rgba, rgbToHsv } from './color-model.ts';
import styles from './color-picker.module.css';
import {
  buildColorValue,
  type ColorFormat,
  type ColorValue,
  formatColorValue,
  parseColorString,
  parseCssColor,
} from './color-text.ts';
import { EyedropperButton } from './EyedropperButton.tsx';
import { type PickedColor, SaturationBrightnessArea } from './SaturationBrightnessArea.tsx';
import { colorOverCheckers, SwatchRow } from './SwatchRow.tsx';

export const DEFAULT_COLOR = '#6B97FF';
/**
 * Shown at the start when the given text cannot be read as a colour.
 */
const PURE_RED: PickedColor = { h: 0, s: 1, v: 1, a: 1 };

export interface ColorPickerProps extends Omit<ComponentProps<'div'>, 'defaultValue'> {
  /** The colour. Without it, the picker stores its colour itself. */
  value?: string;
  defaultValue?: string;
  onValueChange?(text: string, color: ColorValue): void;
  /** The notation of the colour, such as "hex". */
  format?: ColorFormat;
  defaultFormat?: ColorFormat;
  swatches?: readonly string[];
  hideEyedropper?: boolean;
}

/** The colour as the picker stores it. Greys have no hue, so the last hue is kept for them. */
function pick(color: Rgba, hue: number): PickedColor {
  const { h, s, v } = rgbToHsv(color);
  // With a last hue of 200, a grey has a saturation of 0 and keeps 200, so the hue slider does not
  // jump to 0.
  return { h: s === 0 ? hue : h, s, v, a: color.a };
}

export function ColorPicker({
  value,
  defaultValue = DEFAULT_COLOR,
  onValueChange,
  defaultFormat = 'hex',
  format = defaultFormat,
  swatches = [],
  hideEyedropper = false,
  className = '',
  ...rest
}: ColorPickerProps) {
  const [picked, setPicked] = useState(() => {
    const color = parseColorString(value ?? defaultValue);
    return color ? pick(color, 0) : PURE_RED;
  });
  // The last text that was reported. It tells the picker's own output, coming back as `value`,
  // from a colour set outside.
  const [emitted, setEmitted] = useState<string>();
  const [followed, setFollowed] = useState(value);
  // Setting state while rendering makes React render again at once. `followed` then equals
  // `value`, so this does not loop. Text that cannot be read leaves the colour as it is.
  if (value !== followed) {
    setFollowed(value);
    // The picker's own output is not read again, since it is rounded.
    const color = value === undefined || value === emitted ? undefined : parseColorString(value);
    if (color) setPicked(pick(color, picked.h));
  }

  const { h, s, v, a } = picked;
  // Depends on the four numbers, since `picked` is a new object after each change even if they are
  // equal.
  const color = useMemo(() => buildColorValue(h, s, v, a), [h, s, v, a]);
  const opaque = `rgb(${color.r} ${color.g} ${color.b})`;

  // Takes a part of the colour and keeps the rest. The new colour shows at once, even if the owner
  // does not pass it back as `value`.
  function change(patch: Partial<PickedColor>) {
    const next = { ...picked, ...patch };
    const nextColor = buildColorValue(next.h, next.s, next.v, next.a);
    const text = formatColorValue(nextColor, format);
    setPicked(next);
    setEmitted(text);
    onValueChange?.(text, nextColor);
  }
  // Replaces the alpha as well, unlike the area and the hue slider. Text that is no colour is
  // ignored.
  function pickText(text: string) {
    const chosen = parseCssColor(text);
    if (chosen) change(pick(chosen, h));
  }

  return (
    <div {...rest} className={`${styles.picker} ${className}`}>
      <SaturationBrightnessArea color={picked} fill={opaque} onChange={change} />
      <div>
        <Slider
          aria-label="Hue"
          value={h}
          max={360}
          onChange={(hue) => change({ h: hue })}
          showValue={false}
          hideFill
          thumbColor={`hsl(${h} 100% 50%)`}
          thumbBorderColor="rgb(255 255 255 / 90%)"
          trackClassName={styles.hues}
        />
        <Slider
          aria-label="Alpha"
          value={Math.round(a * 100)}
          onChange={(percent) => change({ a: percent / 100 })}
          showValue={false}
          hideFill
          thumbColor={opaque}
          thumbBorderColor="rgb(255 255 255 / 90%)"
          trackClassName={styles.checkers}
          trackStyle={colorOverCheckers(
            `linear-gradient(to right, rgb(${color.r} ${color.g} ${color.b} / 0), ${opaque} 98%)`,
          )}
        />
      </div>
      {!hideEyedropper && <EyedropperButton onPick={pickText} />}
      {swatches.length > 0 && (
        <SwatchRow swatches={swatches} current={color.hex} onPick={pickText} />
      )}
    </div>
  );
}
