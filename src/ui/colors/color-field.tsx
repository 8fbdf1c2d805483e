import type { ComponentProps } from 'react';
import styles from './color-field.module.css';
import type { ColorNumberOptions } from './color-number.ts';

export interface ColorInputProps extends ColorNumberOptions {
  ref?: ComponentProps<'input'>['ref'];
  /** The number as text, with "%" where it has one. */
  value: string;
  onCommit(text: string): void;
  ariaLabel?: string;
  width?: number | string;
  className?: string;
  inputClassName?: string;
  align?: 'left' | 'center' | 'right';
  prefix?: string;
  inputMode?: ComponentProps<'input'>['inputMode'];
  nudgeStep?: number;
  /** The step with Shift held. */
  nudgeShiftStep?: number;
}

interface ColorFieldProps extends Pick<ColorInputProps, 'prefix' | 'width' | 'className'> {
  /** The handlers for pressing and dragging the field. */
  area?: Omit<ComponentProps<'div'>, 'className' | 'style'>;
  isScrubbable?: boolean;
  children: ComponentProps<'div'>['children'];
}

/** The frame around a colour's input, with its prefix. */
export const ColorField = ({
  prefix,
  width,
  className = '',
  area,
  isScrubbable,
  children,
}: ColorFieldProps) => (
  <div
    {...area}
    className={`${styles.field} ${className}`}
    style={{ width }}
    data-scrubbable={isScrubbable}
  >
    {prefix && <span className={styles.prefix}>{prefix}</span>}
    {children}
  </div>
);

export const propsOfInput = ({
  ref,
  ariaLabel,
  inputClassName = '',
  align = 'left',
}: ColorInputProps): ComponentProps<'input'> => ({
  ref,
  'aria-label': ariaLabel,
  className: inputClassName,
  style: { textAlign: align },
  autoComplete: 'off',
  spellCheck: false,
});
