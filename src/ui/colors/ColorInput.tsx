import type { ComponentProps } from 'react';
import type { ColorNumberOptions } from './color-number.ts';
import { ScrubColorInput } from './ScrubColorInput.tsx';
import { TextColorInput } from './TextColorInput.tsx';

export interface ColorInputProps extends ColorNumberOptions {
  ref?: ComponentProps<'input'>['ref'];
  /** A number, with "%" where it has one. */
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
  /** With Shift held. */
  nudgeShiftStep?: number;
}

/** A field for one number of a colour: to type into, or to drag sideways as well. */
export const ColorInput = ({
  scrubbable = false,
  ...rest
}: ColorInputProps & { scrubbable?: boolean }) =>
  scrubbable ? <ScrubColorInput {...rest} /> : <TextColorInput {...rest} />;
