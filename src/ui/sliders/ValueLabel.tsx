import { type KeyboardEvent, useRef, useState } from 'react';
import styles from './slider.module.css';
import type { SliderScale } from './slider-scale.ts';

interface ValueLabelProps {
  scale: SliderScale;
  values: readonly number[];
  label?: string;
  format(value: number): string;
  onEdit(index: number, typed: number): void;
}

/** The label with the current values. A click on a value opens a field for typing it. */
export function ValueLabel({ scale, values, label, format, onEdit }: ValueLabelProps) {
  const [edited, setEdited] = useState<number>();
  const isRange = values.length > 1;
  const caption = label ? `${label}: ` : '';
  const widest = values.map(() => format(scale.max)).join(' — ');
  return (
    <div className={styles.label}>
      <span className={styles.widest} aria-hidden>
        {caption}
        {widest}
      </span>
      <span>
        {caption}
        {edited === undefined ? (
          values.map((value, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the start and the end.
            <span key={index}>
              {index > 0 && ' — '}
              <button type="button" onClick={() => setEdited(index)}>
                {format(value)}
              </button>
            </span>
          ))
        ) : (
          <NumberInput
            scale={scale}
            value={values[edited] ?? scale.min}
            name={`Edit slider value${isRange ? ['(start)', '(end)'][edited] : ''}`}
            onDone={(typed) => {
              setEdited(undefined);
              if (!Number.isNaN(typed)) onEdit(edited, typed);
            }}
          />
        )}
      </span>
    </div>
  );
}

interface NumberInputProps {
  scale: SliderScale;
  value: number;
  name: string;
  /** Called with `NaN` when the value stays as it is. */
  onDone(typed: number): void;
}

function NumberInput({ scale, value, name, onDone }: NumberInputProps) {
  const isCancelled = useRef(false);
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.key !== 'Enter' && event.key !== 'Escape') return;
    // Escape would also close the panel around the slider.
    event.stopPropagation();
    isCancelled.current = event.key === 'Escape';
    event.currentTarget.blur();
  };
  return (
    <input
      type="number"
      aria-label={name}
      min={scale.min}
      max={scale.max}
      step={scale.allowed ? 'any' : scale.step}
      defaultValue={value}
      // biome-ignore lint/a11y/noAutofocus: it takes the place of the number that was pressed.
      autoFocus
      onFocus={({ target }) => target.select()}
      onKeyDown={onKeyDown}
      onBlur={({ target }) => onDone(isCancelled.current ? Number.NaN : target.valueAsNumber)}
    />
  );
}
