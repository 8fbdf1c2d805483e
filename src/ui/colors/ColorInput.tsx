import type { ColorInputProps } from './color-field.tsx';
import { ScrubColorInput } from './ScrubColorInput.tsx';
import { TextColorInput } from './TextColorInput.tsx';

/** A field for one number of a colour, which can be typed or, if `scrubbable`, changed by dragging. */
export const ColorInput = ({
  scrubbable = false,
  ...rest
}: ColorInputProps & { scrubbable?: boolean }) =>
  scrubbable ? <ScrubColorInput {...rest} /> : <TextColorInput {...rest} />;
