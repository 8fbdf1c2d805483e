import { type ComponentProps, type CSSProperties, useMemo } from 'react';
import { rgbaToHex } from './color-model.ts';
import styles from './color-picker.module.css';
import { parseCssColor } from './color-text.ts';

/** For an element with the class `checkers`. */
export const colorOverCheckers = (image: string) => ({ '--color': image }) as CSSProperties;

interface SwatchRowProps {
  swatches: readonly string[];
  /** As hex digits. */
  current: string;
  onPick(color: string): void;
}

/** Colours that are ready to choose, however each is written. */
export function SwatchRow({ swatches, current, onPick }: SwatchRowProps) {
  const keys = useMemo(
    () =>
      swatches.map((swatch) => {
        const color = parseCssColor(swatch);
        return color ? rgbaToHex(color) : swatch.toLowerCase();
      }),
    [swatches],
  );
  return (
    <div className={styles.swatches}>
      {swatches.map((swatch, index) => (
        <ColorSwatch
          key={swatch}
          color={swatch}
          selected={keys[index] === current}
          onClick={() => onPick(swatch)}
        />
      ))}
    </div>
  );
}

interface ColorSwatchProps extends ComponentProps<'button'> {
  color: string;
  size?: number;
  selected?: boolean;
}

export const ColorSwatch = ({
  color,
  size = 28,
  selected = false,
  className = '',
  style,
  ...rest
}: ColorSwatchProps) => (
  <button
    type="button"
    aria-label={`Select color ${color}`}
    aria-pressed={selected}
    {...rest}
    className={`${styles.checkers} ${styles.swatch} ${className}`}
    style={{ ...paint(color, size), ...style }}
  />
);

/** Shows a colour, with what can be seen through it. */
export const ColorChip = ({ color, size = 24 }: { color: string; size?: number }) => (
  <span className={`${styles.checkers} ${styles.chip}`} style={paint(color, size)} />
);

const paint = (color: string, size: number) => ({
  width: size,
  height: size,
  ...colorOverCheckers(`linear-gradient(${color}, ${color})`),
});
