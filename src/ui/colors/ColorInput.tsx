import type { ComponentProps } from 'react';
import type { ColorNumberOptions } from './color-number.ts';
import { ScrubColorInput } from './ScrubColorInput.tsx';
import { TextColorInput } from './TextColorInput.tsx';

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

/** A field for one number of a colour, which can be typed or, if `scrubbable`, changed by dragging. */
export const ColorInput = ({
  scrubbable = false,
  ...rest
}: ColorInputProps & { scrubbable?: boolean }) =>
  scrubbable ? <ScrubColorInput {...rest} /> : <TextColorInput {...rest} />;
