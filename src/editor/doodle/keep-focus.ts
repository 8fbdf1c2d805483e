import type { MouseEvent } from 'react';

/** A text that is being written goes on being written while its looks are chosen. */
export const keepFocus = { onMouseDown: (event: MouseEvent) => event.preventDefault() };
