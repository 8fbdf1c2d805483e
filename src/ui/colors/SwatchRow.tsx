import { type ComponentProps, type CSSProperties, useMemo } from 'react';
import { rgbaToHex } from './color-model.ts';
import styles from './color-picker.module.css';
import { parseCssColor } from './color-text.ts';

/** The style for an element with the class `checkers`, which shows the colour over a checkerboard. */
export const colorOverCheckers = (image: string) => ({ '--color': image }) as CSSProperties;

interface SwatchRowProps {
  swatches: readonly string[];
  /** The current colour as hex digits. */
  current: string;
  onPick(color: string): void;
}

/** A row of ready-made colours. The current one is marked, in whatever notation it is given. */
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

/** A small field of the colour, over a checkerboard that shows its transparency. */
export const ColorChip = ({ color, size = 24 }: { color: string; size?: number }) => (
  <span className={`${styles.checkers} ${styles.chip}`} style={paint(color, size)} />
);

const paint = (color: string, size: number) => ({
  width: size,
  height: size,
  ...colorOverCheckers(`linear-gradient(${color}, ${color})`),
});
