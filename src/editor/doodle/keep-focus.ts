import type { MouseEvent } from 'react';

/** Handlers for buttons that must not take the focus from the text that is being written. */
export const keepFocus = { onMouseDown: (event: MouseEvent) => event.preventDefault() };
