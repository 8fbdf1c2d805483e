import type { DoodleText } from '../model/doodles.ts';

/** Font sizes in pixels of the screen at 100 % zoom. */
export const TEXT_SIZE_PX = { small: 18, medium: 28, large: 40, 'extra-large': 56 } as const;
export const TEXT_PADDING_PX = 12;
export const TEXT_OUTLINE_COLOR = '#202124';

export const TEXT_FONT_STACKS = {
  handwriting: '"Comic Sans MS", "Bradley Hand", cursive',
  sans: 'Inter, system-ui, sans-serif',
  serif: 'Georgia, "Times New Roman", serif',
  mono: 'ui-monospace, SFMono-Regular, Menlo, monospace',
} as const;

/** The distance between two lines, as a share of the font size. So are the outline and the padding. */
export const LINE_STEP = 1.2;

export const outlineOf = ({ size }: Pick<DoodleText, 'size'>) =>
  Math.max(0.08, 2 / TEXT_SIZE_PX[size]);

/** The padding grows with a text that was resized by hand. */
export const paddingOf = ({ size }: Pick<DoodleText, 'size'>) =>
  TEXT_PADDING_PX / TEXT_SIZE_PX[size];
